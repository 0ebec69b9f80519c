import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { onSplitCleanup } from '#ui/chat/split/splitState.ts'
import { generateId } from '#ui/core/generateId.ts'
import { endMcpSession } from '../servers/mcpCalls.ts'

type Request = Pick<MiddlewareContext, 'extraContext' | 'modelUsageSourceMetadata'>

/** The tool servers of each split. They stay open from prompt to prompt, so that they go on where they were. */
const sessions = new Map<string, string>()

/** Whoever only watches a split names it too, but keeps a session of its own. */
const isReplyOfSplit = ({ extraContext: { streamingNode } }: Request) => streamingMessageIds.has(streamingNode?.id ?? '')

function endSplitSession(splitId: string): void {
  void endMcpSession(sessions.get(splitId))
  sessions.delete(splitId)
}

/** In which session the servers of a request run; a new one without an id. */
export function sessionOfRequest(request: Request): { id?: string, keepsOthers: boolean } {
  const { extraContext: { crewContext }, modelUsageSourceMetadata: { chatSplitId } } = request
  if (!isReplyOfSplit(request))
    return { keepsOthers: false }
  let id = sessions.get(chatSplitId)
  if (!id) {
    // Known before its first listing: one that is stopped leaves servers too.
    sessions.set(chatSplitId, id = generateId())
    onSplitCleanup(chatSplitId, () => endSplitSession(chatSplitId))
  }
  // The members of a crew take turns, each with tools of its own.
  return { id, keepsOthers: Boolean(crewContext) }
}

/** For a request without tools. */
export function endSessionOfRequest(request: Request): void {
  const { extraContext: { crewContext }, modelUsageSourceMetadata: { chatSplitId } } = request
  if (isReplyOfSplit(request) && !crewContext)
    endSplitSession(chatSplitId)
}
