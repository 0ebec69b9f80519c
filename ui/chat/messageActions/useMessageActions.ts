import type { SplitSending } from '#ui/chat/send/useSplitSending.ts'
import type { SplitOneOffRequest } from '#ui/chat/split/splitServices.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessageVisibility } from '#ui/data/schema/messageParts.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ConversationTextChatSplitRow } from '#ui/data/schema/schema.ts'
import type { ContextShieldInfo } from '#ui/data/schema/selections.ts'
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import type { MessageActionTarget, MessageRenderingAction, MiniMapAction } from './messageRenderingActions.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useRouter } from 'vue-router'
import { useSplitChatActions } from '#ui/chat/conversationActions/useSplitChatActions.ts'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { isAborted } from '#ui/chat/send/reportSendError.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { activeDescendants } from '#ui/chat/tree/messageNode.ts'
import { planDeletion } from '#ui/chat/tree/planDeletion.ts'
import { walkTree } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { SYSTEM_ROLE } from '#ui/core/constants/messages.ts'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { deleteConversationTextMessages, updateConversationTextMessagesByIds, updateConversationTextMessageVisibility } from '#ui/data/conversations/messages.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { cloneMessageAncestorsToNewConversation, cloneMessageAncestorsToNewSplit, cloneMessagesToNewSplit } from './cloneLineage.ts'
import { generateContextShieldSummary } from './contextShieldSummary.ts'
import { bookmarkMessages, unbookmarkMessages } from './messageBookmarks.ts'

