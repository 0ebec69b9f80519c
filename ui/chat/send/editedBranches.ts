import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { ExtraContext } from '../request/requestContext.ts'
import type { TurnstileLifecycle } from '../split/splitServices.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { PersonaAnswers, Writer } from './personas/personaAnswers.ts'
import type { SplitSending } from './splitSending.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { adaptStoredMessageContent } from '#ui/data/conversations/messageContent.ts'
import { mergeAttachments } from '../session/mergeAttachments.ts'
import { isSameModel } from '../split/callSettings.ts'
import { findChosenModel, firstChosen } from '../split/findChosenModel.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { followedChild } from '../tree/messageNode.ts'
import { editDraftKey, editedContent } from './editedContent.ts'
import { reasonOfEnd } from './replyOutcome.ts'
import { reportContinueError, reportSendError, SEND_ERROR_LIFE_MS } from './reportSendError.ts'

export interface Edit { originalMessageId: string, editedContent: MessagePart[], onStreamingNodeCreated?: (messageId: string) => void }

export interface Continuation { messageInAction?: MessageNode, turnstileLifecycle?: TurnstileLifecycle }
export interface EditedPrompt { userMessageId: string, assistantMessageId: string }

const failure = (message: string) => Result.err(new Error(message))

/** Whether a reply gives its model nothing to go on from: thoughts are not sent back. */
function isWordless({ attachments, content }: MessageNode) {
  return !attachments?.length
    && adaptStoredMessageContent(content).every(part => part.type === 'reasoning' || (part.type === 'text' && !part.text.trim()))
}

