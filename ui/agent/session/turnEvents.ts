import type { ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'

/** One thing that happened in a turn of a coding agent. */
export interface AgentModeTurnEvent {
  id: string
  type: 'assistant_output' | 'thought' | 'tool_call' | 'error'
  /** What the agent said or thought, the tool's name, or why something failed. */
  content: string
  timestamp: number
  /** Orders what came in the same millisecond. */
  sequence?: number
  thought?: { subject: string, description: string }
  toolCall?: ACPToolCallInfo
}

/** A point to which the agent's session can go back. */
export interface AgentModeCheckpoint { provider: string, id: string, sessionId: string | null, tag: string | null }

/** `agentModeData` in the extras of a message. Tool calls lie in rows of their own. */
export interface AgentModeMessageData {
  messageType: 'user' | 'agent'
  agentId?: string | null
  modelId?: string | null
  modelName?: string | null
  turnEvents?: (Pick<AgentModeTurnEvent, 'id' | 'type' | 'content' | 'timestamp' | 'sequence' | 'thought'> & { error?: string })[]
  checkpoint?: AgentModeCheckpoint | null
  /** From the prompt to the end of the turn. Missing while the turn runs, and for turns that were cut off. */
  durationMs?: number
}
