/** The coding agents that the program works with, in the order in which it offers them. */
export const ACP_AGENT_IDS = ['claude', 'gemini', 'codex', 'qwen', 'opencode'] as const

export type ACPAgentId = typeof ACP_AGENT_IDS[number]
