import type { AdapterAgentId } from '#shared/agents/adapters.ts'

interface AdapterConfig {
  npmPackage: string
  /** The user's own Node must be at least as new. */
  minimumNodeMajor?: number
  /** The program's name without an extension. */
  binaryName: string
  /** The project at GitHub that publishes it ready to run. */
  project?: string
}

/** What speaks the protocol for agents that do not know it themselves. */
export const ADAPTERS: Record<AdapterAgentId, AdapterConfig> = {
  claude: { npmPackage: '@agentclientprotocol/claude-agent-acp', minimumNodeMajor: 22, binaryName: 'claude-agent-acp' },
  codex: { npmPackage: '@agentclientprotocol/codex-acp', binaryName: 'codex-acp', project: 'zed-industries/codex-acp' },
}
