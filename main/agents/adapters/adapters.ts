import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ACPAdapterRuntimeInfo, ACPAdapterUpdateResult, AdapterAgentId } from '#shared/agents/adapters.ts'
import type { AgentClient } from '../connectAgent.ts'
import { mkdir } from 'node:fs/promises'
import { ACPError } from '../acpError.ts'
import { buildACPCommandEnv } from '../connection/agentEnvironment.ts'
import { ADAPTERS } from './adapterCatalogue.ts'
import { createKeptAdapters } from './keptAdapters.ts'
import { findNpxProblem, MOST_FAILURES, npxCommand, readNewestVersion } from './npx.ts'

export interface AgentCommand { command: string, args?: string[], env?: Record<string, string>, startLimitMs?: number, workspacePath?: string }

const agentIds = Object.keys(ADAPTERS) as AdapterAgentId[]

/** Signs of an adapter that npm has not fetched whole. Anything wider would also bring large downloads for other errors. */
const DAMAGED = /code ENOTEMPTY|^Agent process exited with code 12[67]|native binary not found for|Missing optional dependency/

/** Adapters come through npx, always the newest; where that is impossible, one is fetched and kept. */
export function createAdapters({ folder, log }: { folder: string, log: DesktopLogger }) {
  const kept = createKeptAdapters({ folder, log })
  /** Adapters that have started since the program did: nothing has to be downloaded for them. */
  const started = new Set<AdapterAgentId>()
  /** How often each adapter was damaged. */
  const failures = new Map<AdapterAgentId, number>()
  const failuresOf = (agentId: AdapterAgentId) => failures.get(agentId) ?? 0

  const findKept = async (agentId: AdapterAgentId) => (await kept.find(agentId) ?? await kept.fetch(agentId)).path

  async function startByNpx(agentId: AdapterAgentId, start: (command: AgentCommand) => Promise<AgentClient>): Promise<AgentClient> {
    // In the user's folder npm would obey that folder's settings, which may name another source for the adapter.
    await mkdir(folder, { recursive: true })
    const client = await start({ ...npxCommand(agentId, failuresOf(agentId)), workspacePath: folder })
    started.add(agentId)
    return client
  }

  async function startKept(agentId: AdapterAgentId, path: string, start: (command: AgentCommand) => Promise<AgentClient>): Promise<AgentClient> {
    started.add(agentId)
    const client = await start({ command: path })
    if (client.version)
      void kept.noteVersion(agentId, path, client.version)
    return client
  }

  async function connect(agentId: AdapterAgentId, start: (command: AgentCommand) => Promise<AgentClient>): Promise<AgentClient> {
    const npxProblem = await findNpxProblem(agentId, await buildACPCommandEnv(log))
    if (npxProblem) {
      const path = await findKept(agentId).catch((error) => {
        log.warn(`There is no adapter for ${agentId}:`, error)
        throw new ACPError('SESSION_ERROR', `${npxProblem}. Install it to run this agent.`, { recoverable: true, originalError: error })
      })
      return startKept(agentId, path, start)
    }
    try {
      return await startByNpx(agentId, start)
    }
    catch (error) {
      // The adapter has ended without an answer: npm may have failed to fetch it.
      if (!(error instanceof ACPError) || error.type !== 'CONNECTION_FAILED')
        throw error
      const path = await findKept(agentId).catch(() => undefined)
      if (!path)
        throw error
      log.warn(`npx could not start the adapter for ${agentId}; the kept one is used:`, error)
      return startKept(agentId, path, start)
    }
  }

  /** Answers whether another adapter starts now than when there were `earlier` failures. */
  function noteFailure(agentId: AdapterAgentId, error: Error, earlier: number): boolean {
    if (failuresOf(agentId) === earlier && earlier < MOST_FAILURES && DAMAGED.test(error.message)) {
      log.warn(`The adapter for ${agentId} is damaged and will be fetched anew:`, error)
      failures.set(agentId, earlier + 1)
      // Otherwise a stopped prompt would end the new download.
      started.delete(agentId)
    }
    return failuresOf(agentId) > earlier
  }

  /** Why there is no adapter that could start. One that is kept needs nothing else. */
  async function findProblem(agentId: AdapterAgentId): Promise<string | undefined> {
    const npxProblem = await findNpxProblem(agentId, await buildACPCommandEnv(log))
    return npxProblem && !await kept.find(agentId) ? npxProblem : undefined
  }

  async function readInfo(agentId: AdapterAgentId, env: NodeJS.ProcessEnv): Promise<ACPAdapterRuntimeInfo> {
    const { npmPackage } = ADAPTERS[agentId]
    const npxProblem = await findNpxProblem(agentId, env)
    const version = npxProblem ? undefined : await readNewestVersion(agentId, env)
    if (version)
      return { agentId, npmPackage, status: 'ready', version }
    const found = await kept.find(agentId)
    const message = npxProblem ?? `Could not resolve ${npmPackage} from npm`
    return {
      agentId,
      npmPackage,
      message,
      needsNode: npxProblem !== undefined,
      status: found ? 'fallback' : 'unavailable',
      ...found?.version && { version: found.version },
    }
  }

  async function readInfos(): Promise<ACPAdapterRuntimeInfo[]> {
    const env = await buildACPCommandEnv(log)
    return Promise.all(agentIds.map(agentId => readInfo(agentId, env)))
  }

  /** Needed only without npx: npx takes the newest adapter at each start. */
  async function update(): Promise<ACPAdapterUpdateResult> {
    const result: ACPAdapterUpdateResult = { updated: [], failed: [] }
    for (const { agentId, status, message = '' } of await readInfos()) {
      const { project } = ADAPTERS[agentId]
      // This adapter comes through npm alone: the kept one stays in use.
      if (status === 'fallback' && !project)
        continue
      try {
        if (status !== 'ready' && !project)
          throw new Error(message)
        if (status !== 'ready')
          await kept.fetch(agentId)
        result.updated.push(agentId)
      }
      catch (error) {
        log.warn(`The adapter for ${agentId} could not be updated:`, error)
        result.failed.push({ agentId, message: (error as Error).message })
      }
    }
    return result
  }

  return { connect, isThere: (agentId: AdapterAgentId) => started.has(agentId), failuresOf, noteFailure, findProblem, readInfos, update }
}

export type Adapters = ReturnType<typeof createAdapters>
