/*
 * Gathers the actions on one split of the open conversation, which is looked up in the session by
 * `splitId`. Exports and copies all pass through `take`, which has `write` make the text and then
 * saves it as a file or puts it on the clipboard. Copying or moving to a new conversation passes
 * through `toNewConversation`, which ends on the page of the new one. Bookmarks and hidden
 * messages are changed through the data layer and the open session or tree. The actions tell their
 * failures in toasts.
 */
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { useBookmarkedEntitiesStore } from '#ui/data/bookmarks/bookmarkedEntitiesStore.ts'
import { unhideMessagesOfSplit } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { readConversationBundle } from '#ui/data/exchange/conversationBundle.ts'
import { copySplitToNewConversation, moveSplitToNewConversation } from '#ui/data/exchange/copyConversation.ts'
import { toExportedBranches, toExportMessageRecord } from '#ui/data/exchange/exportRecords.ts'
import { titleAsFileName } from '#ui/data/exchange/fileNames.ts'
import { conversationToMarkdown, exportSplitAsJson } from '#ui/data/exchange/splitDocuments.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { renameNotes } from '../copying/renameNotes.ts'
import { portableMarkdown } from '../messages/content/messageTexts.ts'
import { isHiddenByUser } from '../messages/useShownMessages.ts'
import { moveStreamingMark } from '../send/streamingSplits.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { walkTree } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { withoutCrewPrompts } from './withoutCrewPrompts.ts'

/**
 * Each value is also the file extension that `take` appends.
 */
type ChatFormat = 'json' | 'md'

interface TakingOptions {
  /** Stands in the file's name behind the conversation's title. */
  name?: string
  /** Without it, all branches are taken. */
  messageIds?: readonly string[]
  /** Message key of the toast on success. */
  successKey?: string
}

const MEDIA_TYPES: Record<ChatFormat, string> = { json: 'application/json', md: 'text/markdown' }

