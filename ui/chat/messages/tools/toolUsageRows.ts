/*
 * Flattens the tool calls stored with a message into uniform rows with readable output, sorted by
 * time, the latest first unless asked otherwise.
 */
import type { ConversationTextMessageToolCallsRow } from '#ui/data/schema/schema.ts'
import { toolOutputText } from './toolCallTexts.ts'

interface ToolUsageRow {
  toolset: string
  toolUsed: string
  /** The tool that the function belongs to. */
  toolId?: string
  args: Record<string, unknown>
  /** Milliseconds since the epoch. */
  callTimestamp: number
  outputText?: string
}

export type ToolUsageOrder = 'asc' | 'desc'

interface StoredCall { toolsetName?: string, toolName?: string, toolUsed?: string, args?: unknown, callTimestamp?: number, output?: unknown }

/** The tool calls of a message in the order of time. */
export function buildToolUsageRows(rows: Pick<ConversationTextMessageToolCallsRow, 'calls'>[], order: ToolUsageOrder = 'desc'): ToolUsageRow[] {
  // One stored row can hold several calls, or null for none.
  const stored = rows.flatMap(row => (row.calls ?? []) as StoredCall[])
  // Fills the gaps of a stored call: a missing time becomes 0 and so sorts as the oldest.
  const calls = stored.map(({ toolsetName = '', toolName = '', toolUsed: toolId, args, callTimestamp = 0, output }) => ({
    toolset: toolsetName,
    toolUsed: toolName,
    toolId,
    args: typeof args === 'object' && args !== null ? args as Record<string, unknown> : {},
    callTimestamp,
    outputText: toolOutputText(output),
  }))
  const sign = order === 'asc' ? 1 : -1
  // Sorts the new array in place, not the stored rows. Calls with equal times keep their stored
  // order in both directions.
  return calls.sort((a, b) => sign * (a.callTimestamp - b.callTimestamp))
}
