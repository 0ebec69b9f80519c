/*
 * Turns a named action on one message, or on a selection from the mini map, into changes of the
 * split's tree, the stored messages or the session's splits. Two tables map action names to
 * functions, and the two returned methods look up the nodes before they run an entry. Folding and
 * switching a context shield take a detour: they are emitted on an event bus, and the listeners
 * registered here carry them out, in the split that sent them as well as in splits synced with it.
 */
import type { Result } from '#ui/core/result.ts'
import type { MessageVisibility } from '#ui/data/schema/messageParts.ts'
import type { ConversationTextChatSplitRow } from '#ui/data/schema/schema.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MessageActionTarget, MessageRenderingAction, MiniMapAction } from './messageRenderingActions.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useRouter } from 'vue-router'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { SYSTEM_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { updateConversationTextMessageVisibility } from '#ui/data/conversations/messages.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useSplitChatActions } from '../conversationActions/useSplitChatActions.ts'
import { isIsolated } from '../request/scopedMessages.ts'
import { useSplit } from '../send/split.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useSplitSync } from '../split/useSplitSync.ts'
import { activeDescendants } from '../tree/messageNode.ts'
import { walkTree } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { cloneMessageAncestorsToNewConversation, cloneMessageAncestorsToNewSplit, cloneMessagesToNewSplit } from './cloneLineage.ts'
import { deleteMessagesOfSplit } from './deleteMessagesOfSplit.ts'
import { bookmarkMessages, unbookmarkMessages } from './messageBookmarks.ts'

/** What the user does to existing messages. */
export function useMessageActions(chatSplitId: string) {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  /** Called only when needed: `useSplit` makes a chat, and a split with a body of its own has none. */
  const shield = () => useSplit(chatSplitId).shield
  const chatActions = useSplitChatActions(chatSplitId)
  const tree = useMessageTree(chatSplitId)
  const { isCurrentlySyncing } = useSplitSync(chatSplitId)

  // Shows the new value at once and saves all nodes in parallel; a node whose update fails gets
  // its earlier value back, while the others keep the new one. However many fail, there is one
  // notice, worded for the number of nodes passed in. `stored` differs from `shown` where the tree
  // should keep showing something other than what is saved.
  async function changeVisibility(nodes: MessageNode[], shown: MessageVisibility, stored = shown): Promise<void> {
    const saved = await Promise.all(nodes.map(async (node) => {
      const before = node.visibility
      node.visibility = shown
      const { isOk } = await updateConversationTextMessageVisibility(node.id, stored)
      if (!isOk)
        node.visibility = before
      return isOk
    }))
    if (saved.includes(false))
      tellError(t('updateItem.errorMessage.detail', { item: t('message.title', {}, nodes.length) }))
  }

  /** A hidden message that was isolated stays isolated: other replies must not draw on it. */
  const hide = (nodes: MessageNode[]) => Promise.all(nodes.map(node => changeVisibility([node], isIsolated(node) ? 'isolatedContextHidden' : 'hidden')))

  const deleteMessages = (nodes: MessageNode[]) => deleteMessagesOfSplit(chatSplitId, nodes)

  // Takes a function, not a promise, so that nothing is copied when the session may not add a
  // split.
  async function showClone(clone: () => Promise<Result<ConversationTextChatSplitRow>>): Promise<void> {
    if (!session.mayAddSplit)
      return
    const cloned = await clone()
    if (cloned.isErr)
      return tellError(t('conversation.cloneAncestorsError.detail'))
    // If the user has opened another conversation meanwhile, the copy shows once its own is opened again.
    if (cloned.value.conversationId === session.activeConversation.id)
      showStoredSplit(cloned.value)
    tellDone(t('conversation.cloneAncestorsSuccess.detail'))
  }

  function showStoredSplit(row: ConversationTextChatSplitRow): void {
    // The size of 100 is provisional, because the next line sets it anew.
    session.availableSplits.push({ ...row, renderingProps: { isTransient: false, size: 100, isSyncOn: false } })
    // All splits get equal shares, whatever their sizes were: 70 and 30 plus the copy become 33.3
    // each.
    session.availableSplits.forEach(({ renderingProps }) => renderingProps.size = 100 / session.availableSplits.length)
  }

  async function cloneToNewConversation({ id }: MessageNode): Promise<void> {
    const cloned = await cloneMessageAncestorsToNewConversation(id, chatSplitId, session.activeConversation.projectId)
    if (cloned.isErr)
      return tellError(t('conversation.cloneAncestorsToNewConversationError.detail'))
    // The project tree gets the conversation before the route changes to it, and success is told
    // only after both.
    await useConversationTextProjectsStore().insertConversationTextInProjectTree(cloned.value)
    await router.push(conversationRoute({ cid: cloned.value.id }))
    tellDone(t('conversation.cloneAncestorsToNewConversationSuccess.detail'))
  }

  /** The message of this split that stands where the given one stands in another. */
  function counterpart(originId: string, messageId: string): MessageNode | undefined {
    if (originId === chatSplitId)
      return tree.findNodeInTree(messageId) ?? undefined
    // Synced splits hold different messages, so the place is found by depth along the active
    // branch. A lineage of three takes index 1, the second descendant of the root. A lineage of
    // one or none has no counterpart, and neither has a depth that the active branch here does not
    // reach.
    const depth = useMessageTree(originId).collectLineageMessageNodesInTree(messageId).length
    const root = tree.messageTree.value
    return depth > 1 && root ? activeDescendants(root, tree.activeLineagePath.value)[depth - 2] : undefined
  }

  const concernsThisSplit = ({ originId, originatorOnly }: { originId: string, originatorOnly: boolean }) =>
    originId === chatSplitId || (!originatorOnly && isCurrentlySyncing.value && session.availableSplits.some(({ id }) => id === originId))

  // `on` returns the function that stops listening, which is what the scope calls at its end.
  // Unfolding passes null, so the node found serves merely as a condition there.
  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_MESSAGE_FOLD).on((message) => {
    const node = concernsThisSplit(message) && counterpart(message.originId, message.messageId)
    if (node)
      tree.markMessageNodeAsFoldingNode(message.isEnabled ? node.id : null)
  }))
  // The change of the shield is not awaited, so the action that was announced may finish before
  // it.
  onScopeDispose(useEventBus(BUS_MESSAGES.SYNC_CONTEXT_SHIELD).on((message) => {
    const node = concernsThisSplit(message) && counterpart(message.originId, message.messageId)
    if (node)
      void shield().changeShield(node, { isEnabled: message.isEnabled })
  }))

  type Act = (node: MessageNode, target: MessageActionTarget) => unknown

  // Other splits are addressed only if this one is syncing and the target asks for all synced
  // splits; otherwise `originatorOnly` is true and just this split reacts.
  const announce = (bus: 'SYNC_MESSAGE_FOLD' | 'SYNC_CONTEXT_SHIELD', isEnabled: boolean): Act => ({ id }, { isForAllSyncedSplits }) =>
    useEventBus(BUS_MESSAGES[bus]).emit({
      messageId: id,
      isEnabled,
      originId: chatSplitId,
      originatorOnly: !(isCurrentlySyncing.value && isForAllSyncedSplits),
    })

  const messageActions: Record<MessageRenderingAction, Act> = {
    FOLD_UP: announce('SYNC_MESSAGE_FOLD', true),
    UNFOLD: announce('SYNC_MESSAGE_FOLD', false),
    APPLY_CONTEXT_SHIELD: announce('SYNC_CONTEXT_SHIELD', true),
    REMOVE_CONTEXT_SHIELD: announce('SYNC_CONTEXT_SHIELD', false),
    CLEAR_CONTEXT_SHIELD_SUMMARY: node => shield().changeShield(node, { contextSummary: '', isSummarizing: false }),
    // Only undefined is ignored; an empty string is passed on as a summary.
    EDIT_CONTEXT_SHIELD_SUMMARY: (node, { contextSummary }) => contextSummary === undefined ? undefined : shield().changeShield(node, { contextSummary }),
    SET_CONTEXT_SHIELD_SUMMARY: node => shield().shieldMessage(node, true),
    HIDE: node => hide([node]),
    // Null replaces the whole value, so a message stored as `isolatedContextHidden` comes back
    // without its isolation too.
    UNHIDE: node => changeVisibility([node], null),
    ISOLATE_CONTEXT: node => changeVisibility([node], 'isolatedContext'),
    UNISOLATE_CONTEXT: node => changeVisibility([node], null),
    // The message stays in view as isolated for now, while the stored value already says that it
    // is hidden.
    ISOLATE_CONTEXT_AND_HIDE: node => changeVisibility([node], 'isolatedContext', 'isolatedContextHidden'),
    BOOKMARK: node => bookmarkMessages([node]),
    REMOVE_BOOKMARK: node => unbookmarkMessages([node]),
    DELETE_CURRENT_MESSAGE: node => deleteMessages([node]),
    DELETE_CURRENT_MESSAGE_AND_DESCENDANTS: node => deleteMessages([...walkTree(node)]),
    CLONE_ANCESTORS_TO_NEW_SPLIT: ({ id }) => showClone(() => cloneMessageAncestorsToNewSplit(id, chatSplitId)),
    CLONE_ANCESTORS_TO_NEW_CONVERSATION: cloneToNewConversation,
  }

  const idsOf = (nodes: MessageNode[]) => nodes.map(({ id }) => id)

  const miniMapActions: Record<MiniMapAction, (nodes: MessageNode[]) => unknown> = {
    DELETE_MESSAGES: deleteMessages,
    BOOKMARK_MESSAGES: bookmarkMessages,
    REMOVE_BOOKMARKED_MESSAGES: unbookmarkMessages,
    ISOLATE_CONTEXT: nodes => changeVisibility(nodes, 'isolatedContext'),
    HIDE_MESSAGES: hide,
    REMOVE_CONTEXT_ISOLATION: nodes => changeVisibility(nodes, null),
    CLONE_INTO_SPLIT: nodes => showClone(() => cloneMessagesToNewSplit(idsOf(nodes), chatSplitId)),
    EXPORT_MESSAGES_AS_JSON: nodes => chatActions.exportMessages(idsOf(nodes), 'json'),
    EXPORT_MESSAGES_AS_MARKDOWN: nodes => chatActions.exportMessages(idsOf(nodes), 'md'),
    COPY_MESSAGES_AS_JSON: nodes => chatActions.copyMessages(idsOf(nodes), 'json'),
    COPY_MESSAGES_AS_MARKDOWN: nodes => chatActions.copyMessages(idsOf(nodes), 'md'),
  }

  return {
    // The id is looked up again in this split's tree, and an unknown one is logged, not thrown.
    // The target goes along for its options, such as `contextSummary`.
    async applyMessageAction(action: MessageRenderingAction, target: MessageActionTarget): Promise<void> {
      const node = tree.findNodeInTree(target.id)
      if (!node)
        return logError('Failed to find message node in tree')
      await messageActions[action](node, target)
    },
    // System messages are dropped from the selection, so no bulk action deletes, hides or exports
    // them.
    async applyMiniMapAction(action: MiniMapAction, messageIds: string[]): Promise<void> {
      await miniMapActions[action](tree.findNodesInTree(messageIds).filter(({ role }) => role !== SYSTEM_ROLE))
    },
  }
}
