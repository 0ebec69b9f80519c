import { useLocalStorage } from '@vueuse/core'
import { storeToRefs } from 'pinia'
import { watch } from 'vue'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'

/** Zen and focus mode put the sidebar away; the end of focus mode brings it back if it was there. */
export function useSidebarInModes() {
  const appearance = useAppearanceStore()
  const { isZenMode, isFocusMode } = storeToRefs(appearance)
  const { isCollapsed, hideMobileOverlay } = useShellSidebar()
  // Stored, as the mode itself is: a visit to the settings or a restart must not lose it.
  const stateBeforeFocus = useLocalStorage<'collapsed' | 'shown' | ''>('shell-sidebar-before-focus', '')

  watch(isZenMode, (isOn) => {
    if (isOn)
      hideMobileOverlay()
  }, { immediate: true })

  watch(isFocusMode, (isOn) => {
    if (isOn) {
      stateBeforeFocus.value ||= isCollapsed.value ? 'collapsed' : 'shown'
      isCollapsed.value = true
      hideMobileOverlay()
    }
    else if (stateBeforeFocus.value) {
      isCollapsed.value = stateBeforeFocus.value === 'collapsed'
      stateBeforeFocus.value = ''
    }
  }, { immediate: true })

  async function leaveZenMode(): Promise<void> {
    isCollapsed.value = false
    await appearance.switchToNormalMode()
  }

  return { leaveZenMode }
}
