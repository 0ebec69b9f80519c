import { onSplitCleanup } from '#ui/chat/split/splitState.ts'
import { endMcpSession } from '../servers/mcpCalls.ts'

/** The tool servers of each split. They stay open from prompt to prompt, so that they go on where they were. */
const sessions = new Map<string, string>()

export const sessionOfSplit = (splitId: string): string | undefined => sessions.get(splitId)

export function endSplitSession(splitId: string): void {
  void endMcpSession(sessions.get(splitId))
  sessions.delete(splitId)
}

export function rememberSplitSession(splitId: string, sessionId: string): void {
  if (!sessions.has(splitId))
    onSplitCleanup(splitId, () => endSplitSession(splitId))
  sessions.set(splitId, sessionId)
}
