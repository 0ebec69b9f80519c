import type { CodingAgentId } from '#shared/agents/agentIds.ts'

const LOOKS: Record<CodingAgentId, { icon: string, label: string }> = {
  claude: { icon: 'IconClaude', label: 'Claude Code' },
  gemini: { icon: 'IconGemini', label: 'Gemini CLI' },
  codex: { icon: 'IconOpenAI', label: 'Codex' },
  qwen: { icon: 'IconQwen', label: 'Qwen Code' },
  opencode: { icon: 'IconOpenCode', label: 'OpenCode' },
}

/** The mark and, until the agent itself was asked, the name. Local models have names of their own. */
export const agentLook = (agentId: string): { icon: string, label?: string } => LOOKS[agentId as CodingAgentId] ?? { icon: 'tabler:device-desktop' }
