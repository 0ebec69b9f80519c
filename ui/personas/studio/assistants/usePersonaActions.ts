/*
 * Builds the menus of the persona tree and the handlers behind them. Each menu is put together
 * from the stores when it is asked for. Deletions wait for a confirm dialog, and a store change
 * that fails ends its action with an error toast. After a success, the callbacks let the caller
 * follow: open shows a clone, and onDeleted gets the ids of personas that are gone.
 */
import type { PersonaFolderRow, PersonaRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { EditedFolder, SidebarActions } from '../sidebarTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { foldersAbove } from '#ui/data/folderTree.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useStartFeatureChat } from '#ui/kit/studio/useStartFeatureChat.ts'
import { usePersonaFoldersStore } from '../../library/personaFoldersStore.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { usePersonaFiles } from './usePersonaFiles.ts'

interface PersonaActionsOptions {
  /** The id "new" begins a new persona in the given folder. */
  open: (id: string, folderId?: string) => unknown
  editFolder: (edited: EditedFolder) => unknown
  /**
   * Called only after a deletion has succeeded. For a folder it gets the ids of the personas that
   * were directly in it, which can be an empty list.
   */
  onDeleted: (ids: string[]) => unknown
}

/** What one does with personas and their folders in the tree of the studio. */
export function usePersonaActions({ open, editFolder, onDeleted }: PersonaActionsOptions): SidebarActions {
  const store = usePersonasStore()
  const folders = usePersonaFoldersStore()
  const { confirmDelete } = useConfirmDialogs()
  const { startFeatureChat } = useStartFeatureChat()
  const files = usePersonaFiles()
  // The count goes to t() as its own argument, so one key can serve both one and several items.
  const text = (key: string, values: Record<string, unknown> = {}, count = 1) => t(`personaStudio.tree.${key}`, values, count)

  // Looks at direct members only; personas in subfolders are not among them.
  const heldBy = (folderId: string) => store.personas.filter(persona => persona.folderId === folderId).map(({ id }) => id)

  // The message names just the first persona, while the list of names covers all that the store
  // still knows.
  const deletePersonas = (ids: string[]): Promise<void> => confirmDelete({
    header: text('deleteHeader', {}, ids.length),
    message: text('deleteMessage', { name: store.personas.find(({ id }) => id === ids[0])?.name }, ids.length),
    names: store.personas.filter(({ id }) => ids.includes(id)).map(({ name }) => name),
    async onConfirm() {
      if ((await store.deletePersonas(ids)).isErr)
        return tellError(text('deleteError', {}, ids.length))
      tellDone(text('deleted', {}, ids.length))
      onDeleted(ids)
    },
  })

  const deleteFolder = ({ id, name }: PersonaFolderRow): Promise<void> => confirmDelete({
    header: text('deleteFolderHeader'),
    message: text('deleteFolderMessage', { name: folderName({ id, name }) }),
    async onConfirm() {
      // Collected before the deletion, because afterwards the store may no longer link these
      // personas to the folder.
      const held = heldBy(id)
      if ((await folders.deleteFolder(id)).isErr)
        return tellError(text('deleteFolderError'))
      tellDone(text('folderDeleted'))
      onDeleted(held)
    },
  })

  async function clone(persona: PersonaRow): Promise<void> {
    const cloned = await store.clonePersona(persona)
    if (cloned.isErr)
      return tellError(text('cloneError'))
    tellDone(text('cloned', { name: persona.name }))
    open(cloned.value.id)
  }

  async function movePersonas(ids: string[], folderId: string): Promise<void> {
    // Drops unknown ids and personas that are already in the target. Of three ids with one already
    // there, two are moved and the toast counts two. If none are left, neither the store nor a
    // toast is bothered.
    const moving = ids.filter(id => store.personas.some(persona => persona.id === id && persona.folderId !== folderId))
    if (moving.length === 0)
      return
    if ((await store.bulkMovePersonas(moving, folderId)).isErr)
      return tellError(text('moveError', {}, moving.length))
    tellDone(text('moved', {}, moving.length))
  }

  /** A folder whose parent moves too stays in it. The first failure ends it. */
  async function moveFolders(ids: string[], parentId: string | null): Promise<void> {
    // The first one is the folder itself.
    const isBelowMoved = (folder: PersonaFolderRow) => foldersAbove(folder.id, folders.folders).slice(1).some(({ id }) => ids.includes(id))
    // If B lies in A and both are moved to C, only A gets a new parent and B comes along inside
    // it. Folders are moved one after another, so those moved before a failure keep their new
    // place.
    for (const folder of folders.folders.filter(({ id, folderParentId }) => ids.includes(id) && folderParentId !== parentId)) {
      const moved = isBelowMoved(folder) ? undefined : await folders.updateFolder(folder.id, { folderParentId: parentId })
      if (moved?.isErr)
        return tellError(moved.error.message)
    }
  }

  async function toggleDefaultFolder(id: string): Promise<void> {
    // Choosing the current default folder again passes null, which clears the default.
    if ((await folders.setDefaultPersonaFolder(folders.defaultFolderId === id ? null : id)).isErr)
      tellError(text('defaultFolderError'))
  }

  // What is in `more` is spread last, so it can override the label, icon or command.
  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: text(key),
    icon,
    // The promise is dropped so that the menu gets nothing to wait for; the actions tell their own
    // outcome.
    command: () => void command(),
    ...more,
  })
  const importItem = (folderId?: string) => item('import', 'tabler:file-import', () => files.chooseImport(folderId))

  return {
    deleteItems: deletePersonas,
    moveItems: movePersonas,
    moveFolders,
    exportItems: files.exportArchive,
    // An id without a persona, such as one just deleted, gives an empty menu.
    itemMenu(id) {
      const persona = store.personas.find(persona => persona.id === id)
      return !persona
        ? []
        : [
            item('use', 'tabler:message-plus', () => startFeatureChat({ handoff: { conversationKind: 'personaMode', personaId: id } })),
            item('clone', 'tabler:copy', () => clone(persona)),
            item('export', 'tabler:share-2', () => files.exportArchive([id])),
            item('exportPrompt', 'tabler:file-export', () => files.exportPrompt(persona)),
            { separator: true },
            item('delete', 'tabler:trash', () => deletePersonas([id]), { color: 'error' }),
          ]
    },
    folderMenu(id) {
      const folder = folders.findFolder(id)
      if (!folder)
        return []
      // Taken when the menu is built, so the delete item acts on the same list that decides
      // whether it is disabled.
      const held = heldBy(id)
      const isDefault = folders.defaultFolderId === folder.id
      return [
        { label: t('personaStudio.new'), icon: 'tabler:user-plus', command: () => void open('new', id) },
        item('newFolder', 'tabler:folder-plus', () => editFolder({ parentId: folder.id })),
        item('toTopLevel', 'tabler:folder-up', () => moveFolders([folder.id], null), { visible: Boolean(folder.folderParentId) }),
        item(isDefault ? 'unsetDefaultFolder' : 'setDefaultFolder', isDefault ? 'tabler:star-filled' : 'tabler:star', () => toggleDefaultFolder(folder.id)),
        item('editFolder', 'tabler:pencil', () => editFolder({ folder })),
        importItem(folder.id),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deletePersonas(held), { color: 'error', disabled: held.length === 0 }),
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    // Outside any folder no parent or folder id is passed on, to the folder editor or to the
    // import.
    treeMenu: () => [item('newFolder', 'tabler:folder-plus', () => editFolder({})), importItem()],
  }
}
