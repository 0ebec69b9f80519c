import type { CodingAgentId } from '#shared/agents/agentIds.ts'

interface AgentConfig {
  name: string
  /** The program to look for, which also tells its version. */
  detectCommand: string
  /** How the agent is told to speak the protocol. The others need an adapter. */
  acpArgs?: string[]
}

export const ACP_AGENT_CONFIGS: Record<CodingAgentId, AgentConfig> = {
  claude: { name: 'Claude Code', detectCommand: 'claude' },
  gemini: { name: 'Gemini CLI', detectCommand: 'gemini', acpArgs: ['--experimental-acp'] },
  codex: { name: 'Codex CLI', detectCommand: 'codex' },
  qwen: { name: 'Qwen Code', detectCommand: 'qwen', acpArgs: ['--experimental-acp'] },
  opencode: { name: 'OpenCode', detectCommand: 'opencode', acpArgs: ['acp'] },
}
