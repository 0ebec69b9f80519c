/*
 * Supplies the studio's sidebar tree with menus and with the delete and move actions for user
 * personas and their folders. Menu commands open an editor, ask for confirmation or call one of
 * the two stores, and failures are told as toasts. Deleting items and deleting a folder share one
 * step, which also reports the deleted ids to the caller. No action for moving folders is
 * supplied, so the sidebar's drag code does not allow dragging them.
 */
import type { PersonaFolderRow, UserPersonaRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { EditedFolder, SidebarActions } from '../../studio/sidebarTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { usePersonaFoldersStore } from '../../library/personaFoldersStore.ts'
import { toggleDefaultUserPersona } from '../chat/splitUserPersona.ts'
import { useUserPersonasStore } from '../userPersonasStore.ts'

interface UserPersonaActionsOptions {
  /** The id "new" begins a new user persona in the given folder. */
  open: (id: string, folderId?: string) => unknown
  editFolder: (edited: EditedFolder) => unknown
  onDeleted: (ids: string[]) => unknown
}

/** What one does with user personas and their folders in the tree of the studio. */
export function useUserPersonaActions({ open, editFolder, onDeleted }: UserPersonaActionsOptions): SidebarActions {
  const store = useUserPersonasStore()
  const folders = usePersonaFoldersStore()
  const { confirmDelete } = useConfirmDialogs()
  const text = (key: string, values: Record<string, unknown> = {}, count = 1) => t(`userPersonas.tree.${key}`, values, count)

  // Deletes without asking and answers whether it worked. The error is told here but success by
  // the caller, because deleting a folder ends with a message of its own.
  async function remove(ids: string[]): Promise<boolean> {
    const deleted = await store.deleteUserPersonas(ids)
    if (deleted.isErr)
      tellError(text('deleteError'))
    else
      onDeleted(ids)
    return deleted.isOk
  }

  // Expects at least one id, since the message takes its name from the first. The folder menu
  // keeps to this by disabling its entry when the folder holds nothing.
  const deleteUserPersonas = (ids: string[]): Promise<void> => confirmDelete({
    header: text('deleteHeader', {}, ids.length),
    message: text('deleteMessage', { name: store.findLoaded(ids[0]!)?.name }, ids.length),
    names: ids.map(id => store.findLoaded(id)?.name),
    onConfirm: async () => await remove(ids) && tellDone(text('deleted', {}, ids.length)),
  })

  const heldBy = (folderId: string) => store.userPersonas.filter(persona => persona.folderId === folderId).map(({ id }) => id)

  const deleteFolder = ({ id, name }: PersonaFolderRow): Promise<void> => confirmDelete({
    header: text('deleteFolderHeader'),
    message: text('deleteFolderMessage', { name: folderName({ id, name }) }),
    async onConfirm() {
      // Read on confirmation and not when the menu was built, so it covers what the folder holds
      // by then.
      const held = heldBy(id)
      // When its user personas cannot be deleted, the folder stays, too.
      if (held.length && !await remove(held))
        return
      if ((await folders.deleteFolder(id)).isErr)
        return tellError(text('deleteFolderError'))
      tellDone(text('folderDeleted'))
    },
  })

  // Id, creation time and active version belong to the original and are left out; the other
  // fields, the folder among them, go into the copy.
  async function clone({ id, createdAt, activeVersionId, ...persona }: UserPersonaRow): Promise<void> {
    const cloned = await store.addUserPersona({ ...persona, name: text('copyName', { name: persona.name }) })
    if (cloned.isErr)
      return tellError(text('cloneError'))
    tellDone(text('cloned', { name: persona.name }))
    open(cloned.value.id)
  }

  async function toggleDefaultFolder(id: string): Promise<void> {
    // Choosing the present default again clears it: with "a" as default, toggling "a" stores null
    // and toggling "b" stores "b".
    if ((await folders.setDefaultUserPersonaFolder(folders.defaultUserFolderId === id ? null : id)).isErr)
      tellError(text('folderError'))
  }

  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: text(key),
    icon,
    command: () => void command(),
    ...more,
  })
  // The state picks text and icon: the key "Default" gives "unsetDefault" with a filled star for
  // the present default, else "setDefault" with an outlined one.
  const defaultItem = (isDefault: boolean, key: string, command: () => unknown) =>
    item(`${isDefault ? 'unset' : 'set'}${key}`, isDefault ? 'tabler:star-filled' : 'tabler:star', command)

  return {
    deleteItems: deleteUserPersonas,
    // An error ends in a toast and not in a rejection, so a drag that awaits the move still goes
    // on to its next step.
    async moveItems(ids, folderId) {
      if ((await store.moveUserPersonas(ids, folderId)).isErr)
        tellError(text('moveError'))
    },
    itemMenu(id) {
      const persona = store.findLoaded(id)
      return !persona
        ? []
        : [
            item('edit', 'tabler:pencil', () => open(id)),
            item('clone', 'tabler:copy', () => clone(persona)),
            defaultItem(store.defaultUserPersonaId === id, 'Default', () => toggleDefaultUserPersona(id)),
            { separator: true },
            item('delete', 'tabler:trash', () => deleteUserPersonas([id]), { color: 'error' }),
          ]
    },
    folderMenu(id) {
      const folder = folders.findFolder(id)
      if (!folder)
        return []
      // Taken when the menu is built. It decides both whether the entry is disabled and what that
      // entry deletes, while deleting the folder reads the list anew.
      const held = heldBy(id)
      return [
        { label: t('userPersonas.new'), icon: 'tabler:user-plus', command: () => void open('new', id) },
        item('newFolder', 'tabler:folder-plus', () => editFolder({})),
        defaultItem(folders.defaultUserFolderId === folder.id, 'DefaultFolder', () => toggleDefaultFolder(folder.id)),
        item('editFolder', 'tabler:pencil', () => editFolder({ folder })),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deleteUserPersonas(held), { color: 'error', disabled: held.length === 0 }),
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    treeMenu: () => [item('newFolder', 'tabler:folder-plus', () => editFolder({}))],
  }
}
