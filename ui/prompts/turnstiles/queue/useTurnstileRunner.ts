/*
 * Connects the composer of one split with its queue: text becomes steps, and the queue runs them
 * through the `send` that the split provides. Since it injects services, it must be called during
 * the setup of a component below their provider.
 */
import type { SendStep } from './queueState.ts'
import { computed, inject, ref } from 'vue'
import { fillPrompt, useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { SPLIT_SERVICES } from '#ui/chat/split/splitServices.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { parseStepMarkers } from '../../steps/stepMarkers.ts'
import { useSplitTurnstileQueue } from './splitQueues.ts'

/** Drives the queue of the split in which a component stands. */
export function useTurnstileRunner(splitId: string) {
  const queue = useSplitTurnstileQueue(splitId)
  const takeSnapshot = inject(SPLIT_SERVICES.TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS)!
  const send: SendStep = inject(SPLIT_SERVICES.BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT)!
  const prompt = useSplitPrompt(splitId)
  const hasJustQueued = ref(false)

  /** Turns the composer's text into steps, each with all that is chosen beside it, and empties the composer. */
  function enqueue(): void {
    fillPrompt(splitId, true)
    const taken = takeSnapshot()
    if (taken.isErr)
      return useAppToast().add({ severity: 'error', summary: t('turnstile.error'), detail: t('turnstile.errorCollectingAssistantMessageArgs'), life: 5000 })
    // A message takes the whole snapshot with its own piece of text as the prompt, so later
    // changes in the composer's choices need a new step. Markers go in as parsed.
    for (const piece of parseStepMarkers(taken.value.prompt))
      queue.enqueueEntry(piece.type === 'm' ? { ...taken.value, sendAsRole: undefined, prompt: piece.content } : piece)
    prompt.value = ''
    hasJustQueued.value = true
    setTimeout(() => (hasJustQueued.value = false), 1000)
  }

  function takeDefaultModel(): void {
    // Taken anew at each start or continuation. If the snapshot fails, the default is undefined
    // and the run starts all the same.
    queue.defaultModel.value = takeSnapshot().unwrap(({ partialModelInfo }) => partialModelInfo, () => undefined)
  }

  return {
    queue,
    send,
    hasJustQueued,
    canEnqueue: computed(() => prompt.value.trim() !== ''),
    enqueue,
    run(): void {
      takeDefaultModel()
      void queue.startRunning(send)
    },
    continueRun(): void {
      takeDefaultModel()
      void queue.continueRunning(send)
    },
  }
}
