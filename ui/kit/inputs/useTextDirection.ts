import { computed, reactive, readonly } from 'vue'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** The direction of writing that the user has set. */
export function useTextDirection() {
  const settings = useSettingsStore()
  const isRTLEnabled = computed(() => settings.isRTLEnabled ?? false)
  const textDirection = computed(() => isRTLEnabled.value ? 'rtl' : 'ltr')
  return readonly(reactive({ isRTLEnabled, textDirection, directionClass: textDirection }))
}