/** New replies to what is already written, and edits that begin a branch of their own. */
export function useEditedBranches(split: SplitSending & { personas: PersonaAnswers }) {
  const { replies, tree } = split

  const parentOf = ({ branchParentId }: MessageNode) => branchParentId ? tree.findNodeInTree(branchParentId) : tree.messageTree

  /** Who answers a prompt again. A persona brings its files: `files` are those of the prompt from now on. */
  async function findWriterOfAnswer(prompt: MessageNode, given: ExtraContext = {}): Promise<{ writer?: Writer, files?: AttachmentReference[] }> {
    const former = followedChild(prompt, tree.activeLineagePath)
    const attachmentsContext = { ...given.attachmentsContext, attachments: prompt.attachments ?? undefined }
    const writer = await split.personas.findWriter(former, { ...given, attachmentsContext })
    const files = writer?.extras.attachmentsContext?.attachments
    // What the user has unticked below the prompt stays out.
    return { writer, files: files && mergeAttachments(files, prompt.attachments) }
  }

  /** Goes back from a new reply without a word to the former one: the next prompt would follow on nothing. Answers the reply that is out of sight then. */
  function leaveWordless(promptId: string, newId: string | undefined, former: MessageNode | undefined): MessageNode | undefined {
    const prompt = tree.findNodeInTree(promptId)
    const reply = prompt && followedChild(prompt, tree.activeLineagePath)
    const kept = prompt?.children.find(({ id }) => id === former?.id)
    // The user may have gone on to another reply meanwhile, also to an earlier one without a word.
    if (!reply || reply.id !== newId || reply.extras?.isStreaming || !isWordless(reply) || !kept || isWordless(kept))
      return undefined
    tree.setActiveLineagePathIndexForNode(promptId, prompt.children.indexOf(kept))
    return reply
  }

  async function answerAgain(userMessage: MessageNode, lifecycle?: TurnstileLifecycle): Promise<boolean> {
    const former = followedChild(userMessage, tree.activeLineagePath)
    const { writer, files } = await findWriterOfAnswer(userMessage)
    const collected = await split.collect(undefined, writer?.extras, writer?.modelInfo)
    if (collected.isOk && files)
      await tree.updateMessageNode(userMessage.id, { attachments: copyRecord(files) })
    let newId: string | undefined
    const onStreamingNodeCreated = lifecycle ? lifecycle.onStreamingNodeCreated : (id: string) => void (newId = id)
    const answer = collected.isOk
      ? await replies.resendUserMessage({ ...collected.value, parentMessageNode: userMessage, onStreamingNodeCreated })
      : collected
    // A turnstile looks itself at what its step has left.
    const left = lifecycle ? undefined : leaveWordless(userMessage.id, newId, former)
    if (left && left.extras?.status !== 'aborted')
      reportSendError(left.extras?.errorMessage || reasonOfEnd(left.extras ?? {}), SEND_ERROR_LIFE_MS)
    else if (!left && answer.isErr)
      reportSendError(answer.error)
    return answer.isOk
  }

  /** Saves what the user is editing in a reply before it is continued: the editor would overwrite what is added. */
  async function takeCorrection(node: MessageNode): Promise<void> {
    const { id, content } = node
    const [draft, document] = [useDraft(() => editDraftKey(id, 'markdown')), useDraft(() => editDraftKey(id, 'forge'))]
    const text = document.value ? await answerOf('writeDocument')?.(node, document.value) : draft.value
    if (!text?.trim())
      return
    const saved = await tree.updateMessageNode(id, { content: editedContent(content, text) })
    if (saved?.isOk)
      draft.value = document.value = undefined
  }

  const findModelOf = ({ modelInfo }: MessageNode) =>
    Result.from(async () => (await untilAborted(findChosenModel(modelInfo), split.stopSignal())).unwrap().modelInfo)

  async function goOn({ messageInAction, turnstileLifecycle }: Continuation): Promise<boolean> {
    const messageNode = messageInAction ?? split.leafNode
    if (messageNode?.role !== ASSISTANT_ROLE || !messageNode.branchParentId) {
      logError('No message node to continue')
      reportContinueError()
      return false
    }
    const speaker = await split.personas.findWriter(messageNode)
    const writer = speaker?.extras.personaContext?.id === messageNode.extras?.personaContext?.id ? speaker : undefined
    const present = firstChosen(writer?.modelInfo, useLanguageModelInfoStore(split.chatSplitId).languageModelInfo.modelInfo)
    // The user may have raised the limit that has cut the reply off. The steps of a turnstile keep the settings that they were given.
    const hasSettingsOfNow = !turnstileLifecycle && isSameModel(messageNode.modelInfo, present)
    // A crew's member continues with its present model, any other reply with the model that wrote it, if that still exists.
    const isPresent = (writer?.extras.crewContext && writer.modelInfo) || hasSettingsOfNow
    const modelInfo = isPresent ? present : (await findModelOf(messageNode)).unwrap(undefined, () => present)
    const collected = await split.collect(undefined, writer?.extras, modelInfo)
    if (collected.isErr) {
      logError('Failed to collect streaming data', collected.error)
      reportContinueError(collected.error)
      return false
    }
    await takeCorrection(messageNode)
    const request = { ...collected.value, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated }
    const answer = await split.personas.continueAsMember(messageNode, request) ?? await replies.continueAssistantMessage({ ...request, messageNode })
    if (answer.isErr) {
      logError('Failed to continue generating assistant message', answer.error)
      reportContinueError(answer.error)
    }
    return answer.isOk
  }

  async function branchOff({ originalMessageId, editedContent, onStreamingNodeCreated }: Edit): Promise<Result<EditedPrompt>> {
    const original = tree.findNodeInTree(originalMessageId)
    if (original?.role !== USER_ROLE)
      return failure('Original user message not found')
    const parent = parentOf(original)
    if (!parent)
      return failure('Parent node not found')
    // A bookmark and a branch's name belong to the old prompt alone. The new one is sent as who the user is now.
    const { userPersonaContext, isBookmarked, branchLabel, ...extras } = original.extras ?? {}
    const { writer, files } = await findWriterOfAnswer(original)
    const collected = await split.collect(undefined, writer?.extras, writer?.modelInfo)
    if (collected.isErr)
      return Result.err(collected.error)
    const persona = collected.value.extras.userPersonaContext
    const appended = await tree.appendAndSaveMessageNode({
      role: USER_ROLE,
      content: copyRecord(editedContent),
      modelInfo: copyRecord(original.modelInfo),
      attachments: copyRecord(files ?? original.attachments),
      extras: copyRecord({ ...extras, ...persona && { userPersonaContext: persona } }),
    }, parent)
    if (appended.isErr)
      return Result.err(appended.error)
    const answer = await replies.resendUserMessage({ ...collected.value, parentMessageNode: appended.value, onStreamingNodeCreated })
    return answer.map(({ assistantMessageNode }) => ({ userMessageId: appended.value.id, assistantMessageId: assistantMessageNode!.id }))
  }

  /** The edited reply stands beside the old one and takes over all but its text. No model is asked. */
  async function addEditedReply({ originalMessageId, editedContent }: Edit): Promise<Result<{ messageId: string }>> {
    const original = tree.findNodeInTree(originalMessageId)
    if (original?.role !== ASSISTANT_ROLE)
      return failure('Original assistant message not found')
    if (!original.branchParentId)
      return failure('Original message has no parent')
    const { sources, personaContext } = original.extras ?? {}
    const parent = parentOf(original)
    if (!parent)
      return failure('Parent node not found')
    const appended = await tree.appendAndSaveMessageNode({
      role: ASSISTANT_ROLE,
      content: copyRecord(editedContent),
      modelInfo: copyRecord(original.modelInfo),
      toolsetsInfo: copyRecord(original.toolsetsInfo),
      knowledgeStackChunksId: original.knowledgeStackChunksId,
      rtdId: original.rtdId,
      liveContextResultsIds: copyRecord(original.liveContextResultsIds),
      attachments: copyRecord(original.attachments),
      visibility: original.visibility,
      extras: copyRecord({ ...sources && { sources }, ...personaContext && { personaContext }, isManuallyEdited: true }),
    }, parent)
    if (appended.isErr)
      return Result.err(appended.error)
    return Result.ok({ messageId: appended.value.id })
  }

  return {
    findWriterOfAnswer,
    // A split has one reply at a time: a second click on any of these does nothing.
    resendMessage: async (userMessage: MessageNode, lifecycle?: TurnstileLifecycle) =>
      await split.whileFree(() => answerAgain(userMessage, lifecycle)) ?? false,
    continueGeneration: async (continuation: Continuation = {}) => await split.whileFree(() => goOn(continuation)) ?? false,
    /** The edited prompt stands beside the old one and is answered anew. */
    saveUserMessageAsBranch: async (edit: Edit): Promise<Result<EditedPrompt>> =>
      await split.whileFree(() => branchOff(edit)) ?? failure(t('message.replyInProgress')),
    async saveAssistantMessageAsBranch(edit: Edit): Promise<Result<{ messageId: string }>> {
      // The split's tree is needed to the end, also when the user opens another conversation at once.
      const release = split.hold()
      return addEditedReply(edit).finally(release)
    },
  }
}
