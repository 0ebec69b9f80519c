import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ExtraContext } from '../request/requestContext.ts'
import type { placeOfSplit } from '../split/placeOfSplit.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MessageChanges } from '../tree/useMessageTree.ts'
import type { ReplyContext } from './replyRun.ts'
import type { useSplitTurn } from './splitTurn.ts'
import { nextTick } from 'vue'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { buildCrewContinuationPrompt } from '../request/effectiveUserQuery.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { modelForTask } from '../split/modelForTask.ts'
import { isUserPrompt } from '../tree/messageNode.ts'
import { lineageOf } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { nameUntitledConversation, promptsOf } from './conversationTitle.ts'
import { ensureChatSplitRow, restoreRows } from './ensureRows.ts'
import { buildModelContext, isComment, visibilityOfReply, visibilityOfUserMessage } from './modelContext.ts'
import { isFragment } from './replyOutcome.ts'
import { useReplyRun } from './replyRun.ts'
import { markAsTold } from './reportSendError.ts'

export interface SendContext {
  extras: ExtraContext
  modelInfo: ModelInfo
  onStreamingNodeCreated?: (messageId: string) => void
}

export interface SendRequest extends SendContext {
  prompt: string
  /** Called once the prompt is a message of the conversation. */
  onPromptStored?: () => void
}

export interface Reply {
  assistantMessageNode?: MessageNode
  /** The user message stands, the reply failed. */
  error?: Error
}

const failure = (message: string) => Result.err(new Error(message))

