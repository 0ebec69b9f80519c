import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import { onScopeDispose } from 'vue'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { generateId } from '#ui/core/generateId.ts'
import { endMcpSession } from '../servers/mcpCalls.ts'

type Request = Pick<MiddlewareContext, 'extraContext' | 'modelUsageSourceMetadata'>

/** The tool servers of a split. They stay open from prompt to prompt, so that they go on where they were, and end with it. */
const useSplitSession = defineScopedStore(() => {
  let id: string | undefined
  function end(): void {
    void endMcpSession(id)
    id = undefined
  }
  onScopeDispose(end)
  // The id exists before the first listing, since one that is stopped leaves servers, too.
  return { open: () => id ??= generateId(), end }
})

/** Requests that only watch a split name it as well, but have a session of their own. */
const isReplyOfSplit = ({ extraContext: { streamingNode } }: Request) => streamingMessageIds.has(streamingNode.id)

/** In which session the servers of a request run; a new one without an id. */
export function sessionOfRequest(request: Request): { id?: string, keepsOthers: boolean } {
  const { extraContext: { crewContext }, modelUsageSourceMetadata: { chatSplitId } } = request
  if (!isReplyOfSplit(request))
    return { keepsOthers: false }
  // The members of a crew take turns and have different tools, so the servers of the others stay.
  return { id: useSplitSession(chatSplitId).open(), keepsOthers: Boolean(crewContext) }
}

/** Ends the split's servers when a request uses no tools. */
export function endSessionOfRequest(request: Request): void {
  const { extraContext: { crewContext }, modelUsageSourceMetadata: { chatSplitId } } = request
  if (isReplyOfSplit(request) && !crewContext)
    useSplitSession(chatSplitId).end()
}
