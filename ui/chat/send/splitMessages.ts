import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { ExtraContext } from '../request/requestContext.ts'
import type { placeOfSplit } from '../split/placeOfSplit.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MessageChanges } from '../tree/useMessageTree.ts'
import type { SendContext, SendRequest } from './sendRequest.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { restoreIfArchived } from '../conversationActions/restoreIfArchived.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { ensureChatSplitRow, restoreRows } from './ensureRows.ts'
import { isComment, visibilityOfReply, visibilityOfUserMessage } from './modelContext.ts'

const failure = (message: string) => Result.err(new Error(message))

const toolsets = ({ toolsContext }: ExtraContext): MessageChanges => ({ toolsetsInfo: copyRecord(toolsContext?.toolsetsInfo) ?? null })

/** Writes the messages of a split: prompts, the empty replies that models fill, and texts that no model answers. */
export function useSplitMessages(place: ReturnType<typeof placeOfSplit>) {
  const tree = useMessageTree(place.chatSplitId)

  const tellSent = ({ id: messageId, attachments }: MessageNode) =>
    additions('afterSend').forEach(tell => tell({ ...place, messageId, attachments: attachments ?? [] }))

  function appendUserMessage(
    parent: MessageNode,
    prompt: string,
    { extras, modelInfo }: SendContext<ExtraContext>,
    attributes: MessageChanges = {},
  ): Promise<Result<MessageNode>> {
    return tree.appendAndSaveMessageNode({
      role: USER_ROLE,
      content: [{ type: 'text', text: prompt }],
      modelInfo: copyRecord(modelInfo),
      attachments: copyRecord(extras.attachmentsContext?.attachments) ?? null,
      visibility: visibilityOfUserMessage(extras),
      extras: extras.userPersonaContext ? { userPersonaContext: copyRecord(extras.userPersonaContext) } : null,
      ...attributes,
    }, parent)
  }

  /** The user's prompt, which other rooms are told of. */
  async function appendPrompt(parent: MessageNode, request: SendRequest): Promise<Result<MessageNode>> {
    let appended = await appendUserMessage(parent, request.prompt, request)
    // The rows may be gone, for instance deleted in another window.
    if (appended.isErr && await restoreRows(place, tree.collectLineageMessageNodesInTree(parent.id)))
      appended = await appendUserMessage(parent, request.prompt, request)
    if (appended.isErr) {
      logError('Failed to create user message', appended.error)
      return appended
    }
    request.onPromptStored?.()
    tellSent(appended.value)
    // The user may have archived the conversation since the reply began that a persona comments on.
    if (!isComment(request.extras))
      await restoreIfArchived(place.conversationId)
    return appended
  }

  /** The empty message that the model's answer grows into. */
  async function appendReply(parent: MessageNode, { extras, modelInfo, onStreamingNodeCreated }: SendContext<ExtraContext>): Promise<Result<MessageNode>> {
    const appended = await tree.appendAndSaveMessageNode({
      role: ASSISTANT_ROLE,
      content: [],
      modelInfo: copyRecord(modelInfo),
      visibility: visibilityOfReply(extras),
      extras: { isStreaming: true, ...extras.personaContext && { personaContext: extras.personaContext } },
      ...toolsets(extras),
    }, parent)
    if (appended.isErr) {
      logError('Failed to create assistant message', appended.error)
      return appended
    }
    const { id } = appended.value
    onStreamingNodeCreated?.(id)
    // Other rooms are told of each reply, but not of a persona's automatic comment.
    if (!isComment(extras))
      additions('onReplyBegun').forEach(tell => tell({ ...place, messageId: id }))
    return appended
  }

  /** A text at the end of the branch that the user follows, which no model answers by itself. */
  async function addMessageWithoutStreaming(
    { prompt, modelInfo, extras, onPromptStored }: SendRequest<ExtraContext>,
    role: typeof USER_ROLE | typeof ASSISTANT_ROLE,
    messageExtras: MessageExtras = {},
  ): Promise<Result<MessageNode>> {
    if (!await ensureChatSplitRow(place))
      return failure('Failed to ensure chat split exists before creating message')
    const leaf = tree.recursivelyFindLeafNode()
    if (!leaf)
      return failure('No parent node available for message creation')
    const { attachmentsContext, userPersonaContext } = extras
    const added = await tree.appendAndSaveMessageNode({
      role,
      content: prompt ? [{ type: 'text', text: prompt }] : [],
      modelInfo: copyRecord(modelInfo),
      ...toolsets(extras),
      attachments: role === USER_ROLE ? attachmentsContext?.attachments?.map(({ id }) => ({ id, isSelected: true })) ?? null : null,
      extras: { ...messageExtras, ...role === USER_ROLE && userPersonaContext && { userPersonaContext: copyRecord(userPersonaContext) } },
    }, leaf)
    if (added.isErr) {
      logError('addMessageWithoutStreaming: Failed to create message', added.error)
      return added
    }
    onPromptStored?.()
    // The user has not written the examples of a persona.
    if (!messageExtras.isFewShotPrompt) {
      if (role === USER_ROLE)
        tellSent(added.value)
      await restoreIfArchived(place.conversationId)
    }
    logInfo('addMessageWithoutStreaming: Message created successfully', added.value.id, role)
    return added
  }

  return { appendUserMessage, appendPrompt, appendReply, addMessageWithoutStreaming }
}
