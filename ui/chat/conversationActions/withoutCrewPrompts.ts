import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'

/** Leaves out the hidden prompts by which the program asks the members of a crew. Their answers move up to the user's prompt. */
export function withoutCrewPrompts(messages: readonly ConversationTextMessageRow[]): ConversationTextMessageRow[] {
  const parentsOfHidden = new Map(messages.flatMap(({ id, branchParentId, extras }) => extras?.hiddenFromCrewContext ? [[id, branchParentId]] : []))
  const shownAbove = (id: string | null): string | null => parentsOfHidden.has(id!) ? shownAbove(parentsOfHidden.get(id!)!) : id
  return messages.flatMap(message => parentsOfHidden.has(message.id) ? [] : { ...message, branchParentId: shownAbove(message.branchParentId) })
}
