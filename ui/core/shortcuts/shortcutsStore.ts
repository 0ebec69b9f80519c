import { defineStore } from 'pinia'
import { computed, ref } from 'vue'

/** Shortcuts whose target this machine does not have. */
export const useShortcutsStore = defineStore('shortcutsStore', () => {
  /** Set by the local engines once they know the machine. */
  const canUseMLX = ref(false)
  const disabledShortcutIds = computed(() => new Set(canUseMLX.value ? [] : ['navigation.open-mlx-models']))
  return { canUseMLX, disabledShortcutIds, isShortcutDisabled: (id: string) => disabledShortcutIds.value.has(id) }
})
