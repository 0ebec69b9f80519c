import type { KeptQueue, TurnstileQueue } from './turnstileQueue.ts'
import { effectScope, watch } from 'vue'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitDraft } from '#ui/chat/split/useSplitDraft.ts'
import { tryParseJson } from '#ui/core/json.ts'

const storedQueue = z.looseObject({ steps: z.looseObject({ id: z.string(), status: z.string(), entry: z.looseObject({}) }).array() })

const followed = new WeakSet<TurnstileQueue>()

/** Steps that still wait outlive a reload of the page; the user starts them again. Nothing of a vapor conversation is kept, nor of one that has no place yet. */
export function keepQueue(splitId: string, queue: TurnstileQueue): void {
  if (followed.has(queue))
    return
  followed.add(queue)
  const session = useActiveTextConversationSession()
  const draft = useSplitDraft(splitId, 'turnstile-queue')
  const { data: kept } = storedQueue.safeParse(tryParseJson(draft.value))
  if (kept)
    queue.restore(kept as unknown as KeptQueue)

  const isOpen = () => session.availableSplits.some(({ id }) => id === splitId)
  let isStored = kept !== undefined
  effectScope(true).run(() => watch(() => {
    const { isTransient, isVapor } = session.activeConversation
    if (isOpen())
      isStored = !isTransient && !isVapor
    return [isStored, queue.changes.value]
  }, () => draft.value = isStored ? JSON.stringify(queue.keep()) : undefined))
}
