/*
 * Builds the list of agents to offer: coding agents found as installed programs, followed by one
 * entry for each local model server passed in. The returned function keeps the promise of the
 * program search in a closure and reuses it until a forced refresh. Local servers go through the
 * probe at each call, and all of them depend on the adapter for Claude. Both halves run side by
 * side and are joined at the end.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { CodingAgentId } from '#shared/agents/agentIds.ts'
import type { ACPLocalProvider } from '#shared/agents/localProviders.ts'
import type { ACPAgentInfo } from '#shared/channels/agents.ts'
import type { Adapters } from '../adapters/adapters.ts'
import type { LocalProviderProbe } from './localProviders.ts'
import { askCommand } from '#main/shell/system/askCommand.ts'
import { findCommand } from '#main/shell/system/commandOnSearchPath.ts'
import { forgetLoginShellPath } from '#main/shell/system/loginShellPath.ts'
import { ACP_AGENT_IDS } from '#shared/agents/agentIds.ts'
import { localAgentIdOf } from '#shared/agents/localProviders.ts'
import { ACP_AGENT_CONFIGS } from '../agentCatalogue.ts'
import { buildACPCommandEnv } from '../connection/agentEnvironment.ts'
import { parseVersion } from '../parseVersion.ts'
import { readClaudeModels } from './claudeModels.ts'

/** Some agents load completely before they tell their version, and all are asked at once. */
const VERSION_LIMIT_MS = 15_000

/**
 * Looks up the command first and asks for a version only when it was found. A failure to get the
 * version becomes a warning on an agent that still counts as installed.
 */
async function detectAgent(id: CodingAgentId, env: NodeJS.ProcessEnv): Promise<ACPAgentInfo> {
  const { name, detectCommand } = ACP_AGENT_CONFIGS[id]
  const program = await findCommand(detectCommand, env)
  if (!program)
    return { id, name, isInstalled: false, warnings: [] }
  // For an id other than "claude" the spread of `false` adds nothing, so `models` stays absent.
  const info: ACPAgentInfo = { id, name, isInstalled: true, warnings: [], ...id === 'claude' && { models: await readClaudeModels(env) } }
  const warn = (message: string): ACPAgentInfo => ({ ...info, warnings: [{ type: 'version_detection_failed', message }] })
  try {
    const { stdout } = await askCommand(program, ['--version'], { env, timeout: VERSION_LIMIT_MS })
    const version = parseVersion(stdout)
    // Blank output gives an entry without version and without warning; the warning is for text in
    // which `parseVersion` finds nothing.
    return version || !stdout.trim() ? { ...info, version } : warn('Version format not recognized. Agent may still work.')
  }
  catch {
    return warn('Could not determine version. Agent may not be properly configured.')
  }
}

interface DetectRequest { forceRefresh?: boolean, localProviders?: ACPLocalProvider[] }

/** Looks for coding agents on the user's search path, once, and for local models each time. */
export function createAgentDetector({ adapters, probe, log }: { adapters: Adapters, probe: LocalProviderProbe, log: DesktopLogger }) {
  // Holds the promise, not its result, so calls that come while the search still runs share it.
  let detection: Promise<ACPAgentInfo[]> | undefined

  async function detectPrograms() {
    const env = await buildACPCommandEnv(log)
    return Promise.all(ACP_AGENT_IDS.map(id => detectAgent(id, env)))
  }

  /** Claude's program speaks with any model server that knows its protocol. */
  async function detectLocalAgents(providers: ACPLocalProvider[], isForced: boolean): Promise<ACPAgentInfo[]> {
    // The adapter is asked about once for all providers, since each of them is driven through
    // Claude's.
    const [problem, states] = await Promise.all([
      adapters.findProblem('claude'),
      Promise.all(providers.map(provider => probe(provider, isForced))),
    ])
    return providers.map((provider, index) => {
      // `Promise.all` keeps the order of its input, so the index pairs a state with its provider.
      const { isReachable, apiStyle, models } = states[index]!
      return {
        id: localAgentIdOf(provider),
        name: provider.name,
        isInstalled: isReachable,
        models,
        warnings: isReachable && problem ? [{ type: 'adapter_unavailable', message: problem }] : [],
        localProvider: { ...provider, ...apiStyle && { apiStyle } },
      }
    })
  }

  return async ({ forceRefresh = false, localProviders = [] }: DetectRequest): Promise<ACPAgentInfo[]> => {
    // An installer may have added a folder to the search path a moment ago.
    if (forceRefresh)
      forgetLoginShellPath()
    // A forced search also replaces the answer that later unforced calls get.
    if (!detection || forceRefresh)
      detection = detectPrograms()
    const [programs, localAgents] = await Promise.all([detection, localProviders.length > 0 ? detectLocalAgents(localProviders, forceRefresh) : []])
    return [...programs, ...localAgents]
  }
}
