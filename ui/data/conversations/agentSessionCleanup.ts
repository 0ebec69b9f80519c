import { useLocalStorage } from '@vueuse/core'
import { logWarn } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'

declare module '#ui/core/room.ts' {
  interface Answers {
    /** Ends a coding agent's session; throws when the desktop process could not be asked. */
    endAgentSession: (sessionId: string) => Promise<unknown>
  }
}

/** Sessions of deleted splits that still have to be ended. The list outlives a restart. */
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
      pending.value = pending.value.filter(id => id.trim() !== sessionId)
    }
    catch (error) {
      logWarn('[agentMode] Failed queued split-session cleanup', { sessionId, error })
    }
  }
}
