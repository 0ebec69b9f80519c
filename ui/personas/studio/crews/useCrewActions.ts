/*
 * Builds the actions and menus for crews and their folders in the studio's tree. Menu commands
 * start a chat, call the open and editFolder callbacks, or lead to a deletion that must be
 * confirmed first. The crews store carries out the changes, toasts tell how they went, and
 * onDeleted lets the caller react to crews that are gone.
 */
import type { CrewFolderRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { EditedFolder, SidebarActions } from '../sidebarTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useStartFeatureChat } from '#ui/kit/studio/useStartFeatureChat.ts'
import { useCrewsStore } from '../../library/crewsStore.ts'

interface CrewActionsOptions {
  /** The id "new" begins a new crew in the given folder. */
  open: (id: string, folderId?: string) => unknown
  /**
   * Gets an empty object for a new folder, and the row in folder for an existing one.
   */
  editFolder: (edited: EditedFolder) => unknown
  /**
   * Called only after a deletion has succeeded, also with the crews that a deleted folder held.
   */
  onDeleted: (ids: string[]) => unknown
}

/** What one does with crews and their folders in the tree of the studio. */
export function useCrewActions({ open, editFolder, onDeleted }: CrewActionsOptions): SidebarActions {
  const store = useCrewsStore()
  const { confirmDelete } = useConfirmDialogs()
  const { startFeatureChat } = useStartFeatureChat()
  const text = (key: string, values: Record<string, unknown> = {}, count = 1) => t(`personaStudio.crews.${key}`, values, count)
  const heldBy = (folderId: string) => store.crews.filter(crew => crew.folderId === folderId).map(({ id }) => id)

  // Serves one crew as well as many: the count picks the wording, and the message names the first.
  // The names are read before the dialog opens, while the store still has the crews.
  const deleteCrews = (ids: string[]): Promise<void> => confirmDelete({
    header: text('deleteHeader', {}, ids.length),
    message: text('deleteMessage', { name: store.findCrewById(ids[0]!)?.name }, ids.length),
    names: ids.map(id => store.findCrewById(id)?.name),
    async onConfirm() {
      if ((await store.deleteCrews(ids)).isErr)
        return tellError(text('deleteError'))
      tellDone(text('deleted', {}, ids.length))
      onDeleted(ids)
    },
  })

  const deleteFolder = ({ id, name }: CrewFolderRow): Promise<void> => confirmDelete({
    header: t('personaStudio.tree.deleteFolderHeader'),
    message: text('deleteFolderMessage', { name: folderName({ id, name }) }),
    async onConfirm() {
      // Must be read before the deletion, since the store may no longer link these crews to the
      // folder afterwards.
      const held = heldBy(id)
      if ((await store.deleteFolder(id)).isErr)
        return tellError(t('personaStudio.tree.deleteFolderError'))
      tellDone(t('personaStudio.tree.folderDeleted'))
      onDeleted(held)
    },
  })

  // Spreading more last lets a caller add a color or a disabled state, or replace a default.
  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: t(`personaStudio.tree.${key}`),
    icon,
    // The result is dropped, so a command's promise does not reach the menu.
    command: () => void command(),
    ...more,
  })
  const newFolder = () => item('newFolder', 'tabler:folder-plus', () => editFolder({}))

  return {
    deleteItems: deleteCrews,
    async moveItems(ids, folderId) {
      if ((await store.moveCrewsToFolder(ids, folderId)).isErr)
        tellError(text('moveError'))
    },
    itemMenu: id => [
      item('use', 'tabler:message-plus', () => startFeatureChat({ handoff: { conversationKind: 'crewMode', crewId: id } })),
      { label: t('crew.editCrew'), icon: 'tabler:pencil', command: () => void open(id) },
      { separator: true },
      item('delete', 'tabler:trash', () => deleteCrews([id]), { color: 'error' }),
    ],
    // A folder the store does not know gets an empty menu.
    folderMenu(id) {
      const folder = store.folders.find(folder => folder.id === id)
      if (!folder)
        return []
      // Fixed when the menu is built: deleteItems works on these ids, while deleteFolder reads the
      // folder's crews again once confirmed. An empty folder disables deleteItems.
      const held = heldBy(id)
      return [
        { label: t('crew.newCrew'), icon: 'tabler:plus', command: () => void open('new', id) },
        newFolder(),
        item('editFolder', 'tabler:pencil', () => editFolder({ folder })),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deleteCrews(held), { color: 'error', disabled: held.length === 0 }),
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    treeMenu: () => [newFolder()],
  }
}