/** What the user does to one chat: take it elsewhere, as a file, a text or a conversation of its own. */
export function useSplitChatActions(splitId: string) {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const tree = useMessageTree(splitId)
  // Looked up anew on each call, as the session's splits may change. It gives undefined when the
  // open conversation has no such split: `write` then passes no creation time, and
  // `toggleBookmark` does nothing.
  const findSplit = () => session.availableSplits.find(({ id }) => id === splitId)
  const titleOfConversation = () => session.activeConversation.title || t('conversation.untitled')

  /** The chat as text: all branches, or those of its messages that are asked for. */
  async function write(format: ChatFormat, messageIds?: readonly string[]): Promise<string> {
    // Collected before the messages are read: another conversation may be open afterwards.
    const options = {
      conversationTitle: titleOfConversation(),
      splitCreatedAt: findSplit()?.createdAt,
      systemPrompt: useChatSplitOptions(splitId).currentSystemPrompt?.text,
    }
    const bundle = await readConversationBundle(getWorkspaceDb(), session.activeConversation.id, splitId)
    // Texts have what stands on the page. JSON is for other programs, and marks what is hidden.
    const messages = withoutCrewPrompts(bundle.messages).filter(message => format === 'json' || !isHiddenByUser(message))
    // An empty list is not the same as none: it picks no message, while undefined takes all
    // branches. Picked messages keep the order of the bundle, not that of `messageIds`, and one
    // that the filter above has dropped stays out even if its id is asked for.
    const records = messageIds
      ? messages.filter(({ id }) => messageIds.includes(id)).map(message => toExportMessageRecord(message, bundle))
      : toExportedBranches(messages, bundle)
    if (format === 'json')
      return exportSplitAsJson(records, options)
    // `Promise.all` keeps the order of the records, so the index below pairs each text with its
    // own record.
    const texts = await Promise.all(records.map(portableMarkdown))
    // The content of each record becomes a single text. Its notes get the record's place as a
    // prefix, `1-` for the first and `2-` for the second, so that equal names in two messages stay
    // apart within one document.
    return conversationToMarkdown(
      records.map((record, index) => ({ ...record, content: [{ type: 'text', text: renameNotes(texts[index]!, `${index + 1}-`) }] })),
      options,
    )
  }

  // Goes from the leaf that the tree finds up through its lineage. Without a leaf the list is
  // empty, and `write` then takes no messages rather than all of them.
  const activeBranchIds = () => {
    const leaf = tree.recursivelyFindLeafNode()
    return leaf ? tree.collectLineageMessageNodesInTree(leaf.id).map(({ id }) => id) : []
  }

  async function take(
    action: 'export' | 'copy',
    format: ChatFormat,
    { name = '', messageIds, successKey = 'chatSplitActions.exportOrCopyChat.successMessage' }: TakingOptions,
  ): Promise<void> {
    // Fixed before `write` waits, because the session may show another conversation afterwards. If
    // the title becomes `Trip`, the active branch as Markdown is saved as `Trip (active
    // branch).md`.
    const fileName = `${titleAsFileName(titleOfConversation())}${name}.${format}`
    try {
      const text = await write(format, messageIds)
      // A copy counts as done only if `copyOrTell` returns true. Otherwise `take` ends here,
      // without the toast of success.
      if (action === 'export')
        downloadBlobAsFile(new Blob([text], { type: MEDIA_TYPES[format] }), fileName)
      else if (!await copyOrTell(text))
        return
      tellDone(t(successKey, { action: t(`chatSplitActions.exportOrCopyChat.action.${action}`), format: t(format === 'json' ? 'json' : 'markdown') }))
    }
    catch (error) {
      tellError(t('chatSplitActions.exportOrCopyChat.errorMessage', { reason: error instanceof Error ? error.message : String(error) }))
    }
  }

  // `kind` must fit `transfer`: it picks the message keys and decides whether the streaming mark
  // moves. After a failed transfer the user stays on the same page and the project tree is left as
  // it was.
  async function toNewConversation(transfer: typeof copySplitToNewConversation, kind: 'copy' | 'move'): Promise<void> {
    const created = await transfer(splitId)
    if (created.isErr)
      return tellError(t(`chatSplitActions.${kind}SplitToNewConversationError`))
    // Only a move takes the streaming mark along to the new conversation. After a copy it stays
    // with the split.
    if (kind === 'move')
      await moveStreamingMark(splitId, created.value.id)
    await useConversationTextProjectsStore().insertConversationTextInProjectTree(created.value)
    await router.push(conversationRoute({ cid: created.value.id }))
    tellDone(t(`chatSplitActions.${kind}SplitToNewConversationSuccess`))
  }

  async function toggleBookmark(): Promise<void> {
    const split = findSplit()
    if (!split)
      return
    const bookmarks = useBookmarkedEntitiesStore()
    // Read before the first `await`, so that the bookmark names the conversation in which the user
    // clicked.
    const { id: conversationId, title: conversationTitle } = session.activeConversation
    // A split without `extras` counts as not bookmarked, so its first toggle sets the mark.
    const willBe = !split.extras?.isBookmarked
    const item = t('chat')
    await session.updateBookmarkedStatusForSplit(splitId, willBe)
    const entity = 'conversationTextChatSplit'
    // The number counts from 1: the third split of `Trip` becomes `Split #3 Trip`. The outer
    // `trim` removes the space that an empty title would leave at the end.
    const content = `Split #${session.availableSplits.indexOf(split) + 1} ${conversationTitle.trim()}`.trim()
    const saved = willBe
      ? await bookmarks.saveBookmarkedEntities(entity, [{ entity, entityId: splitId, content, extras: { conversationId, conversationTitle } }])
      : await bookmarks.deleteBookmarkedEntityByEntityIds(entity, [splitId])
    if (saved.isErr)
      return tellError(t(willBe ? 'bookmarkItem.errorMessage.detail' : 'removeBookmarkedItem.errorMessage.detail', { item }))
    tellDone(t(willBe ? 'bookmarkItem.successMessage.detail' : 'removeBookmarkedItem.successMessage.detail', { item }))
  }

  // Looks through the whole tree, not just the active branch. A tree without a value gives false.
  const hasHiddenMessages = () => Boolean(tree.messageTree.value && [...walkTree(tree.messageTree.value)].some(isHiddenByUser))

  async function showHiddenMessages(): Promise<void> {
    const shown = await Result.from(() => unhideMessagesOfSplit(splitId))
    if (shown.isErr)
      return tellError(t('chatSplitActions.showHiddenMessagesError'))
    // The open tree is not read again, so the new visibility is written onto its nodes here.
    // Messages that have no node in it are skipped.
    for (const { id, visibility } of shown.value) {
      const node = tree.findNodeInTree(id)
      if (node)
        node.visibility = visibility
    }
  }

  return {
    hasHiddenMessages,
    showHiddenMessages,
    exportAllBranches: () => take('export', 'json', { name: ' (all branches)' }),
    // The ids are collected when the action is called, so the file has the branch that is active
    // at that moment.
    exportActiveBranch: (format: ChatFormat) => take('export', format, { name: ' (active branch)', messageIds: activeBranchIds() }),
    copyActiveBranch: (format: ChatFormat) => take('copy', format, { messageIds: activeBranchIds() }),
    exportMessages: (messageIds: readonly string[], format: ChatFormat = 'json') =>
      take('export', format, { messageIds, successKey: 'miniMapActions.exportOrCopyMessage.successMessage' }),
    copyMessages: (messageIds: readonly string[], format: ChatFormat = 'json') =>
      take('copy', format, { messageIds, successKey: 'miniMapActions.exportOrCopyMessage.successMessage' }),
    copyToNewConversation: () => toNewConversation(copySplitToNewConversation, 'copy'),
    moveToNewConversation: () => toNewConversation(moveSplitToNewConversation, 'move'),
    toggleBookmark,
  }
}
