import type { FeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import type { KeptQueue, TurnstileQueue, TurnstileSyncState } from './turnstileQueue.ts'
import { computed, watch } from 'vue'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitSubmittingFlag } from '#ui/chat/session/splitState.ts'
import { useSplitDraft } from '#ui/chat/split/useSplitDraft.ts'
import { draftOwner } from '#ui/chat/split/useStoredPrompt.ts'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { nameQuestions } from './questions.ts'
import { useSplitTurnstileQueue, watchWithQueue } from './splitQueues.ts'

const storedQueue = z.looseObject({ steps: z.looseObject({ id: z.string(), status: z.string(), entry: z.looseObject({}) }).array() })

const NEW = 'new-'

const followed = new WeakSet<TurnstileQueue>()

function isSending(splitId: string): boolean {
  const { isRunning, isStarting } = useSplitTurnstileQueue(splitId)
  return useSplitSubmittingFlag(splitId).value || (isRunning.value && !isStarting.value)
}

/** Where the steps of a split are kept: with the split, or for the next new conversation of the same kind. A preset's steps are kept for no other conversation. */
function findOwner(splitId: string): string | undefined {
  const { activeConversation, availableSplits } = useActiveTextConversationSession()
  const owner = draftOwner(splitId)
  if (owner !== 'new')
    return owner
  // Once its first prompt is being sent, the conversation no longer counts as new.
  if (availableSplits.some(({ id }) => isSending(id)))
    return splitId
  return availableSplits.some(({ renderingProps }) => renderingProps.presetFileIds) ? undefined : `${NEW}${kindOfFlags(activeConversation)?.id}`
}

/** The next new conversation begins with one chat: it gets the steps of all those side by side. What chats in sync have loaded together comes once. */
function joinQueues(before: KeptQueue, queue: KeptQueue): KeptQueue {
  const steps = queue.steps.filter(({ id }) => !before.steps.some(step => step.id === id))
  const entries = nameQuestions(steps.map(({ entry }) => entry), before.steps)
  return {
    ...before,
    steps: [...before.steps, ...steps.map((step, index) => ({ ...step, entry: entries[index]! }))],
    variables: { ...queue.variables, ...before.variables },
    userInputVariables: { ...queue.userInputVariables, ...before.userInputVariables },
    fallbackModelInfoDefault: before.fallbackModelInfoDefault ?? queue.fallbackModelInfoDefault,
  }
}

/** Steps that still wait outlive a reload of the page; the user starts them again. Nothing of a vapor conversation is kept. */
export function keepQueue(splitId: string, queue: TurnstileQueue): void {
  if (followed.has(queue))
    return
  followed.add(queue)
  const session = useActiveTextConversationSession()
  watchWithQueue(splitId, () => {
    /** A saved split goes on owning its steps while another conversation shows. */
    const owner = computed<string | undefined>(before => findOwner(splitId) ?? (before === splitId ? splitId : undefined))
    const { data: kept } = storedQueue.safeParse(owner.value && tryParseJson(useSplitDraft(owner.value, 'turnstile-queue').value))
    if (kept && queue.allQueuedEntries.value.length === 0)
      queue.restore(kept as unknown as KeptQueue)

    const queues = () => owner.value?.startsWith(NEW) ? session.visibleSplits.map(({ id }) => useSplitTurnstileQueue(id)) : [queue]
    watch([owner, () => queues().map(({ changes }) => changes.value)], ([now], [before]) => {
      if (before && now && before !== now)
        useSplitDraft(before, 'turnstile-queue').value = undefined
      const [first, ...beside] = queues().flatMap(({ keep }) => keep() ?? [])
      if (now)
        useSplitDraft(now, 'turnstile-queue').value = first && JSON.stringify(beside.reduce(joinQueues, first))
    }, { immediate: true })
  })
}

/** The steps that a studio or a preset gives to a new split; the user starts them. They come behind those that waited for it, and take the place of what a studio gave before. */
export function startTurnstile(splitId: string, { entries, fallbackModelInfo, userInputVariables }: NonNullable<FeatureChatHandoff['turnstile']>): void {
  const queue = useSplitTurnstileQueue(splitId)
  const steps = queue.allQueuedEntries
  keepQueue(splitId, queue)
  steps.value.filter(({ isGiven }) => isGiven).forEach(queue.removeEntry)
  const { length } = steps.value
  if (length === 0) {
    queue.clear()
    queue.onErrorDefault.value = 'stop'
    queue.roundsToRun.value = 1
  }
  queue.applyTurnstileSyncState({ entries, fallbackModelInfoDefault: fallbackModelInfo, userInputVariables } as TurnstileSyncState)
  steps.value.slice(length).forEach(step => (step.isGiven = true))
}
