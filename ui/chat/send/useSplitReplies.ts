import type { ResponseMetrics } from '#ui/data/schema/messageRecords.ts'
import type { CollectedContext } from '../request/requestContext.ts'
import type { placeOfSplit } from '../split/placeOfSplit.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MessageChanges } from '../tree/useMessageTree.ts'
import type { SendContext, SendRequest } from './sendRequest.ts'
import type { useSplitTurn } from './splitTurn.ts'
import { nextTick } from 'vue'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { restoreIfArchived } from '../conversationActions/restoreIfArchived.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { buildModelContext, isComment } from './modelContext.ts'
import { nameAfterReply } from './nameAfterReply.ts'
import { isFragment } from './replyOutcome.ts'
import { useReplyRun } from './replyRun.ts'
import { useSplitMessages } from './splitMessages.ts'

export interface Reply {
  assistantMessageNode?: MessageNode
  /** The user message stands, the reply failed. */
  error?: Error
}

export interface FillOptions {
  /** Whether the conversation may get its name from this reply. */
  mayName?: boolean
  /** The reply goes on where it ended. */
  doContinue?: boolean
  previousMetrics?: ResponseMetrics | null
}

const failure = (message: string) => Result.err(new Error(message))

/** The ways in which a split gets a reply: each writes the messages first and then asks the model. */
export function useSplitReplies(place: ReturnType<typeof placeOfSplit>, turn: ReturnType<typeof useSplitTurn>) {
  const tree = useMessageTree(place.chatSplitId)
  const modelStore = useLanguageModelInfoStore(place.chatSplitId)
  const messages = useSplitMessages(place)
  const runs = useReplyRun(place, turn)

  const findUserMessage = (id: string | null | undefined) => {
    const node = id ? tree.findNodeInTree(id) : null
    return node?.role === USER_ROLE ? node : undefined
  }

  /** Has the model fill a reply that stands ready under its prompt. A stopped reply says too little to name the conversation, so a later one does. */
  async function fillReply(
    reply: MessageNode,
    prompt: MessageNode,
    { extras, modelInfo }: SendContext,
    { mayName = true, doContinue, previousMetrics }: FillOptions = {},
  ): Promise<Result<Reply>> {
    const done = await runs.run({
      answeredNodeId: doContinue ? reply.id : prompt.id,
      context: buildModelContext({ extras, modelInfo, split: modelStore.languageModelInfo, streamingNode: reply, parentUserNode: prompt }),
      modelInfo,
      doContinue,
      previousMetrics,
    })
    if (done.isOk && mayName && !runs.wasStopped() && !isComment(extras))
      nameAfterReply(place, prompt, reply)
    return done.map(() => ({ assistantMessageNode: reply }))
  }

  /** A reply to a new prompt. */
  async function streamAssistantReply(request: SendRequest): Promise<Result<Reply>> {
    const leaf = tree.recursivelyFindLeafNode()
    if (!leaf || !request.modelInfo)
      return failure('Invalid model options or conversation is in an invalid state')
    const previousMetrics = leaf.responseMetricsInfo?.current
    // Neighbours in sync leave the name to the split in which the conversation began.
    const mayName = request.extras.beginsConversation || leaf.id !== tree.messageTree.value?.id

    const prompt = await messages.appendPrompt(leaf, request)
    if (prompt.isErr)
      return Result.err(prompt.error)
    await nextTick()
    const reply = await messages.appendReply(prompt.value, request)
    if (reply.isErr)
      return Result.ok({ error: reply.error })
    const filled = await fillReply(reply.value, prompt.value, request, { mayName, previousMetrics })
    return filled.isErr ? Result.ok({ assistantMessageNode: reply.value, error: filled.error }) : filled
  }

  /** A new reply to a user message, beside those that it has. */
  async function resendUserMessage({ parentMessageNode, ...request }: SendContext & { parentMessageNode: MessageNode }): Promise<Result<Reply>> {
    if (parentMessageNode?.role !== USER_ROLE || !request.modelInfo)
      return failure('Invalid parent message or model options for resend')
    const parent = findUserMessage(parentMessageNode.id)
    if (!parent)
      return failure('Parent user message not found for resend')
    const previousMetrics = parent.children.at(-1)?.responseMetricsInfo?.current
    const reply = await messages.appendReply(parent, request)
    if (reply.isErr)
      return Result.err(reply.error)
    await restoreIfArchived(place.conversationId)
    return fillReply(reply.value, parent, request, { previousMetrics })
  }

  /** More of a reply, written where it ended. */
  async function continueReply(id: string, prompt: MessageNode, request: SendContext, changes: MessageChanges = {}): Promise<Result<Reply>> {
    const wasWhole = !isFragment(tree.findNodeInTree(id)?.extras ?? {})
    const marked = await tree.updateMessageNode(id, {
      ...changes,
      forgeContent: null,
      extras: { wasWhole, isStreaming: true, status: null, errorMessage: null, endReason: null, providerMetadata: null },
    })
    const reply = tree.findNodeInTree(id)
    if (marked?.isErr || !reply)
      return marked?.isErr ? Result.err(marked.error) : failure('Message not found')
    request.onStreamingNodeCreated?.(id)
    await restoreIfArchived(place.conversationId)
    return fillReply(reply, prompt, request, { doContinue: true, previousMetrics: reply.responseMetricsInfo?.current })
  }

  /** Goes on with a message without the composer's new files, and with the toolsets that it began with. */
  async function continueAssistantMessage(
    { messageNode, extras: { attachmentsContext, ...given }, ...request }: SendContext & { messageNode: MessageNode },
  ): Promise<Result<Reply>> {
    const parent = findUserMessage(messageNode.branchParentId)
    if (!parent)
      return failure('Parent user message not found for continue')
    const extras: CollectedContext = {
      ...given,
      attachmentsContext: { ...attachmentsContext, attachments: undefined },
      toolsContext: { ...given.toolsContext, toolsetsInfo: copyRecord(messageNode.toolsetsInfo) },
    }
    return continueReply(messageNode.id, parent, { ...request, extras })
  }

  return {
    ...messages,
    fillReply,
    streamAssistantReply,
    resendUserMessage,
    continueReply,
    continueAssistantMessage,
    wasStopped: runs.wasStopped,
  }
}
