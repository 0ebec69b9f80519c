/*
 * Builds the menu of a conversation row in the sidebar and carries out what is chosen there.
 * `getConversationMenuItems` decides from the row, its archive state and the selection what is
 * shown, and the commands lead to local functions, the archive helper, the stores or the exchange
 * passed in. Actions that change a conversation save first and end in a failure message if that
 * does not work; only then do they bring the affected copies in memory into line, such as the
 * tree, the archive's list and the open session. Renaming and deleting go through `renameState`
 * and a confirmation.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { ConversationTreeNode } from '#ui/data/projects/projectTree.ts'
import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { useConversationExchange } from './useConversationExchange.ts'
import { reactive } from 'vue'
import { useRouter } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { mayLeavePage } from '#ui/core/background/jobs.ts'
import { kindOfMnemonic } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { CONVERSATION_TEXT_TYPE_FORGE_CANVAS } from '#ui/core/conversations/conversationTypes.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { findTreeNode } from '#ui/core/treeNodes.ts'
import { useBookmarkedEntitiesStore } from '#ui/data/bookmarks/bookmarkedEntitiesStore.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { hasFiles } from '#ui/data/conversations/hasFiles.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { DEPTH_WITH_CONTENTS } from '#ui/data/projects/projectTree.ts'
import { sortConversationProjectTreeNodes } from '#ui/data/projects/sortTreeNodes.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'
import { isBookmarked } from './sidebarTree.ts'
import { useTreeDisplayStore } from './treeDisplayStore.ts'
import { tellFailure, withTitle } from './treeFeedback.ts'
import { useArchive } from './useArchive.ts'

const action = (name: string) => t(`studio3.conversation.actions.${name}`)

/** What the menu of a conversation in the sidebar offers. */
export function useConversationNodeActions(exchange: ReturnType<typeof useConversationExchange>) {
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const bookmarks = useBookmarkedEntitiesStore()
  const session = useActiveTextConversationSession()
  const sidebar = useSidebarConversationsStore()
  const displayStore = useTreeDisplayStore()
  const workspaces = useWorkspacesStore()
  const { confirmDelete } = useConfirmDialogs()
  const { archive, unarchive } = useArchive()
  // Shared with whoever shows the rename dialog: startRename fills it, the dialog edits `title`,
  // and saveRename reads it back.
  const renameState = reactive({ visible: false, title: '', id: '' })

  const isOpen = (id: string) => openConversationId.value === id
  const openNewConversation = () => router.push(conversationRoute({}))

  /** The archive's list has its own copies of the rows. */
  function changeArchived(id: string, changes: Partial<ConversationTextRow>): void {
    // Assigns a new array with a new row; an id that is not in the archive leaves the rows as they
    // are, so callers need not check.
    projects.archivedConversations = projects.archivedConversations.map(row => row.id === id ? { ...row, ...changes } : row)
  }

  function startRename({ id, title }: ConversationTextRow): void {
    Object.assign(renameState, { visible: true, title, id })
  }

  async function saveRename(): Promise<void> {
    // Taken before the first await, so a rename started meanwhile for another row cannot change
    // which one is saved. A title of spaces trims to an empty one and is not saved, and the dialog
    // stays open.
    const { id } = renameState
    const title = renameState.title.trim()
    if (!id || !title)
      return
    const saved = await updateConversationText(id, { title })
    if (saved.isErr)
      return tellFailure('renameFailed', saved.error)
    // The title lives in three places besides the database: the tree, the archive's list and the
    // active session.
    projects.updateConversationTextNodeTitle(id, title)
    changeArchived(id, { title })
    if (isOpen(id))
      session.activeConversation.title = title
    // Reached only after a successful save, so a failed one leaves the dialog open with the typed
    // title.
    renameState.visible = false
  }

  /** Ends with the first that cannot be moved. */
  async function move(conversations: ConversationTextRow[], projectId: string): Promise<void> {
    // A conversation may be selected in two lists.
    const ids = new Set(conversations.map(({ id }) => id))
    for (const id of ids) {
      // One after the other, without undoing: if the second of three fails, the first stays moved,
      // the third is not tried and no success is told.
      const moved = await projects.moveConversationToProject(id, projectId)
      if (moved.isErr)
        return tellFailure('moveFailed', moved.error)
      if (isOpen(id))
        session.activeConversation.projectId = projectId
    }
    useAppToast().add({
      severity: 'success',
      summary: t('studio3.conversation.feedback.conversationMoved', { count: ids.size }, ids.size),
      detail: findTreeNode(projectId, projects.treeData, 'project')?.label || t('studio3.conversation.untitledProject'),
      life: 2500,
    })
  }

  async function setBookmarked({ id, title, extras }: ConversationTextRow, bookmarked: boolean): Promise<void> {
    const flagged = await updateConversationText(id, { extras: { isBookmarked: bookmarked } })
    // `flagged` is passed on if the flag could not be saved, so the bookmark list is not touched
    // then. Otherwise the second step's result decides, and the copies in memory change only when
    // both have worked.
    const saved = flagged.isErr
      ? flagged
      : bookmarked
        ? await bookmarks.saveBookmarkedEntities('conversation', [{ entity: 'conversation', entityId: id, content: title || t('conversation.title') }])
        : await bookmarks.deleteBookmarkedEntityByEntityIds('conversation', [id])
    if (saved.isErr)
      return tellFailure(bookmarked ? 'bookmarkSaveFailed' : 'bookmarkRemoveFailed', saved.error)
    projects.updateConversationNodeBookmarkedStatus(id, bookmarked)
    changeArchived(id, { extras: { ...extras, isBookmarked: bookmarked } })
    if (isOpen(id))
      session.activeConversation.extras = { ...session.activeConversation.extras, isBookmarked: bookmarked }
  }

  async function convert({ id }: ConversationTextRow, type: typeof CONVERSATION_TEXT_TYPE_FORGE_CANVAS | null): Promise<void> {
    // Asked only for the open conversation, because its page is loaded anew at the end; a refusal
    // comes before anything is saved.
    if (isOpen(id) && !await mayLeavePage())
      return
    const converted = await projects.convertConversationText(id, type)
    // Picks the wording by direction: null as `type` means back to a chat.
    const said = (outcome: 'errorMessage' | 'successMessage') => t(`conversation.${type ? 'convertToForgeCanvas' : 'convertToChat'}.${outcome}.detail`)
    if (converted.isErr)
      return tellError(said('errorMessage'))
    const done: ToastMessage = { severity: 'success', summary: t('done'), detail: said('successMessage'), life: 3000 }
    if (!isOpen(id))
      return useAppToast().add(done)
    // The open screen is made for the other kind, and has to be loaded anew.
    deferToast(done)
    useAppRefresh().refresh(router.resolve(conversationRoute({ cid: id })).fullPath)
  }

  async function deleteConversations(ids: string[]): Promise<void> {
    // Deletes by id instead of by the tree: the project of an archived conversation may be gone.
    const deleted = await projects.deleteConversationNodes(ids)
    if (deleted.isErr)
      return tellFailure('deleteFailed', deleted.error)
    projects.archivedConversations = projects.archivedConversations.filter(row => !ids.includes(row.id))
    await sidebar.forget(ids)
    // The route would otherwise still point to a deleted conversation.
    if (ids.some(isOpen))
      await openNewConversation()
  }

  async function confirmDeletion(conversations: ConversationTextRow[]): Promise<void> {
    // Names the open conversation first: its row may be out of sight, and a long list is cut off.
    const openFirst = conversations.toSorted((one, other) => Number(isOpen(other.id)) - Number(isOpen(one.id)))
    // A Map by id drops doubles from two lists, so the count, the names and the ids agree. With B
    // and the open A selected, the sort gives A, B.
    const titles = new Map(openFirst.map(({ id, title }) => [id, title || t('conversation.title')]))
    const ids = [...titles.keys()]
    const dialogFor = (name: string) => t(`studio3.conversation.dialogs.${name}`, { count: ids.length }, ids.length)
    // The note on files is added only if hasFiles finds some for these ids; a false entry stands
    // for no sentence.
    const message = formatSentences([dialogFor('deleteConversationMessage'), dialogFor('isFinal'), await hasFiles(ids) && dialogFor('filesStay')])
    // With one conversation its title is put above the message; with several the message stays
    // general. Nothing is deleted until onConfirm runs.
    await confirmDelete({
      header: dialogFor('deleteConversationTitle'),
      message: ids.length > 1 ? message : withTitle(titles.get(ids[0]!)!, message),
      names: [...titles.values()],
      onConfirm: () => deleteConversations(ids),
    })
  }

  /** The projects, in the order of the sidebar. */
  function targetItems(nodes: readonly ConversationTreeNode[], conversations: ConversationTextRow[], depth = 1): MenuItem[] {
    // Ends the recursion: the last level with projects is DEPTH_WITH_CONTENTS itself, and one
    // deeper gives no entries.
    if (depth > DEPTH_WITH_CONTENTS)
      return []
    const level = nodes.filter(({ type }) => type === 'project')
    // An empty set of pins, so that `pinnedFirst` has nothing to lift here.
    return sortConversationProjectTreeNodes(level, { ...displayStore.display, pinnedIds: new Set() }).map((node) => {
      const below = targetItems(node.children, conversations, depth + 1)
      const label = node.label || t('studio3.conversation.untitledProject')
      // Those already in this project are left out. With one of two selected in it, the entry
      // moves the other; with both in it, it is disabled.
      const moving = conversations.filter(({ projectId }) => projectId !== node.key)
      const target: MenuItem = { label, icon: 'tabler:folder', disabled: moving.length === 0, command: () => void move(moving, node.key) }
      // A row with a submenu cannot be chosen itself, so the project is the first entry of its submenu.
      return below.length ? { label, icon: 'tabler:folder', items: [target, { separator: true }, ...below] } : target
    })
  }

  /** For several selected ones the menu has only what takes them all: "Archive", "Unarchive" and "Move to Project" those that are archived, or not, like the row itself. */
  function getConversationMenuItems(conversation: ConversationTextRow, selected = [conversation]): MenuItem[] {
    const { id, archivedAt, type } = conversation
    const isLive = !archivedAt
    // Compares the archive state with the clicked row: for a live row, two live and one archived
    // selected give two ids to archive, while "Delete" still takes all three.
    const alike = selected.filter(other => !other.archivedAt === isLive)
    const ids = alike.map(({ id }) => id)
    const streamingSplitIds = projects.streamingSplitIds[id] ?? []
    // No targets for an archived row, which hides `moveItem` altogether.
    const targets = isLive ? targetItems(projects.treeData, alike) : []
    const moveItem: MenuItem = { label: action('moveToProject'), icon: 'tabler:folder-symlink', visible: targets.length > 0, items: targets }
    const lastItems: MenuItem[] = [
      isLive
        ? { label: action('archive'), icon: 'tabler:archive', command: () => void archive(projects.archiveConversationNodes(ids)) }
        : { label: action('unarchive'), icon: 'tabler:archive-off', command: () => void unarchive(ids) },
      { separator: true },
      { label: action('delete'), icon: 'tabler:trash', color: 'error', command: () => void confirmDeletion(selected) },
    ]
    // The rest of the menu works on a single row, so a multiple selection gets none of it.
    if (selected.length > 1)
      return [moveItem, ...lastItems]
    return [
      { label: action('rename'), icon: 'tabler:pencil', command: () => startRename(conversation) },
      {
        label: t('knowledgeStack.addTo.label'),
        icon: 'tabler:stack-2',
        visible: isLive && isRunningAsApp,
        // The module is loaded only when the entry is chosen.
        command: () => void import('#ui/knowledge/addTo/addToStack.ts').then(m => m.addConversationToStack(conversation)),
      },
      { label: action('clone'), icon: 'tabler:copy', visible: isLive, command: () => void exchange.clone(conversation) },
      moveItem,
      isBookmarked(conversation)
        ? { label: action('removeBookmark'), icon: 'tabler:bookmark-off', command: () => void setBookmarked(conversation, false) }
        : { label: action('bookmark'), icon: 'tabler:bookmark', command: () => void setBookmarked(conversation, true) },
      { label: action(sidebar.isPinned(id) ? 'unpin' : 'pin'), icon: 'tabler:pin', visible: isLive, command: () => void sidebar.togglePinned(id) },
      { separator: true },
      {
        label: action('convertToConversation'),
        icon: 'tabler:message-circle',
        visible: isLive && type === CONVERSATION_TEXT_TYPE_FORGE_CANVAS,
        command: () => void convert(conversation, null),
      },
      {
        label: action('convertToForgeCanvas'),
        icon: 'tabler:writing',
        visible: isLive && !type && kindOfMnemonic('fc') !== undefined,
        // A conversation without a type is the only one offered this way, and converting back sets
        // the type to null again.
        command: () => void convert(conversation, CONVERSATION_TEXT_TYPE_FORGE_CANVAS),
      },
      {
        label: action('stopStreaming'),
        icon: 'tabler:player-stop',
        visible: streamingSplitIds.length > 0,
        // Passes the splits that were streaming when the menu was built.
        command: () => projects.forceStopConversationStreaming(id, streamingSplitIds),
      },
      { label: action('exportJson'), icon: 'tabler:json', command: () => void exchange.exportAs(conversation, 'json') },
      { label: action('exportZip'), icon: 'tabler:zip', command: () => void exchange.exportAs(conversation, 'zip') },
      {
        label: action('copyOrMoveToWorkspace'),
        icon: 'tabler:arrows-transfer-up-down',
        visible: isLive && workspaces.workspaces.length > 1,
        // Only notes the conversation; the copying starts when copyOrMove is called with the
        // chosen workspaces.
        command: () => (exchange.leaving.value = conversation),
      },
      ...lastItems,
    ]
  }

  return { renameState, saveRename, getConversationMenuItems, moveConversations: move }
}
