/** The coding agents that the program works with, in the order in which it offers them. */
export const ACP_AGENT_IDS = ['claude', 'gemini', 'codex', 'qwen', 'opencode'] as const

export type CodingAgentId = typeof ACP_AGENT_IDS[number]

/** A model server of the user's, to which Claude's program speaks. */
export type LocalAgentId = `local:${string}`

export type ACPAgentId = CodingAgentId | LocalAgentId

export const isLocalAgentId = (agentId: string): agentId is LocalAgentId => agentId.startsWith('local:')

const isClaude = (agentId: string) => agentId === 'claude' || isLocalAgentId(agentId)

/** Whether the agent lists the sessions that it remembers. All of them can go on with one whose id is known. */
export const supportsACPSessionHistory = (agentId: string): boolean => agentId !== 'gemini'

/** Whether a session can go back to an earlier turn. */
export const supportsCheckpoints = isClaude

/** Whether the agent carries out a command only where a prompt ends with it. */
export const takesCommandsLast = isClaude

/** Whether a session can go on in another folder. With the others the first prompt decides for good. */
export const canChangeFolder = (agentId: string): boolean => isClaude(agentId) || agentId === 'codex'
