/*
 * Builds the entries of the library's menus: for adding, for folders, for attachments in the tree,
 * the list and the details, and for the display of the folders. Nothing is changed here. Each
 * command either calls one of the actions, hands a LibraryDialog to the screen through open, or
 * calls another function that the caller passed in. Labels, icons and check marks are worked out
 * when a menu is built, so a menu has to be built again to show a new state.
 */
import type { WebReaderKind } from '#ui/data/attachments/webReaders.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { LibraryFolder } from './contextLibrary.ts'
import type { FolderDisplay } from './folderNodes.ts'
import type { ContextActions } from './useContextActions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { isProcessingAttachments } from '../metadata/attachmentMetadata.ts'
import { isBeingDescribed, leaveUndescribed } from '../metadata/describeInTurn.ts'
import { DEFAULT_FOLDER_DISPLAY } from './folderNodes.ts'
import { isStarred } from './listedItems.ts'

/** What a menu asks the screen to open. */
export type LibraryDialog
  = { kind: 'folder', folder?: LibraryFolder, parentId?: string | null }
    | { kind: 'rename', item: AttachmentRow }
    | { kind: 'move', items: readonly AttachmentRow[] }
    | { kind: 'links', source: WebReaderKind, folderId: string }

/**
 * All that the menus need from their screen. The actions work on the library directly, while open,
 * inspect and chooseFiles leave the next step to the screen, which already knows the folder or
 * item from the argument.
 */
interface MenuTools {
  actions: ContextActions
  open: (dialog: LibraryDialog) => void
  inspect: (item: AttachmentRow) => void
  chooseFiles: (folderId: string) => void
  itemsIn: (folderId: string) => readonly AttachmentRow[]
  mediaEntry: (item: AttachmentRow) => MenuItem
}

/**
 * Puts the common prefix before a key: text('sort.name') looks up 'studio3.context.sort.name'.
 * Labels shared with other screens call t with their full key instead.
 */
const text = (name: string) => t(`studio3.context.${name}`)

/**
 * Takes the tools once and returns functions that build a menu for a given folder or attachment.
 * The small builders at the top are shared, so that an entry has the same label, icon and command
 * wherever it appears.
 */
