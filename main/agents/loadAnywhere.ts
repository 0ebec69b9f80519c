import type { AgentClient, SessionStart } from './connectAgent.ts'
import type { AgentSession } from './session/agentSession.ts'
import { ACPError } from './acpError.ts'

function isHeldElsewhere(error: unknown): boolean {
  const { data } = ((error instanceof ACPError && error.originalError) || {}) as { data?: { reason?: string } }
  return data?.reason === 'thread_active_writer' || /already has an active writer|in use by another codex client/i.test((error as Error).message)
}

/** Codex lets only one program write into a session; while another one has it open, a copy goes on. */
export async function loadAnywhere(
  client: AgentClient,
  { replayRequestId, ...request }: SessionStart & { sessionId: string, replayRequestId?: string },
): Promise<AgentSession> {
  try {
    return await client.loadSession({ ...request, replayRequestId })
  }
  catch (error) {
    if (!isHeldElsewhere(error))
      throw error
    const copy = await client.forkSession(request)
    if (replayRequestId === undefined)
      return copy
    // Only a loaded session tells its history.
    await client.closeSession(copy.sessionId)
    return client.loadSession({ ...request, sessionId: copy.sessionId, replayRequestId, askedFor: request.sessionId })
  }
}
