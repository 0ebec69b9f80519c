import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import { onSplitCleanup } from '#ui/chat/split/splitState.ts'
import { generateId } from '#ui/core/generateId.ts'
import { endMcpSession } from '../servers/mcpCalls.ts'

/** The tool servers of each split. They stay open from prompt to prompt, so that they go on where they were. */
const sessions = new Map<string, string>()

/** It is known before its first listing: one that is stopped leaves servers too. */
export function openSplitSession(splitId: string): string {
  const known = sessions.get(splitId)
  if (known)
    return known
  const id = generateId()
  sessions.set(splitId, id)
  onSplitCleanup(splitId, () => endSplitSession(splitId))
  return id
}

export function endSplitSession(splitId: string): void {
  void endMcpSession(sessions.get(splitId))
  sessions.delete(splitId)
}

/** Others speak in the same split, in turns or beside the chat, and go on with tools that this request has no use for. */
export const hasCompany = ({ crewContext, generatedFrom }: MiddlewareContext['extraContext']): boolean => Boolean(crewContext || generatedFrom)
