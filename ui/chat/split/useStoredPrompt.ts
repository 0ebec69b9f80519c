import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { watch } from 'vue'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { joinDrafts, ownDraft } from '../session/chatSplit.ts'
import { mergeAttachments } from '../session/mergeAttachments.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { useSplitChoices } from './splitChoices.ts'

export const promptDraftKey = (owner: string): string => `prompt:${owner}`
/** For what was typed for the variables of that prompt. */
export const variablesDraftKey = (owner: string): string => `prompt-variables:${owner}`

/**
 * The name under which a split's drafts are kept: its own id, or "new" for an unsaved conversation, whose
 * drafts wait for the next new one. Nothing of a vapor conversation is kept.
 */
export function draftOwner(splitId: string): string | undefined {
  const session = useActiveTextConversationSession()
  const { id, isTransient, isVapor } = session.activeConversation
  const split = session.availableSplits.find(split => split.id === splitId)
  // While another conversation opens, the splits of the one before still show for a moment.
  if (isVapor || split?.conversationId !== id)
    return undefined
  if (!isTransient)
    return splitId
  return split === session.visibleSplits[0] ? 'new' : undefined
}

/** Removes a sent prompt, but nothing typed since, from the composer and from its draft, which only an open conversation keeps in step. `isFirst`: the prompt has begun its conversation. */
export function forgetSentPrompt(splitId: string, sent: string, files: readonly AttachmentReference[], isFirst: boolean): void {
  const prompt = useSplitPrompt(splitId)
  const draft = useDraft(() => promptDraftKey(splitId))
  if (prompt.value.startsWith(sent))
    prompt.value = prompt.value.slice(sent.length)
  if (draft.value?.startsWith(sent))
    draft.value = prompt.value || undefined
  if (!isFirst)
    return
  // If the user left at once, or went on in a vapor conversation, the prompt waits for the next new one, which may be open by now.
  const { activeConversation, visibleSplits: [heir] } = useActiveTextConversationSession()
  const heirPrompt = activeConversation.isTransient && heir && heir.id !== splitId ? useSplitPrompt(heir.id) : undefined
  if (heir && heirPrompt?.value.startsWith(sent)) {
    heirPrompt.value = heirPrompt.value.slice(sent.length)
    void useSplitChoices(heir.id).load('attachments', (heir.attachments ?? []).filter(({ id }) => !files.some(file => file.id === id)))
  }
  const waiting = useDraft(() => promptDraftKey('new'))
  if (waiting.value && sent.startsWith(waiting.value))
    waiting.value = useDraft(() => 'files:new').value = undefined
}

const storedFiles = z.looseObject({ id: z.string(), isSelected: z.boolean().optional() }).array()

/** Adds files that were read only after the user left their new conversation. They wait with its text for the next one, which may be open by now. */
export async function addToNextConversation(add: (files?: AttachmentReference[] | null) => AttachmentReference[]): Promise<void> {
  const { activeConversation, visibleSplits: [heir] } = useActiveTextConversationSession()
  if (heir && activeConversation.isTransient && !activeConversation.isVapor)
    return void await useSplitChoices(heir.id).choose('attachments', add(heir.attachments))
  const waiting = useDraft(() => 'files:new')
  waiting.value = JSON.stringify(add(storedFiles.safeParse(tryParseJson(waiting.value)).data))
}

/** Keeps what is written in a split's composer until it is sent, also while another workspace is open. The files go with the text; a saved conversation has them in its row. */
export function useStoredPrompt(splitId: string): void {
  const prompt = useSplitPrompt(splitId)
  const { chosen, load } = useSplitChoices(splitId)
  const newFiles = useDraft(() => 'files:new')
  const session = useActiveTextConversationSession()

  async function bringBack(files: AttachmentReference[]): Promise<void> {
    void load('attachments', mergeAttachments(files, chosen.attachments))
    // Some files may have been deleted meanwhile.
    const rows = await fetchAttachmentsByIds(files.map(({ id }) => id))
    const gone = files.filter(file => rows.isOk && !rows.value.some(({ id }) => id === file.id)).map(({ id }) => id)
    if (gone.length > 0)
      await load('attachments', (chosen.attachments ?? []).filter(({ id }) => !gone.includes(id)))
  }

  const draftsBeside = () =>
    draftOwner(splitId) === 'new'
      ? session.availableSplits.filter(({ id }) => id !== splitId).map(split => ownDraft(useSplitPrompt(split.id).value, split))
      : []

  watch([() => draftOwner(splitId), prompt, () => chosen.attachments, draftsBeside], ([now, written, attached, beside], [before]) => {
    if (now === undefined)
      return
    const split = session.availableSplits.find(({ id }) => id === splitId)!
    const { text, attachments: files } = now === 'new'
      ? joinDrafts([ownDraft(written, { ...split, attachments: attached }), ...beside])
      : { text: written, attachments: attached }
    const draft = useDraft(() => promptDraftKey(now))
    const keptFiles = storedFiles.safeParse(tryParseJson(newFiles.value)).data
    // The conversation was saved: its draft has moved.
    if (before && before !== now)
      useDraft(() => promptDraftKey(before)).value = undefined
    if (before === 'new' || now === 'new')
      newFiles.value = now === 'new' && files?.length ? JSON.stringify(files) : undefined
    if (before || written || beside.some(({ text }) => text)) {
      draft.value = text || undefined
      return
    }
    prompt.value = draft.value ?? ''
    // The text may have been sent elsewhere. The next one must not get what was typed for its variables.
    if (!draft.value)
      useDraft(() => variablesDraftKey(now)).value = undefined
    if (now === 'new' && keptFiles)
      void bringBack(keptFiles)
  }, { immediate: true, flush: 'sync' })
}
