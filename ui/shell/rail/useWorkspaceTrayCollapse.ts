import type { Ref } from 'vue'
import { onMounted, onScopeDispose } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useKeyboardShortcuts } from '#ui/kit/shortcuts/useKeyboardShortcuts.ts'

/** Whether the tray of workspaces shows. In spite of its name the stored value is "1" while it does. */
export function useWorkspaceTrayCollapse(): { isCollapsed: Ref<boolean>, toggleCollapsed: () => Promise<void> } {
  const settings = useSettingsStore()
  const lock = useWorkspaceLockStore()
  const isCollapsed = useKeyedState('workspace-tray-collapsed', () => false)

  async function toggleCollapsed(): Promise<void> {
    isCollapsed.value = !isCollapsed.value
    await settings.setSetting(SETTINGS_KEYS.WORKSPACE_TRAY_IS_COLLAPSED, isCollapsed.value ? '1' : '0', false)
  }

  onMounted(async () => isCollapsed.value = await settings.findSetting(SETTINGS_KEYS.WORKSPACE_TRAY_IS_COLLAPSED, '1') === '1')
  // A locked workspace hides the tray in any case.
  onScopeDispose(useKeyboardShortcuts().onTrigger('general.toggle-workspace', () => void (lock.isWorkspaceLocked || toggleCollapsed())))

  return { isCollapsed, toggleCollapsed }
}
