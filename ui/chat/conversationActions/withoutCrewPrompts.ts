import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'

/** The members of a crew are asked by the program, in words that nobody sees. Their answers move up to what the user has asked. */
export function withoutCrewPrompts(messages: readonly ConversationTextMessageRow[]): ConversationTextMessageRow[] {
  const parentsOfHidden = new Map(messages.flatMap(({ id, branchParentId, extras }) => extras?.hiddenFromCrewContext ? [[id, branchParentId]] : []))
  const shownAbove = (id: string | null): string | null => parentsOfHidden.has(id!) ? shownAbove(parentsOfHidden.get(id!)!) : id
  return messages.flatMap(message => parentsOfHidden.has(message.id) ? [] : { ...message, branchParentId: shownAbove(message.branchParentId) })
}
