import type { ACPSessionInfo, RestoreCheckpointRequest } from '#shared/channels/agents.ts'
import type { AgentClient } from './connectAgent.ts'
import type { OpenSessions } from './openSessions.ts'
import type { OwnSessions } from './ownSessions.ts'
import { supportsCheckpoints } from '#shared/agents/agentIds.ts'
import { ACPError, asGone } from './acpError.ts'

function requireSupport(agentId: string): void {
  if (!supportsCheckpoints(agentId))
    throw new ACPError('SESSION_ERROR', 'This agent cannot go back to an earlier turn', { recoverable: true })
}

/** Copies of sessions, to which the user can go back. */
export function createCheckpoints({ open, own }: { open: OpenSessions, own: OwnSessions }) {
  async function remove(client: AgentClient, ids: string[]): Promise<void> {
    for (const id of ids) {
      // The agent may have deleted the session itself.
      if (await client.deleteSession(id).catch(() => false))
        await own.forget(id)
    }
  }

  async function create(sessionId: string): Promise<{ checkpointId: string }> {
    const { agentId, agent, client } = open.get(sessionId)
    requireSupport(agentId)
    const { workspacePath } = client.session(sessionId)!
    return open.pool.run(agent, async () => {
      const { sessionId: checkpointId } = await client.forkSession({ sessionId, workspacePath })
      const unneeded = await own.addCheckpoint(checkpointId, sessionId)
      // The agent keeps a program running for each open session.
      await client.closeSession(checkpointId)
      // Not awaited, so that the next prompt need not wait.
      void remove(client, unneeded)
      return { checkpointId }
    })
  }

  /** The work goes on in a copy: the checkpoint itself would grow with it. */
  async function restore({ checkpointId, sessionId, ...request }: RestoreCheckpointRequest): Promise<ACPSessionInfo> {
    requireSupport(request.agentId)
    if (sessionId && open.lookUp(sessionId)?.giveUp)
      throw new ACPError('SESSION_ERROR', 'The agent is still at work', { recoverable: true })
    const info = await open.begin(request, (client, start) => client.forkSession({ ...start, sessionId: checkpointId })).catch(asGone)
    await own.add(info.id, { kind: 'unused' })
    if (sessionId)
      await replace(sessionId, info.id)
    return info
  }

  async function replace(sessionId: string, nextId: string): Promise<void> {
    await own.moveCheckpoints(sessionId, nextId)
    // The user's own session stays, also for other programs.
    const isDeleted = await own.kindOf(sessionId) !== undefined
    const isForgotten = open.lookUp(sessionId)
      ? await open.leave(sessionId, { isDeleted })
      : isDeleted && await open.get(nextId).client.deleteSession(sessionId).catch(() => false)
    if (isForgotten)
      await own.forget(sessionId)
  }

  /** Deletes the checkpoints of a session whose split is gone. */
  async function removeOf(sessionId: string): Promise<void> {
    const ids = await own.checkpointsOf(sessionId)
    if (ids.length === 0)
      return
    await open.ask('claude', client => remove(client, ids))
  }

  return { create, restore, removeOf }
}