/** The ways in which a split gets a reply: each writes the messages first and then asks the model. */
export function useSplitReplies(ids: ReturnType<typeof placeOfSplit>, turn: ReturnType<typeof useSplitTurn>) {
  const tree = useMessageTree(ids.chatSplitId)
  const modelStore = useLanguageModelInfoStore(ids.chatSplitId)
  const runs = useReplyRun(ids, turn)

  const isRoot = ({ id }: MessageNode) => id === tree.messageTree.value?.id
  const findUserMessage = (id: string | null | undefined) => {
    const node = id ? tree.findNodeInTree(id) : null
    return node?.role === USER_ROLE ? node : undefined
  }

  function appendUserMessage(
    parent: MessageNode,
    prompt: string,
    { extras, modelInfo }: SendContext,
    attributes: MessageChanges = {},
  ): Promise<Result<MessageNode>> {
    return tree.appendAndSaveMessageNode({
      role: USER_ROLE,
      content: [{ type: 'text', text: prompt }],
      branchParentId: isRoot(parent) ? null : parent.id,
      modelInfo: copyRecord(modelInfo),
      attachments: copyRecord(extras.attachmentsContext?.attachments) ?? null,
      visibility: visibilityOfUserMessage(extras),
      extras: extras.userPersonaContext ? { userPersonaContext: copyRecord(extras.userPersonaContext) } : null,
      ...attributes,
    }, parent)
  }

  const tellSent = ({ id, attachments }: MessageNode) => additions('afterSend').forEach(tell => tell({ ...ids, messageId: id, attachments: attachments ?? [] }))

  /** The empty message that the model's answer grows into. */
  async function appendReply(
    parent: MessageNode,
    { extras, modelInfo, onStreamingNodeCreated }: SendContext,
    attributes: MessageChanges = {},
  ): Promise<Result<MessageNode>> {
    const appended = await tree.appendAndSaveMessageNode({
      role: ASSISTANT_ROLE,
      content: [],
      branchParentId: parent.id,
      modelInfo: copyRecord(modelInfo),
      visibility: visibilityOfReply(extras),
      extras: { isStreaming: true, ...extras.personaContext && { personaContext: extras.personaContext } },
      ...attributes,
    }, parent)
    if (appended.isErr) {
      logError('Failed to create assistant message', appended.error)
      return appended
    }
    const { id } = appended.value
    if (parent.children.length > 1)
      tree.setActiveLineagePathForNodeToLast(parent.id)
    onStreamingNodeCreated?.(id)
    // Other rooms are told of each reply, but not of a persona's automatic comment.
    if (!isComment(extras))
      additions('onReplyBegun').forEach(tell => tell({ ...ids, messageId: id }))
    return appended
  }

  const toolsets = ({ toolsContext }: ExtraContext): MessageChanges => ({ toolsetsInfo: copyRecord(toolsContext?.toolsetsInfo) ?? null })

  function modelContext(
    { extras, modelInfo }: Pick<SendContext, 'extras' | 'modelInfo'>,
    streamingNode: MessageNode,
    parentUserNode: MessageNode,
  ): ReplyContext {
    return buildModelContext({ extras, modelInfo, split: modelStore.languageModelInfo, streamingNode, parentUserNode })
  }

  const replied = (assistantMessageNode: MessageNode) => (): Reply => ({ assistantMessageNode })

  /** Names the conversation after a reply. A stopped reply says too little, so a later one gives the name. Nothing waits for the name: the next prompt may be sent. */
  function nameConversation(prompt: MessageNode, reply: MessageNode, { extras }: Pick<SendContext, 'extras'>): void {
    if (runs.wasStopped() || isComment(extras))
      return
    // There is no tree any more when the user has gone on to another conversation.
    const shown = tree.messageTree.value ?? prompt
    // What the program asks the members of a crew says nothing of the conversation.
    const typed = lineageOf(prompt.id, shown).findLast(isUserPrompt)
    const messages = [typed ?? prompt, tree.findNodeInTree(reply.id) ?? reply].map(({ role, content }) => ({ role, text: getMessageContentText(content) }))
    void nameUntitledConversation({
      ...ids,
      prompts: promptsOf(shown),
      messages,
      findModel: async () => (await modelForTask(ids.chatSplitId, 'autoTitleGeneration', reply)).unwrap(undefined, () => undefined),
    })
  }

  async function streamAssistantReply(request: SendRequest): Promise<Result<Reply>> {
    const { prompt, extras, modelInfo } = request
    const leaf = tree.recursivelyFindLeafNode()
    if (!leaf || !modelInfo)
      return failure('Invalid model options or conversation is in an invalid state')
    const previousMetrics = leaf.responseMetricsInfo?.current
    // Neighbours in sync leave the name to the split in which the conversation began.
    const mayName = extras.beginsConversation || !isRoot(leaf)

    let user = await appendUserMessage(leaf, prompt, request)
    // The rows may be gone, for instance deleted in another window.
    if (user.isErr && await restoreRows(ids, tree.collectLineageMessageNodesInTree(leaf.id)))
      user = await appendUserMessage(leaf, prompt, request)
    if (user.isErr) {
      logError('Failed to create user message', user.error)
      return Result.err(user.error)
    }
    const userMessageNode = user.value
    request.onPromptStored?.()
    tellSent(userMessageNode)
    if (leaf.children.length > 1)
      tree.setActiveLineagePathForNodeToLast(leaf.id)
    await nextTick()
    const reply = await appendReply(userMessageNode, request, toolsets(extras))
    if (reply.isErr)
      return Result.ok({ error: reply.error })

    const done = await runs.run({
      answeredNodeId: userMessageNode.id,
      context: modelContext(request, reply.value, userMessageNode),
      modelInfo,
      previousMetrics,
    })
    if (done.isErr)
      return Result.ok({ assistantMessageNode: reply.value, error: done.error })
    if (mayName)
      nameConversation(userMessageNode, reply.value, request)
    return done.map(replied(reply.value))
  }

  /** A new reply to a user message, beside those that it has. */
  async function resendUserMessage({ parentMessageNode, ...request }: SendContext & { parentMessageNode: MessageNode }): Promise<Result<Reply>> {
    if (parentMessageNode?.role !== USER_ROLE || !request.modelInfo)
      return failure('Invalid parent message or model options for resend')
    const parent = findUserMessage(parentMessageNode.id)
    if (!parent)
      return failure('Parent user message not found for resend')
    const previousMetrics = parent.children.at(-1)?.responseMetricsInfo?.current
    const reply = await appendReply(parent, request, toolsets(request.extras))
    if (reply.isErr)
      return Result.err(reply.error)
    const done = await runs.run({
      answeredNodeId: parent.id,
      context: modelContext(request, reply.value, parent),
      modelInfo: request.modelInfo,
      previousMetrics,
    })
    if (done.isOk)
      nameConversation(parent, reply.value, request)
    return done.map(replied(reply.value))
  }

  /** One persona of a crew answers after the given message; what it is asked is written for it and not shown. */
  async function streamCrewResponse({ parentMessageNode, prompt, failure: cause, ...request }: SendRequest & {
    parentMessageNode: MessageNode
    /** Why the persona's model cannot be asked at all. The reply says so, and another model can answer in its place. */
    failure?: Error
  }): Promise<Result<Reply>> {
    const { extras, modelInfo } = request
    if (!parentMessageNode || !modelInfo)
      return failure('Invalid parent message or model options for crew response')
    if (!extras.crewContext)
      return failure('Crew context is required for crew response')
    const parent = tree.findNodeInTree(parentMessageNode.id)
    if (!parent)
      return failure('Parent message not found for crew response')
    const lastUserMessage = tree.collectLineageMessageNodesInTree(parent.id).findLast(({ role }) => role === USER_ROLE)
    if (!lastUserMessage)
      return failure('No parent user message found for crew response')

    const follows = parent.role === ASSISTANT_ROLE
    const question = extras.crewContext.contextMode === 'contextual' && follows
      ? buildCrewContinuationPrompt(extras.personaContext?.name || undefined)
      : prompt.trim() || getMessageContentText(lastUserMessage.content)
    const given = extras.attachmentsContext?.attachments ?? []
    const attachments = given.length > 0 ? given : (lastUserMessage.attachments ?? []).filter(({ isSelected }) => isSelected !== false)
    const crewRequest = { ...request, extras: { ...extras, attachmentsContext: { ...extras.attachmentsContext, attachments } } }

    const hidden = await appendUserMessage(parent, question, crewRequest, { visibility: 'hidden', extras: { hiddenFromCrewContext: true } })
    if (hidden.isErr)
      return Result.err(hidden.error)
    tree.setActiveLineagePathForNodeToLast(parent.id)
    const reply = await appendReply(hidden.value, crewRequest, toolsets(extras))
    if (reply.isErr)
      return Result.err(reply.error)
    tree.setActiveLineagePathForNodeToLast(hidden.value.id)
    if (cause) {
      await tree.updateMessageNode(reply.value.id, { extras: { isStreaming: false, status: 'error', errorMessage: cause.message } })
      markAsTold(cause, ids.chatSplitId)
      return Result.err(cause)
    }
    const done = await runs.run({
      answeredNodeId: hidden.value.id,
      context: modelContext(crewRequest, reply.value, hidden.value),
      modelInfo,
    })
    if (done.isOk)
      nameConversation(hidden.value, reply.value, request)
    return done.map(replied(reply.value))
  }

  async function writeOn(
    id: string,
    parent: MessageNode,
    { extras, modelInfo, onStreamingNodeCreated }: SendContext,
    changes: MessageChanges = {},
  ): Promise<Result<Reply>> {
    const wasWhole = !isFragment(tree.findNodeInTree(id)?.extras ?? {})
    const marked = await tree.updateMessageNode(id, {
      ...changes,
      forgeContent: null,
      extras: { wasWhole, isStreaming: true, status: null, errorMessage: null, endReason: null, providerMetadata: null },
    })
    const node = tree.findNodeInTree(id)
    if (marked?.isErr || !node)
      return marked?.isErr ? Result.err(marked.error) : failure('Message not found')
    onStreamingNodeCreated?.(id)
    const done = await runs.run({
      answeredNodeId: id,
      context: modelContext({ extras, modelInfo }, node, parent),
      modelInfo,
      doContinue: true,
      previousMetrics: node.responseMetricsInfo?.current,
    })
    if (done.isOk)
      nameConversation(parent, node, { extras })
    return done.map(replied(node))
  }

  /** Goes on with a message without the composer's new files, and with the toolsets that it began with. */
  async function continueAssistantMessage(
    { messageNode, extras: { attachmentsContext, ...given }, ...request }: SendContext & { messageNode: MessageNode },
  ): Promise<Result<Reply>> {
    const parent = findUserMessage(messageNode.branchParentId)
    if (!parent)
      return failure('Parent user message not found for continue')
    const extras: ExtraContext = {
      ...given,
      attachmentsContext: { ...attachmentsContext, attachments: undefined },
      toolsContext: { ...given.toolsContext, toolsetsInfo: copyRecord(messageNode.toolsetsInfo) },
    }
    return writeOn(messageNode.id, parent, { ...request, extras })
  }

  /** A member of a crew goes on with its reply: with the model and the settings that it has now. */
  async function continueAssistantMessageInPlace(
    { assistantMessageNode, ...request }: SendContext & { assistantMessageNode: MessageNode },
  ): Promise<Result<Reply>> {
    if (!request.modelInfo)
      return failure('No model info found for in-place continue')
    const node = tree.findNodeInTree(assistantMessageNode.id)
    if (node?.role !== ASSISTANT_ROLE)
      return failure('Assistant message not found for in-place continue')
    const parent = findUserMessage(node.branchParentId)
    return parent
      ? writeOn(node.id, parent, request, { visibility: visibilityOfReply(request.extras) ?? node.visibility })
      : failure('Parent user message not found for in-place continue')
  }

  async function addMessageWithoutStreaming(
    { prompt, modelInfo, extras, onPromptStored }: SendRequest,
    role: typeof USER_ROLE | typeof ASSISTANT_ROLE,
  ): Promise<Result<MessageNode>> {
    if (!await ensureChatSplitRow(ids))
      return failure('Failed to ensure chat split exists before creating message')
    const leaf = tree.recursivelyFindLeafNode()
    if (!leaf)
      return failure('No parent node available for message creation')
    const { responseBag, messageExtras, sentAsAssistant, crewTargetPersonaIds, userPersonaContext } = extras
    const added = await tree.appendAndSaveMessageNode({
      role,
      content: prompt ? [{ type: 'text', text: prompt }] : [],
      branchParentId: isRoot(leaf) ? null : leaf.id,
      modelInfo: copyRecord(modelInfo),
      rtdId: responseBag?.rtd?.rtdId ?? null,
      knowledgeStackChunksId: responseBag?.knowledgeStacks?.knowledgeStackChunksId ?? null,
      ...toolsets(extras),
      attachments: role === USER_ROLE ? extras.attachmentsContext?.attachments?.map(({ id }) => ({ id, isSelected: true })) ?? null : null,
      extras: {
        ...messageExtras,
        ...sentAsAssistant && { sentAsAssistant },
        ...crewTargetPersonaIds && { crewTargetPersonaIds },
        ...role === USER_ROLE && userPersonaContext && { userPersonaContext: copyRecord(userPersonaContext) },
      },
    }, leaf)
    if (added.isErr) {
      logError('addMessageWithoutStreaming: Failed to create message', added.error)
      return added
    }
    if (leaf.children.length > 1)
      tree.setActiveLineagePathForNodeToLast(leaf.id)
    onPromptStored?.()
    // Only a persona's examples have `messageExtras`: the user has not written them.
    if (role === USER_ROLE && !messageExtras)
      tellSent(added.value)
    logInfo('addMessageWithoutStreaming: Message created successfully', added.value.id, role)
    return added
  }

  return {
    streamAssistantReply,
    resendUserMessage,
    streamCrewResponse,
    continueAssistantMessage,
    continueAssistantMessageInPlace,
    addMessageWithoutStreaming,
    wasStopped: runs.wasStopped,
  }
}
