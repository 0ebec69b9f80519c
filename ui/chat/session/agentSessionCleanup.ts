/*
 * Keeps a stored queue of agent session ids: one function adds to it, the other drains it through
 * whatever answers `endAgentSession`, and an id leaves only after its call has succeeded.
 */
import { useLocalStorage } from '@vueuse/core'
import { logWarn } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import './sessionAdditions.ts'

/** Sessions of removed splits that still have to be ended. The list outlives a restart. */
const pending = useLocalStorage<string[]>('agentMode.pendingSplitSessionCleanup', [])

export function queueAgentSessionCleanup(sessionId: string | null | undefined): void {
  const id = sessionId?.trim()
  if (id && !pending.value.includes(id))
    pending.value = [...pending.value, id]
}

export async function flushAgentSessionCleanup(): Promise<void> {
  const endAgentSession = answerOf('endAgentSession')
  const ids = [...new Set(pending.value.map(id => id.trim()).filter(Boolean))]
  if (!endAgentSession || ids.length === 0)
    return
  for (const sessionId of ids) {
    try {
      await endAgentSession(sessionId)
      // Filters the list as it is now, not `ids`, so that an id queued during the wait stays. A
      // failed call skips this, and its id waits for the next flush.
      pending.value = pending.value.filter(id => id.trim() !== sessionId)
    }
    catch (error) {
      logWarn('[agentMode] Failed queued split-session cleanup', { sessionId, error })
    }
  }
}
