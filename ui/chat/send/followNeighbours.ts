import type { Ref } from 'vue'
import type { SyncPromptMessage } from '#ui/core/symbols.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { SplitSending } from './splitSending.ts'
import type { SubmissionRequest } from './submissionRequest.ts'
import { useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, ref } from 'vue'
import { z } from 'zod'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { generateId } from '#ui/core/generateId.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { mergeAttachments } from '../session/mergeAttachments.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { selectedAttachments } from '../split/splitChoices.ts'
import { takesOverFrom } from '../split/syncedNeighbours.ts'
import { useSplitDraft } from '../split/useSplitDraft.ts'

const storedPrompts = z.object({
  id: z.string(),
  text: z.string(),
  asAssistant: z.boolean().optional(),
  attachments: z.object({ id: z.string(), isSelected: z.boolean().optional() }).array().optional(),
}).array()

export type WaitingPrompt = z.infer<typeof storedPrompts>[number]

type PromptForNeighbours = Pick<SyncPromptMessage, 'prompt' | 'asAssistant' | 'selectableAttachments'>

/** Files chosen only in this split are sent with a neighbour's prompt, unless the user is writing a text here. No file is sent twice. */
function findOwnFiles(splitId: string, waiting: readonly WaitingPrompt[]): AttachmentReference[] {
  if (useSplitPrompt(splitId).value.trim())
    return []
  const isTaken = (id: string) => waiting.some(({ attachments }) => attachments?.some(attachment => attachment.id === id))
  return selectedAttachments(splitId).filter(({ id }) => !isTaken(id))
}

function newWaitingPrompt({ prompt: text, asAssistant, selectableAttachments }: PromptForNeighbours, ownFiles: AttachmentReference[]): WaitingPrompt {
  return { id: generateId(), text, asAssistant, attachments: mergeAttachments(selectableAttachments as AttachmentReference[] | undefined, ownFiles) }
}

function waitingPromptsIn(kept: Ref<string | undefined>) {
  return computed({
    get: () => storedPrompts.safeParse(tryParseJson(kept.value)).data ?? [],
    set: prompts => kept.value = prompts.length > 0 ? JSON.stringify(prompts) : undefined,
  })
}

const storedWaitingPrompts = (splitId: string) => waitingPromptsIn(useSplitDraft(splitId, 'waiting-prompts'))

/**
 * Notes which splits follow this one now, for a prompt that still waits for its files. `ask` gives them the
 * same prompt. If the user has left their conversation, it is stored for them until the user comes back.
 */
export function noteFollowers(originId: string): { ids: string[], ask: (prompt: PromptForNeighbours) => void } {
  const session = useActiveTextConversationSession()
  const { id: conversationId, isVapor } = session.activeConversation
  const ids = session.availableSplits.map(({ id }) => id).filter(id => takesOverFrom(id, originId))
  const followers = isVapor
    ? []
    : ids.map((id) => {
        const waiting = storedWaitingPrompts(id)
        return { waiting, ownFiles: findOwnFiles(id, waiting.value) }
      })
  function ask(prompt: PromptForNeighbours): void {
    if (session.activeConversation.id === conversationId)
      return useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ ...prompt, originId, shouldSubmit: true, targetSplitIds: ids })
    for (const { waiting, ownFiles } of followers)
      waiting.value = [...waiting.value, newWaitingPrompt(prompt, ownFiles)]
  }
  return { ids, ask }
}

/**
 * Gives this split the prompts of its neighbours in sync. While a reply is being written a prompt waits,
 * also over a reload of the page. A user who stops a reply, or leaves the conversation, decides when the
 * rest is sent. `submit` answers whether the prompt is on its way.
 */
export function followNeighbours(split: SplitSending, submit: (request: SubmissionRequest) => Promise<boolean>) {
  const { chatSplitId } = split
  // Nothing of a vapor conversation is kept.
  const waiting = useActiveTextConversationSession().activeConversation.isVapor ? waitingPromptsIn(ref()) : storedWaitingPrompts(chatSplitId)
  const isSendingWaiting = ref(false)
  const leavingId = ref<string>()
  let stoppedBefore: AbortSignal | undefined

  const forget = (id: string) => waiting.value = waiting.value.filter(prompt => prompt.id !== id)

  /** Sends each waiting prompt once, in their order. */
  async function sendInOrder(): Promise<void> {
    while (waiting.value.length > 0) {
      const signal = split.stopSignal()
      await split.untilFree()
      const next = waiting.value[0]
      if (!next || !split.isCurrent() || (signal.aborted && signal !== stoppedBefore))
        return
      leavingId.value = next.id
      if (!await submit({ prompt: next.text, asAssistant: next.asAssistant, extras: { attachmentsContext: { attachments: next.attachments } } }))
        return
      forget(next.id)
    }
  }

  async function sendWaiting(): Promise<void> {
    const signal = split.stopSignal()
    stoppedBefore = signal.aborted ? signal : undefined
    if (isSendingWaiting.value)
      return
    isSendingWaiting.value = true
    await sendInOrder().finally(() => {
      isSendingWaiting.value = false
      leavingId.value = undefined
    })
  }

  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_PROMPT).on(({ originId, shouldSubmit, targetSplitIds, ...prompt }) => {
    if (!takesOverFrom(chatSplitId, originId) || (targetSplitIds && !targetSplitIds.includes(chatSplitId)))
      return
    if (!shouldSubmit) {
      useSplitPrompt(chatSplitId).value = prompt.prompt
      return
    }
    waiting.value = [...waiting.value, newWaitingPrompt(prompt, findOwnFiles(chatSplitId, waiting.value))]
    void sendWaiting()
  }))
  onScopeDispose(onDeleted('split', ids => ids.includes(chatSplitId) && (waiting.value = [])))

  return {
    /** Prompts that the neighbours have got and this split has not yet. */
    waitingPrompts: computed(() => waiting.value.filter(({ id }) => id !== leavingId.value)),
    /** Whether waiting prompts are being sent. */
    isSendingWaiting,
    sendWaiting,
    forgetWaiting: forget,
  }
}
