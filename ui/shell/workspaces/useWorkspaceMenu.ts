/*
 * Builds the entries that a menu offers for one workspace, and those that add another. It only
 * wires things together: each entry hands its work to the switch, the deletion, the form dialog,
 * the transfer or the lock, and the stores supply what decides about disabled entries. Commands
 * start async work with `void`, so the menu does not wait for it.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useWorkspaceDeletion } from '../sidebar/useWorkspaceDeletion.ts'
import { useWorkspaceSwitch } from '../sidebar/useWorkspaceSwitch.ts'
import { useWorkspaceLockDialogs, workspaceLockMenuItems } from './useWorkspaceLockDialogs.ts'
import { downloadWorkspace, isWorkspaceImportVisible } from './workspaceTransfer.ts'

/** What can be done with workspaces, for every menu that lists them. Components with this menu also show the dialogs of `lock`. */
export function useWorkspaceMenu() {
  const workspaces = useWorkspacesStore()
  const { showWorkspaceFormDialog } = useUiFlags()
  const { switchToWorkspace } = useWorkspaceSwitch()
  const { confirmDeletion } = useWorkspaceDeletion()
  // This one object serves the menu entries and is also returned as `lock`; a component that made
  // its own would show dialogs which these entries never open.
  const lock = useWorkspaceLockDialogs()
  const lockStore = useWorkspaceLockStore()

  const isActive = ({ id }: WorkspaceRow): boolean => id === workspaces.activeWorkspace?.id

  // Here `disabled` is a plain value, so the list has to be built again after a switch or a lock.
  // Lock entries appear only for the open workspace, the default workspace gets no deletion, and
  // export is barred only for the open workspace while it is locked.
  const actionsOf = (workspace: WorkspaceRow): MenuItem[] => [
    { label: t('workspaces.switchWorkspace'), icon: 'tabler:status-change', disabled: isActive(workspace), command: () => void switchToWorkspace(workspace) },
    { separator: true },
    { label: t('dotted', { label: t('edit') }), icon: 'tabler:edit', command: () => showWorkspaceFormDialog(workspace) },
    {
      label: t('workspaces.exportWorkspace.title'),
      icon: 'tabler:package-export',
      disabled: isActive(workspace) && lockStore.isWorkspaceLocked,
      command: () => void downloadWorkspace(workspace),
    },
    ...(isActive(workspace) ? [{ separator: true }, ...workspaceLockMenuItems(lock)] : []),
    ...(workspace.id === DEFAULT_VORN_WORKSPACE_ID
      ? []
      : [
          { separator: true },
          {
            label: t('dotted', { label: t('workspaces.deleteWorkspace') }),
            icon: 'tabler:trash',
            color: 'error' as const,
            command: () => void confirmDeletion(workspace),
          },
        ]),
  ]

  /** Entries that add a workspace. */
  const newItems = (): MenuItem[] => [
    { label: t('dotted', { label: t('workspaces.workspaceForm.newTitle') }), icon: 'tabler:plus', command: () => showWorkspaceFormDialog() },
    {
      label: t('dotted', { label: t('workspaces.importWorkspace.title') }),
      icon: 'tabler:package-import',
      disabled: lockStore.isWorkspaceLocked,
      command: () => void (isWorkspaceImportVisible.value = true),
    },
  ]

  return { lock, isActive, open: switchToWorkspace, actionsOf, newItems }
}
