import type { AdapterAgentId } from '#shared/agents/adapters.ts'
import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPLocalProvider } from '#shared/agents/localProviders.ts'
import type { Adapters, AgentCommand } from './adapters/adapters.ts'
import type { AgentClient, AgentOptions } from './connectAgent.ts'
import { isLocalAgentId } from '#shared/agents/agentIds.ts'
import { ACPError } from './acpError.ts'
import { ACP_AGENT_CONFIGS } from './agentCatalogue.ts'
import { serverAddress } from './detection/localProviders.ts'

/** What an agent learns only when its program starts. Sessions that differ in this need programs of their own. */
interface AgentStart {
  agentId: ACPAgentId
  model?: string
  localProvider?: ACPLocalProvider
}

/**
 * Gemini and local models take their model at the start; the others change it in a session.
 * Only whether there is a proxy counts: some networks name now this one, now that.
 */
export function startKeyOf({ agentId, model, localProvider }: AgentStart, hasProxy = Boolean(process.env.https_proxy)): string {
  const isLocal = isLocalAgentId(agentId)
  return JSON.stringify([agentId, ...agentId === 'gemini' || isLocal ? [model, localProvider?.endpointUrl] : [], !isLocal && hasProxy])
}

const programOf = (agentId: ACPAgentId) => isLocalAgentId(agentId) ? 'claude' : agentId

/** Nothing for agents that know the protocol themselves. */
export function adapterOf(agentId: ACPAgentId): AdapterAgentId | undefined {
  return ACP_AGENT_CONFIGS[programOf(agentId)].acpArgs ? undefined : programOf(agentId) as AdapterAgentId
}

export function agentNameOf({ agentId, localProvider }: Pick<AgentStart, 'agentId' | 'localProvider'>): string {
  const name = isLocalAgentId(agentId) ? localProvider?.name : ACP_AGENT_CONFIGS[agentId]?.name
  if (!name)
    throw new ACPError('SESSION_ERROR', isLocalAgentId(agentId) ? 'The model server of this agent is not known any more' : `Unknown agent: ${agentId}`)
  return name
}

/** With any of these services, Claude's program would pass by the user's own server. */
const OTHER_SERVICES = ['ANTHROPIC_AWS', 'ANTHROPIC_GOOGLE_CLOUD', 'BEDROCK', 'FOUNDRY', 'GATEWAY', 'MANTLE', 'VERTEX']

/** Claude's program asks the user's own server, which wants no key but gets one: without it the program would ask for a login. */
function localModelEnv({ model, localProvider }: AgentStart): Record<string, string> {
  return {
    ANTHROPIC_BASE_URL: serverAddress(localProvider!.endpointUrl),
    ANTHROPIC_AUTH_TOKEN: 'local',
    ANTHROPIC_API_KEY: 'local',
    // Without this, Claude's settings could send all to another server.
    CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST: '1',
    // The user's own headers may hold keys for another server.
    ANTHROPIC_CUSTOM_HEADERS: '',
    ...Object.fromEntries(OTHER_SERVICES.map(name => [`CLAUDE_CODE_USE_${name}`, ''])),
    ...model && { ANTHROPIC_MODEL: model },
  }
}

type StartOptions = Omit<AgentOptions, Exclude<keyof AgentCommand, 'workspacePath'>> & { adapters: Adapters }

export async function startAgent(start: AgentStart, { adapters, ...options }: StartOptions): Promise<AgentClient> {
  // Loaded at the first use: many never start an agent.
  const { connectAgent } = await import('./connectAgent.ts')
  const { agentId, model } = start
  const isLocal = isLocalAgentId(agentId)
  const connect = ({ env, ...command }: AgentCommand) => connectAgent({ ...options, ...command, env: { ...env, ...isLocal && localModelEnv(start) } })
  const adapter = adapterOf(agentId)
  if (adapter)
    return adapters.connect(adapter, connect)
  const { detectCommand, acpArgs = [] } = ACP_AGENT_CONFIGS[programOf(agentId)]
  return connect({ command: detectCommand, args: [...acpArgs, ...agentId === 'gemini' && model ? ['--model', model] : []] })
}
