import type { ACPAgentId } from '#shared/agents/agentIds.ts'

interface AgentConfig {
  name: string
  /** What the user has installed, and what tells its version. */
  detectCommand: string
  /** How the program speaks with it; some need an adapter, which npx fetches. */
  acpCommand: string
  acpArgs: string[]
  env?: Record<string, string>
}

const adapter = (name: string) => ({ acpCommand: 'npx', acpArgs: [`@agentclientprotocol/${name}@latest`], env: { npm_config_yes: 'true' } })

export const ACP_AGENT_CONFIGS: Record<ACPAgentId, AgentConfig> = {
  claude: { name: 'Claude Code', detectCommand: 'claude', ...adapter('claude-agent-acp') },
  gemini: { name: 'Gemini CLI', detectCommand: 'gemini', acpCommand: 'gemini', acpArgs: ['--experimental-acp'] },
  codex: { name: 'Codex CLI', detectCommand: 'codex', ...adapter('codex-acp') },
  qwen: { name: 'Qwen Code', detectCommand: 'qwen', acpCommand: 'qwen', acpArgs: ['--experimental-acp'] },
  opencode: { name: 'OpenCode', detectCommand: 'opencode', acpCommand: 'opencode', acpArgs: ['acp'] },
}