export function createContextMenus({ actions, open, inspect, chooseFiles, itemsIn, mediaEntry }: MenuTools) {
  // The row passed in decides between the two labels, yet both commands call the same toggle. A
  // menu built from an outdated row would therefore show the wrong label.
  const starEntry = (item: AttachmentRow): MenuItem => isStarred(item)
    ? { label: t('attachmentsManager.mobileControls.unstar'), icon: 'tabler:star-off', command: () => void actions.toggleStar(item) }
    : { label: t('attachmentsManager.mobileControls.star'), icon: 'tabler:star', command: () => void actions.toggleStar(item) }
  const downloadEntry = (item: AttachmentRow): MenuItem => ({ label: t('download'), icon: 'tabler:download', command: () => void actions.download([item]) })

  const addFiles = (folderId: string): MenuItem => ({
    label: t('project.projectForm.addFiles'),
    icon: 'tabler:paperclip',
    command: () => chooseFiles(folderId),
  })
  const newSubfolder = (parentId: string | null): MenuItem => ({
    label: text('actions.newSubfolder'),
    icon: 'tabler:folder-plus',
    // The dialog kind 'folder' serves three cases: with parentId it makes a subfolder, with
    // neither field a root folder, and with folder it edits the one given.
    command: () => open({ kind: 'folder', parentId }),
  })
  const newRootFolder = (): MenuItem => ({ label: text('actions.newRootFolder'), icon: 'tabler:folder-plus', command: () => open({ kind: 'folder' }) })
  const addLinks = (folderId: string): MenuItem[] => [
    {
      label: t('attachmentsManager.emptyState.actions.addWebsite.title'),
      icon: 'tabler:world-www',
      // The folder travels with the dialog, so the links go where the menu was opened, even if
      // another folder is opened in the meantime.
      command: () => open({ kind: 'links', source: 'webpage', folderId }),
    },
    {
      label: t('attachmentsManager.emptyState.actions.addYouTube.title'),
      icon: 'tabler:brand-youtube',
      command: () => open({ kind: 'links', source: 'youTubeLink', folderId }),
    },
  ]

  return {
    newRootFolder,

    /** The menu of the button that adds to the open folder, or without one to the default folder, which may not exist yet. */
    ofAdding: (folderId: string, isOpen: boolean): MenuItem[] => [
      addFiles(folderId),
      ...addLinks(folderId),
      { separator: true },
      isOpen ? newSubfolder(folderId) : newRootFolder(),
    ],

    ofFolder: (folder: LibraryFolder): MenuItem[] => [
      addFiles(folder.id),
      newSubfolder(folder.id),
      ...addLinks(folder.id),
      { separator: true },
      { label: text('actions.renameFolder'), icon: 'tabler:pencil', command: () => open({ kind: 'folder', folder }) },
      {
        label: text('actions.moveToRoot'),
        icon: 'tabler:folder-up',
        visible: folder.folderParentId !== null,
        // A parent of null stands for the root. The entry is hidden for folders that have no
        // parent, as the move would change nothing for them.
        command: () => void actions.moveFolders([folder.id], null),
      },
      {
        label: text('actions.deleteSelected'),
        icon: 'tabler:trash',
        color: 'error',
        disabled: itemsIn(folder.id).length === 0,
        // Deletes the attachments that itemsIn gives for this folder and leaves the folder itself
        // to the last entry. The list is asked for again on the click, not taken from the moment
        // when the entry was enabled or disabled.
        command: () => void actions.deleteItems(itemsIn(folder.id)),
      },
      { separator: true },
      { label: text('actions.deleteFolder'), icon: 'tabler:trash', color: 'error', command: () => void actions.deleteFolders([folder.id]) },
    ],

    /** For an attachment in the tree. */
    ofNode: (item: AttachmentRow): MenuItem[] => [
      starEntry(item),
      { label: text('actions.renameContext'), icon: 'tabler:pencil', command: () => open({ kind: 'rename', item }) },
      { label: text('actions.deleteContext'), icon: 'tabler:trash', color: 'error', command: () => void actions.deleteItems([item]) },
    ],

    /** For an attachment in the list. */
    ofItem: (item: AttachmentRow): MenuItem[] => [
      starEntry(item),
      downloadEntry(item),
      mediaEntry(item),
      { label: text('actions.editMetadata'), icon: 'tabler:edit', command: () => inspect(item) },
      isBeingDescribed(item.id)
        ? { label: text('actions.stopProcessing'), icon: 'tabler:player-stop', command: () => leaveUndescribed(item.id) }
        : {
            label: text('actions.processMetadata'),
            icon: 'tabler:sparkles',
            disabled: isProcessingAttachments.value,
            // Describes this one attachment. The entry is disabled while isProcessingAttachments
            // is set; an attachment that is itself being described gets the entry to stop in its
            // place.
            command: () => void actions.describe([item]),
          },
      { separator: true },
      { label: text('actions.delete'), icon: 'tabler:trash', color: 'error', command: () => void actions.deleteItems([item]) },
    ],

    /** For an attachment's details. */
    ofDetails: (item: AttachmentRow): MenuItem[] => [
      { label: text('details.rename'), icon: 'tabler:pencil', command: () => open({ kind: 'rename', item }) },
      { label: text('details.move'), icon: 'tabler:folder-symlink', command: () => open({ kind: 'move', items: [item] }) },
      downloadEntry(item),
      { separator: true },
      { label: text('details.delete'), icon: 'tabler:trash', color: 'error', command: () => void actions.deleteItems([item]) },
    ],
  }
}

/** How the folders are sorted and shown. */
export function folderDisplayMenu(display: FolderDisplay, change: (values: Partial<FolderDisplay>) => void): MenuItem[] {
  // An entry that sets some values and is checked when display already has all of them. For {
  // sortBy: 'name' } that is the case while display.sortBy is 'name', whatever the direction. So
  // the entries of one group exclude each other without any state of their own.
  const choice = (name: string, values: Partial<FolderDisplay>): MenuItem => ({
    label: text(`sort.${name}`),
    checked: Object.entries(values).every(([key, value]) => display[key as keyof FolderDisplay] === value),
    // Passes on just the values of this entry; change has to merge them into the rest, or choosing
    // a direction would lose the sort key.
    command: () => change(values),
  })
  // The two switches send the opposite of the value in display, while the reset sends a full set
  // of defaults and so overrides each setting of this menu.
  return [
    {
      label: text('sort.foldersBy'),
      icon: 'tabler:arrows-sort',
      items: [
        choice('name', { sortBy: 'name' }),
        choice('createdAt', { sortBy: 'createdAt' }),
        { separator: true },
        choice('ascending', { direction: 'asc' }),
        choice('descending', { direction: 'desc' }),
      ],
    },
    {
      label: text('sort.contentOrder'),
      icon: 'tabler:list-tree',
      items: [choice('foldersFirst', { first: 'folders' }), choice('filesFirst', { first: 'files' })],
    },
    { label: text('sort.showEmptyFolders'), icon: 'tabler:folder', checked: display.showEmpty, command: () => change({ showEmpty: !display.showEmpty }) },
    { label: text('sort.showFolderCounts'), icon: 'tabler:number', checked: display.showCounts, command: () => change({ showCounts: !display.showCounts }) },
    { label: text('sort.reset'), icon: 'tabler:restore', command: () => change(DEFAULT_FOLDER_DISPLAY) },
  ]
}
