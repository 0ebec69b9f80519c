import type { ACPConfigOption } from './configOptions.ts'
import type { ACPPlanEntry } from './planSummary.ts'

export interface ACPFileDiff {
  path: string
  /** In the unified format. */
  diff: string
  /** Of a long diff only its beginning is kept; so many lines follow. */
  omittedLines?: number
  /** All lines that such a diff has changed. */
  lineCounts?: { additions: number, deletions: number }
}

/** One call of a tool as far as it has come. Each update brings all of it, so that it can replace the last one. */
export interface ACPToolCallInfo {
  toolId: string
  toolName: string
  /** As the agent wrote it; often a bare path or command. */
  title?: string
  /** What sort of thing it does, such as "read", "edit" and "execute". */
  kind?: string
  toolArgs?: unknown
  status: 'pending' | 'executing' | 'completed' | 'failed'
  diffs?: ACPFileDiff[]
  /** What the tool printed or answered; of a failed call, often why. */
  output?: string
  error?: unknown
  /** The tool has left something behind, such as a command in the background, after which the agent goes on by itself. */
  mayGoOn?: true
  /** The call has ended, but a command that it has started may still run. */
  isLeftRunning?: true
}

export interface ACPAvailableCommand { name: string, description?: string, inputHint?: string }

export interface ACPUsage { used: number | null, size: number | null, cost: { amount: number, currency: string } | null }

export type ACPSessionNews
  = | { type: 'user_message', content: string, messageId?: string }
    /** A piece of a message, which most agents name by `messageId`. `contentBlocks` are what the agent sent, and may hold more than text. */
    | { type: 'agent_message', content: string, messageId?: string, contentBlocks?: unknown[] }
    | { type: 'thought', thought: { subject: string, description: string } }
    | { type: 'usage', usage: ACPUsage }
    | { type: 'tool_call', toolCall: ACPToolCallInfo }
    | { type: 'plan', plan: { entries: ACPPlanEntry[] } }
    /** The agent has changed its settings by itself; it tells all of them, or its mode alone. */
    | { type: 'current_mode_update', modeId: string | null, configOptions?: ACPConfigOption[] }
    | { type: 'available_commands', commands: ACPAvailableCommand[] }
    /** The agent has answered a prompt. Tells this to a reloaded page, which no longer gets the answer to its request. */
    | { type: 'turn_end', stopReason: string | null, errorMessage?: string }

export type ACPStreamUpdate = ACPSessionNews & {
  sessionId: string
  timestamp: number
  /** The update belongs to the history that this request asked for. */
  replayRequestId?: string
}

export interface ACPPermissionOption { optionId: string, name: string, kind: string }

export interface ACPPermissionRequest {
  sessionId: string
  /** Unique in its session only: every agent counts from 0. */
  requestId: string
  toolCallId: string
  title: string
  rawInput?: unknown
  options: ACPPermissionOption[]
}
