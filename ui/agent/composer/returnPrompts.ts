import type { AgentModePrompt } from '../session/agentModeMembers.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { draftOwner, promptDraftKey } from '#ui/chat/split/useStoredPrompt.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'

/** A text that was sent leaves the composer; what was typed since stays. */
export function takePrompt(splitId: string, text: string): void {
  const field = useSplitPrompt(splitId)
  if (field.value.startsWith(text))
    field.value = field.value.slice(text.length)
  const draft = useDraft(() => promptDraftKey(splitId))
  // While another conversation shows, nothing else updates the draft.
  if (draft.value === text)
    draft.value = undefined
}

/** What was chosen to go along with prompts. */
export function filesOf(prompts: readonly AgentModePrompt[]): string[] {
  return prompts.flatMap(({ selectableAttachments = [] }) => selectableAttachments.filter(({ isSelected }) => isSelected).map(({ id }) => id))
}

/** Selects files for the next prompt, if the split still has them. */
export async function selectFiles(splitId: string, ids: readonly string[]): Promise<void> {
  if (ids.length === 0)
    return
  const { chosen, load } = useSplitChoices(splitId)
  if (chosen.attachments)
    await load('attachments', chosen.attachments.map(attachment => ids.includes(attachment.id) ? { ...attachment, isSelected: true } : attachment))
}

/** Prompts that were not sent go back to where they were written, before what has been written since, and so does what was chosen for them. */
export async function returnPrompts(splitId: string, prompts: readonly AgentModePrompt[]): Promise<void> {
  const field = useSplitPrompt(splitId)
  field.value = [...prompts.map(({ prompt }) => prompt), field.value].filter(text => text.trim()).join('\n\n')
  // While another conversation shows, nothing else updates the draft.
  useDraft(() => promptDraftKey(draftOwner(splitId) ?? splitId)).value = field.value || undefined
  await selectFiles(splitId, filesOf(prompts))
}