/** What the user does to messages that stand already. */
export function useMessageActions(chatSplitId: string, split: SplitSending) {
  const router = useRouter()
  const toast = useAppToast()
  const session = useActiveTextConversationSession()
  const chatActions = useSplitChatActions(chatSplitId)
  const tree = useMessageTree(chatSplitId)
  const { isCurrentlySyncing } = useSplitSync(chatSplitId)
  const splitIds = { chatSplitId, conversationId: split.conversationId }

  const fail = (detail: string, life = 5000) => toast.add({ severity: 'error', summary: t('error'), detail, life })
  const succeed = (detail: string) => toast.add({ severity: 'success', summary: t('success'), detail, life: 3000 })

  /** The model that the user assigned to a task, else the split's own. */
  async function modelForTask(task?: ModelSquadTask): Promise<ModelInfo | null> {
    const assigned = task ? (await useModelSquadStore().findValidModelSquadAssignmentByTask(task))?.modelInfo : undefined
    if (assigned)
      logInfo('Using model %o for task %s', assigned.id, task)
    return assigned ?? useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo
  }

  /** Asks a model something about a message, outside the conversation. */
  async function streamSplitOneOffMessage({ modelSquadTaskType, refId, newMessage, ...call }: SplitOneOffRequest): Promise<Result<{ message: string }>> {
    const modelInfo = await modelForTask(modelSquadTaskType)
    if (!modelInfo) {
      toast.add({ severity: 'error', summary: t('message.noModelSelectedErrorMessage.summary'), detail: t('message.noModelSelectedErrorMessage.detail'), life: 5000 })
      return Result.err(new Error('Missing required streaming data'))
    }
    const { messages } = await contextShieldScopedMessages({
      lineageMessageNodes: refId ? tree.collectLineageMessageNodesInTree(refId) : [],
      combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
    })
    return useOneOffMessageStreaming(splitIds).streamOneOffMessage({ ...call, messages: [...messages, newMessage], modelInfo })
  }

  async function changeShield(node: MessageNode, changes: Partial<ContextShieldInfo>): Promise<void> {
    node.contextShieldInfo = { isEnabled: false, ...node.contextShieldInfo, ...changes }
    await tree.updateContextShieldPayload(node.id, changes as ContextShieldInfo)
  }

  async function generateMessageContextShieldSummary(message: MessageNode | string): Promise<boolean> {
    const node = tree.findNodeInTree(typeof message === 'string' ? message : message.id)
    const modelInfo = await modelForTask('contextShieldSummaryGeneration')
    if (!node || !modelInfo) {
      logError(node ? 'No language model selected' : 'Failed to find message node in tree')
      return false
    }
    /** The tree may be built anew meanwhile. */
    const currentNode = () => tree.findNodeInTree(node.id) ?? node
    function setSummarizing(isSummarizing: boolean): void {
      const target = currentNode()
      target.contextShieldInfo = { isEnabled: false, ...target.contextShieldInfo, isSummarizing }
    }
    const request = { modelInfo, lineageMessageNodes: tree.collectLineageMessageNodesInTree(node.id), targetShieldMessageId: node.id }
    // Before or after a reply, its Stop ends this too. Alone it is in the list of jobs.
    const stopSignals = split.isBusy ? [split.stopSignal()] : []
    setSummarizing(true)
    try {
      const summary = await runJob({ name: t('contextShield.summarizing'), isQuiet: split.isBusy }, ({ signal }) =>
        generateContextShieldSummary({ ...request, abortSignal: AbortSignal.any([signal, ...stopSignals]) }, splitIds))
      if (summary.isOk) {
        await changeShield(currentNode(), { contextSummary: summary.value.message })
        return true
      }
      if (isAborted(summary.error))
        return false
      logError('Failed to generate context shield summary', summary.error)
      toast.add({ severity: 'error', summary: t('conversation.contextShieldErrorMessage.summary'), detail: t('conversation.contextShieldErrorMessage.detail'), life: 5000 })
      return false
    }
    finally {
      setSummarizing(false)
    }
  }

  async function changeVisibility(nodes: MessageNode[], shown: MessageVisibility, stored = shown): Promise<void> {
    nodes.forEach(node => node.visibility = shown)
    await Promise.all(nodes.map(({ id }) => updateConversationTextMessageVisibility(id, stored)))
  }

  /** What hangs below a deleted message moves up to the nearest one that stays. */
  async function deleteMessages(nodes: MessageNode[]): Promise<void> {
    const root = tree.messageTree.value
    if (!root || nodes.length === 0)
      return
    const deletedIds = new Set(nodes.map(({ id }) => id))
    if (nodes.some(({ id }) => streamingMessageIds.has(id)))
      split.stopStreaming()
    const { orphans, path } = planDeletion(root, tree.activeLineagePath.value, deletedIds)
    const deleted = await Result.from(async () => {
      // First the new parents: were the program to end in between, nothing would hang in the air.
      for (const [{ id }, children] of orphans)
        await updateConversationTextMessagesByIds(children.map(child => child.id), { branchParentId: id === root.id ? null : id })
      ;(await deleteConversationTextMessages([...deletedIds])).unwrap()
      ;(await updateConversationTextChatSplit(chatSplitId, { extras: { activeLineagePath: path } })).unwrap()
    })
    if (deleted.isErr) {
      logError('Failed to delete messages', deleted.error)
      fail(t('message.deleteErrorMessage'))
    }
    await split.initializeChatSplit('handleDeleteMessages', true)
  }

  async function showClone(cloning: Promise<Result<ConversationTextChatSplitRow>>): Promise<void> {
    const cloned = await cloning
    if (cloned.isErr)
      return fail(t('conversation.cloneAncestorsError.detail'))
    // Someone may have gone on to another conversation; the copy waits in its own.
    if (cloned.value.conversationId === session.activeConversation.id)
      showStoredSplit(cloned.value)
    succeed(t('conversation.cloneAncestorsSuccess.detail'))
  }

  function showStoredSplit(row: ConversationTextChatSplitRow): void {
    session.availableSplits.push({ ...row, renderingProps: { isTransient: false, size: 100, isSyncOn: false } })
    session.availableSplits.forEach(({ renderingProps }) => renderingProps.size = 100 / session.availableSplits.length)
  }

  async function cloneToNewConversation({ id }: MessageNode): Promise<void> {
    const cloned = await cloneMessageAncestorsToNewConversation(id, chatSplitId, session.activeConversation.projectId)
    if (cloned.isErr)
      return fail(t('conversation.cloneAncestorsToNewConversationError.detail'))
    await useConversationTextProjectsStore().insertConversationTextInProjectTree(cloned.value)
    await router.push(conversationRoute({ cid: cloned.value.id }))
    succeed(t('conversation.cloneAncestorsToNewConversationSuccess.detail'))
  }

  /** The message of this split that stands where the given one stands in another. */
  function counterpart(originId: string, messageId: string): MessageNode | undefined {
    if (originId === chatSplitId)
      return tree.findNodeInTree(messageId) ?? undefined
    const depth = useMessageTree(originId).collectLineageMessageNodesInTree(messageId).length
    const root = tree.messageTree.value
    return depth > 1 && root ? activeDescendants(root, tree.activeLineagePath.value)[depth - 2] : undefined
  }

  const concernsThisSplit = ({ originId, originatorOnly }: { originId: string, originatorOnly: boolean }) =>
    originId === chatSplitId || (!originatorOnly && isCurrentlySyncing.value && session.availableSplits.some(({ id }) => id === originId))

  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_MESSAGE_FOLD).on((message) => {
    const node = concernsThisSplit(message) && counterpart(message.originId, message.messageId)
    if (node)
      tree.markMessageNodeAsFoldingNode(message.isEnabled ? node.id : null)
  }))
  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_CONTEXT_SHIELD).on((message) => {
    const node = concernsThisSplit(message) && counterpart(message.originId, message.messageId)
    if (node)
      void changeShield(node, { isEnabled: message.isEnabled })
  }))

  async function applyMessageAction(action: MessageRenderingAction, { id, contextSummary, isForAllSyncedSplits }: MessageActionTarget): Promise<void> {
    const node = tree.findNodeInTree(id)
    if (!node)
      return logError('Failed to find message node in tree')
    const announce = (isEnabled: boolean) => ({ messageId: id, isEnabled, originId: chatSplitId, originatorOnly: !(isCurrentlySyncing.value && isForAllSyncedSplits) })
    switch (action) {
      case 'FOLD_UP':
      case 'UNFOLD':
        return useEventBus(BUS_MESSAGES.SYNC_MESSAGE_FOLD).emit(announce(action === 'FOLD_UP'))
      case 'APPLY_CONTEXT_SHIELD':
      case 'REMOVE_CONTEXT_SHIELD':
        return useEventBus(BUS_MESSAGES.SYNC_CONTEXT_SHIELD).emit(announce(action === 'APPLY_CONTEXT_SHIELD'))
      case 'CLEAR_CONTEXT_SHIELD_SUMMARY':
        return changeShield(node, { contextSummary: '', isSummarizing: false })
      case 'EDIT_CONTEXT_SHIELD_SUMMARY':
        return contextSummary === undefined ? undefined : changeShield(node, { contextSummary })
      case 'SET_CONTEXT_SHIELD_SUMMARY':
        await generateMessageContextShieldSummary(node)
        return
      case 'HIDE':
        return changeVisibility([node], 'hidden')
      case 'UNHIDE':
      case 'UNISOLATE_CONTEXT':
        return changeVisibility([node], null)
      case 'ISOLATE_CONTEXT':
        return changeVisibility([node], 'isolatedContext')
      case 'ISOLATE_CONTEXT_AND_HIDE':
        return changeVisibility([node], 'isolatedContext', 'isolatedContextHidden')
      case 'BOOKMARK':
        return bookmarkMessages([node])
      case 'REMOVE_BOOKMARK':
        return unbookmarkMessages([node])
      case 'DELETE_CURRENT_MESSAGE':
        return deleteMessages([node])
      case 'DELETE_CURRENT_MESSAGE_AND_DESCENDANTS':
        return deleteMessages([...walkTree(node)])
      case 'CLONE_ANCESTORS_TO_NEW_SPLIT':
        return session.isCrewSession ? undefined : showClone(cloneMessageAncestorsToNewSplit(id, chatSplitId))
      case 'CLONE_ANCESTORS_TO_NEW_CONVERSATION':
        return cloneToNewConversation(node)
    }
  }

  async function applyMiniMapAction(action: MiniMapAction, messageIds: string[]): Promise<void> {
    const nodes = tree.findNodesInTree(messageIds).filter(({ role }) => role !== SYSTEM_ROLE)
    const ids = nodes.map(({ id }) => id)
    switch (action) {
      case 'DELETE_MESSAGES':
        return deleteMessages(nodes)
      case 'BOOKMARK_MESSAGES':
        return bookmarkMessages(nodes)
      case 'REMOVE_BOOKMARKED_MESSAGES':
        return unbookmarkMessages(nodes)
      case 'ISOLATE_CONTEXT':
        return changeVisibility(nodes, 'isolatedContext')
      case 'HIDE_MESSAGES':
        return changeVisibility(nodes, 'hidden')
      case 'REMOVE_CONTEXT_ISOLATION':
        return changeVisibility(nodes, null)
      case 'CLONE_INTO_SPLIT':
        return session.isCrewSession ? undefined : showClone(cloneMessagesToNewSplit(ids, chatSplitId))
      case 'EXPORT_MESSAGES_AS_JSON':
      case 'EXPORT_MESSAGES_AS_MARKDOWN':
        return chatActions.exportMessages(ids, action === 'EXPORT_MESSAGES_AS_JSON' ? 'json' : 'md')
      case 'COPY_MESSAGES_AS_JSON':
      case 'COPY_MESSAGES_AS_MARKDOWN':
        return chatActions.copyMessages(ids, action === 'COPY_MESSAGES_AS_JSON' ? 'json' : 'md')
    }
  }

  /** Shields what lies before the end of a message, on the user's behalf. Answers whether it has the summary that it needs. */
  async function shieldMessage(node: MessageNode, summarize: boolean): Promise<boolean> {
    // What is sent next has to find it.
    const release = split.hold()
    try {
      await changeShield(node, { isEnabled: true })
      return !summarize || await generateMessageContextShieldSummary(node)
    }
    finally {
      release()
    }
  }

  return { applyMessageAction, applyMiniMapAction, streamSplitOneOffMessage, generateMessageContextShieldSummary, shieldMessage, deleteMessages }
}
