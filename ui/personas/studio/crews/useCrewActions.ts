import type { CrewRecord } from '#ui/data/personas/crews.ts'
import type { CrewFolderRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useStartFeatureChat } from '#ui/kit/studio/useStartFeatureChat.ts'
import { useCrewsStore } from '../../library/crewsStore.ts'
import { tellDone, tellError } from '../../toasts.ts'

interface CrewActionsOptions {
  create: (folderId?: string) => unknown
  /** Without a folder it is for a new one. */
  editFolder: (folder?: CrewFolderRow) => unknown
  onDeleted: (ids: string[]) => unknown
}

/** What one does with crews and their folders in the tree of the studio. */
export function useCrewActions({ create, editFolder, onDeleted }: CrewActionsOptions) {
  const store = useCrewsStore()
  const { confirmDelete } = useConfirmDialogs()
  const { startFeatureChat } = useStartFeatureChat()
  const text = (key: string, values: Record<string, unknown> = {}, count = 1) => t(`personaStudio.crews.${key}`, values, count)
  const heldBy = (folderId: string) => store.crews.filter(crew => crew.folderId === folderId).map(({ id }) => id)

  const deleteCrews = (ids: string[]): Promise<void> => confirmDelete({
    header: text('deleteHeader', {}, ids.length),
    message: text('deleteMessage', { name: store.findCrewById(ids[0]!)?.name }, ids.length),
    async onConfirm() {
      if ((await store.deleteCrews(ids)).isErr)
        return tellError(text('deleteError'))
      tellDone(text('deleted', {}, ids.length))
      onDeleted(ids)
    },
  })

  const deleteFolder = ({ id, name }: CrewFolderRow): Promise<void> => confirmDelete({
    header: t('personaStudio.tree.deleteFolderHeader'),
    message: text('deleteFolderMessage', { name }),
    async onConfirm() {
      const held = heldBy(id)
      if ((await store.deleteFolder(id)).isErr)
        return tellError(t('personaStudio.tree.deleteFolderError'))
      tellDone(t('personaStudio.tree.folderDeleted'))
      onDeleted(held)
    },
  })

  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({ label: t(`personaStudio.tree.${key}`), icon, command: () => void command(), ...more })
  const newFolder = () => item('newFolder', 'tabler:folder-plus', () => editFolder())

  return {
    deleteCrews,
    async moveCrews(ids: string[], folderId: string): Promise<void> {
      if ((await store.moveCrewsToFolder(ids, folderId)).isErr)
        tellError(text('moveError'))
    },
    crewMenu: ({ id }: CrewRecord): MenuItem[] => [
      item('use', 'tabler:message-plus', () => startFeatureChat({ handoff: { conversationKind: 'crewMode', crewId: id } })),
      { separator: true },
      item('delete', 'tabler:trash', () => deleteCrews([id]), { color: 'error' }),
    ],
    folderMenu(folder: CrewFolderRow): MenuItem[] {
      const held = heldBy(folder.id)
      return [
        { label: t('crew.newCrew'), icon: 'tabler:plus', command: () => void create(folder.id) },
        newFolder(),
        item('editFolder', 'tabler:pencil', () => editFolder(folder)),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deleteCrews(held), { color: 'error', disabled: held.length === 0 }),
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    treeMenu: (): MenuItem[] => [newFolder()],
  }
}
