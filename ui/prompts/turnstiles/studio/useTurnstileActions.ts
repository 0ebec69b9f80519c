/*
 * Carries out what the user does with turnstiles and folders, and builds the menus that offer it.
 * Changes go to the stores, whose results decide between an error notice and, for most actions, a
 * notice of success; deletions ask for confirmation first. Opening, creating, editing folders and
 * choosing imports are left to the caller's callbacks. The menus are computed from the stores at
 * each call, so a menu should be built again when turnstiles or folders have changed.
 */
import type { TurnstileFolderRow, TurnstileRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { exportTurnstilesZip, TURNSTILES_ARCHIVE } from '#ui/data/turnstiles/turnstileArchives.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { useTurnstileFoldersStore } from '../library/turnstileFoldersStore.ts'
import { useTurnstilesStore } from '../library/turnstilesStore.ts'

/**
 * Callbacks into the surrounding interface. What they return is ignored, so they must show their
 * own failures.
 */
interface TurnstileActionsOptions {
  /**
   * Also called with the id of a fresh clone.
   */
  open: (id: string) => unknown
  create: (folderId?: string) => unknown
  /** Without a folder, makes a new one. */
  editFolder: (folder?: TurnstileFolderRow) => unknown
  /** With a folder, all imported turnstiles go there. */
  chooseImport: (folderId?: string) => unknown
}

/** What the user can do with turnstiles and their folders in the tree. */
export function useTurnstileActions({ open, create, editFolder, chooseImport }: TurnstileActionsOptions) {
  const store = useTurnstilesStore()
  const folders = useTurnstileFoldersStore()
  const workspaces = useWorkspacesStore()
  const { showError, showSuccess } = usePromptStudioNotifications()
  const { confirmDelete } = useConfirmDialogs()
  const text = (key: string, count = 1, values: Record<string, unknown> = {}) => t(`turnstileStudio.tree.${key}`, values, count)

  // `isBulk` changes the wording alone: all ids are deleted either way. The single form names just
  // `ids[0]`, so pass `isBulk` for more than one. Names are looked up before the dialog opens,
  // while the rows are still in the store.
  const deleteTurnstiles = (ids: string[], isBulk = false): Promise<void> => confirmDelete({
    header: text(isBulk ? 'deleteItems' : 'deleteHeader'),
    message: isBulk ? text('deleteItemsMessage', ids.length) : text('deleteMessage', 1, { name: store.turnstiles.find(({ id }) => id === ids[0])?.name }),
    names: store.turnstiles.filter(({ id }) => ids.includes(id)).map(({ name }) => name),
    // Runs once the user has agreed. The success notice must stay behind the check of the result,
    // or a failed deletion would be announced as done.
    async onConfirm() {
      if ((await store.deleteTurnstiles(ids)).isErr)
        return showError(text('deleteError', ids.length))
      showSuccess(text('deleted', ids.length))
    },
  })

  const deleteFolder = (folder: TurnstileFolderRow): Promise<void> => confirmDelete({
    header: text('deleteFolderHeader'),
    message: text('deleteFolderMessage', 1, { name: folderName(folder) }),
    async onConfirm() {
      if ((await folders.deleteFolder(folder.id)).isErr)
        return showError(text('deleteFolderError'))
      showSuccess(text('folderDeleted'))
    },
  })

  async function moveTurnstiles(ids: string[], folderId: string): Promise<void> {
    if ((await store.bulkMoveTurnstiles(ids, folderId)).isErr)
      return showError(text('moveError', ids.length))
    showSuccess(text('moved', ids.length))
  }

  // Picks the fields that make up the content and leaves the id behind, so that the store saves a
  // new turnstile. The clone lands in the folder of its model under a translated copy name.
  async function clone({ name, description, colorIcon, folderId, fallbackModelInfo, entries }: TurnstileRow): Promise<void> {
    const cloned = await store.saveTurnstile({ name: t('promptsLibrary.copyName', { name }), description, colorIcon, folderId, fallbackModelInfo, entries })
    if (cloned.isErr)
      return showError(text('cloneError'))
    showSuccess(text('cloned'))
    // The id exists in a successful result only, so this must stay below the error return.
    open(cloned.value.id)
  }

  async function exportTurnstiles(ids: string[]): Promise<void> {
    // The active workspace is read right after this and taken as present, so the workspaces have
    // to be loaded by then.
    await workspaces.ensureLoaded()
    // The filter follows the order of the store, not that of `ids`, and passes over ids that the
    // store doesn't hold.
    const exported = await exportTurnstilesZip(store.turnstiles.filter(({ id }) => ids.includes(id)), workspaces.activeWorkspace!)
    if (exported.isErr) {
      logError('Failed to export turnstiles', exported.error)
      return showError(text('exportError'))
    }
    downloadBlobAsFile(exported.value.archive, TURNSTILES_ARCHIVE)
    // An export can succeed and still lack something; what is missing goes along with the notice.
    tellExported(text('exported', 1, { fileName: TURNSTILES_ARCHIVE }), exported.value.missing)
  }

  async function toggleDefaultFolder(id: string): Promise<void> {
    // With `a` as the default, toggling `a` stores null and so leaves no default, while toggling
    // `b` makes `b` the default. Success gives no notice; the menu shows it by its star the next
    // time it is built.
    if ((await folders.setDefaultTurnstileFolder(folders.defaultFolderId === id ? null : id)).isErr)
      showError(text('defaultFolderError'))
  }

  // `more` is spread last, so it can add a colour or a disabled state and could even replace the
  // label.
  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: text(key),
    icon,
    // Calls without arguments and drops the result, so nothing from the menu's click reaches the
    // action and the menu doesn't wait for a promise.
    command: () => void command(),
    ...more,
  })
  const newFolder = () => item('newFolder', 'tabler:folder-plus', () => editFolder())

  return {
    deleteTurnstiles,
    exportTurnstiles,
    moveTurnstiles,
    // Moving is offered only if there are at least two folders. The list leaves out the present
    // one: for a turnstile in `b`, the folders `a`, `b` and `c` give `a` and `c`.
    turnstileMenu: (turnstile: TurnstileRow): MenuItem[] => [
      item('clone', 'tabler:copy', () => clone(turnstile)),
      item('export', 'tabler:share-2', () => exportTurnstiles([turnstile.id])),
      {
        label: text('moveTo'),
        icon: 'tabler:folder-symlink',
        visible: folders.folders.length > 1,
        items: folders.folders.filter(({ id }) => id !== turnstile.folderId).map(folder => ({
          label: folderName(folder),
          icon: 'tabler:folder',
          command: () => void moveTurnstiles([turnstile.id], folder.id),
        })),
      },
      { separator: true },
      item('delete', 'tabler:trash', () => deleteTurnstiles([turnstile.id]), { color: 'error' }),
    ],
    newTurnstile: (): MenuItem => item('newTurnstile', 'tabler:plus', () => create()),
    folderMenu(folder: TurnstileFolderRow): MenuItem[] {
      const { id } = folder
      const isDefault = folders.defaultFolderId === id
      // Fixed when the menu is built: the bulk deletion takes just these ids, even if a turnstile
      // joins the folder while the menu is open. An empty folder disables that item.
      const held = store.turnstiles.filter(({ folderId }) => folderId === id).map(turnstile => turnstile.id)
      return [
        item('newTurnstile', 'tabler:plus', () => create(id)),
        newFolder(),
        item(isDefault ? 'unsetDefaultFolder' : 'setDefaultFolder', isDefault ? 'tabler:star-filled' : 'tabler:star', () => toggleDefaultFolder(id)),
        item('editFolder', 'tabler:pencil', () => editFolder(folder)),
        item('importFile', 'tabler:file-import', () => chooseImport(id)),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deleteTurnstiles(held, true), { color: 'error', disabled: held.length === 0 }),
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    // Unlike in the folder's menu, the import gets no folder id here. The export uses the
    // selection that was passed in, and is disabled when that is empty.
    libraryMenu: (selectedIds: string[]): MenuItem[] => [
      newFolder(),
      { separator: true },
      item('importFile', 'tabler:file-import', () => chooseImport()),
      item('exportSelected', 'tabler:share-2', () => exportTurnstiles(selectedIds), { disabled: selectedIds.length === 0 }),
    ],
  }
}

export type TurnstileActions = ReturnType<typeof useTurnstileActions>
