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

  const keyOf = async (request: CreateSessionRequest) => JSON.stringify([startKeyOf(request), await open.folderFor(request)])

  async function find(key: string): Promise<string | undefined> {
    const spare = spares.get(key)
    const sessionId = await spare?.catch(() => undefined)
    if (sessionId && open.lookUp(sessionId))
      return sessionId
    // Its agent has ended.
    if (spares.get(key) === spare)
      spares.delete(key)
    return undefined
  }

  async function begin(key: string, { agentId, workspacePath, model, localProvider }: CreateSessionRequest): Promise<string> {
    const { id } = await open.begin({ agentId, workspacePath, model, localProvider }, (client, start) => client.createSession(start))
    await own.add(id, { kind: 'unused' })
    setTimeout(() => void end(key, id), KEPT_MS).unref()
    return id
  }

  async function end(key: string, sessionId: string): Promise<void> {
    if (await find(key) === sessionId && spares.delete(key) && await open.leave(sessionId, { isDeleted: true }))
      await own.forget(sessionId)
  }

  return {
    endAll: async () => void await Promise.all([...spares].map(async ([key, spare]) => end(key, await spare.catch(() => '')))),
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
      if (!sessionId || !spares.delete(key))
        return undefined
      await own.forget(sessionId)
      return sessionId
    },
  }
}
