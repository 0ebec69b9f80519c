import type { ACPSessionOffer, CreateSessionRequest } from '#shared/channels/agents.ts'
import type { OpenSessions } from './openSessions.ts'
import type { OwnSessions } from './ownSessions.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { startKeyOf } from './startAgent.ts'

/** An agent's start takes seconds, and a first prompt often follows. */
const KEPT_MS = 120_000
/** Agents tell their commands a moment after a session has begun. */
const COMMANDS_LIMIT_MS = 3000

/** Sessions that were begun only to see what an agent offers. The next one for the same folder takes them over. */
export function createSpareSessions({ open, own }: { open: OpenSessions, own: OwnSessions }) {
  const spares = new Map<string, Promise<string>>()
  /** Open sessions that no chat has taken over. */
  const unused = new Set<string>()

  const keyOf = async (request: CreateSessionRequest) => JSON.stringify([startKeyOf(request), await open.folderFor(request)])

  async function find(key: string): Promise<string | undefined> {
    const spare = spares.get(key)
    const sessionId = await spare?.catch(() => undefined)
    if (sessionId && open.lookUp(sessionId))
      return sessionId
    // The agent of this spare session has ended.
    if (spares.get(key) === spare)
      spares.delete(key)
    return undefined
  }

  async function begin(key: string, { agentId, workspacePath, model, localProvider }: CreateSessionRequest): Promise<string> {
    const { id } = await open.begin({ agentId, workspacePath, model, localProvider }, (client, start) => client.createSession(start))
    await keep(id)
    return id
  }

  async function keep(sessionId: string): Promise<void> {
    unused.add(sessionId)
    await own.add(sessionId, { kind: 'unused' })
    setTimeout(() => void end(sessionId), KEPT_MS).unref()
  }

  async function end(sessionId: string): Promise<void> {
    if (unused.delete(sessionId) && open.lookUp(sessionId) && await open.leave(sessionId, { isDeleted: true }))
      await own.forget(sessionId)
  }

  return {
    /** Ends a session that nobody waits for any more, but only after a while. */
    keep,
    /** Forgets a spare session, so that the next request does not wait for it. */
    letGo: async (request: CreateSessionRequest) => void spares.delete(await keyOf(request)),
    async endAll(): Promise<void> {
      await Promise.allSettled(spares.values())
      await Promise.all([...unused].map(end))
    },
    async readOffer(request: CreateSessionRequest): Promise<ACPSessionOffer> {
      const key = await keyOf(request)
      let sessionId = await find(key)
      if (!sessionId) {
        const spare = spares.get(key) ?? begin(key, request)
        spares.set(key, spare)
        sessionId = await spare
      }
      const { client } = open.get(sessionId)
      const deadline = Date.now() + COMMANDS_LIMIT_MS
      while (client.session(sessionId)?.availableCommands.length === 0 && Date.now() < deadline)
        await wait(50)
      const { configOptions, modeState, availableCommands, promptCapabilities } = open.infoOf(sessionId)
      return { configOptions, modeState, availableCommands, promptCapabilities }
    },
    /** Answers the session's id if there is one. */
    async take(request: CreateSessionRequest): Promise<string | undefined> {
      const key = await keyOf(request)
      const sessionId = await find(key)
      if (!sessionId || !unused.delete(sessionId))
        return undefined
      spares.delete(key)
      await own.forget(sessionId)
      return sessionId
    },
  }
}
