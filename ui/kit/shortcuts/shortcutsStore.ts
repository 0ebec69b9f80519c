import { defineStore } from 'pinia'
import { ref } from 'vue'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { GLOBAL_TOGGLE } from './defaultShortcuts.ts'

const isOfDesktop = (id: string) => id === GLOBAL_TOGGLE || id.startsWith('workspace-git-diff.')

/** Shortcuts that this machine or build cannot follow. */
export const useShortcutsStore = defineStore('shortcutsStore', () => {
  /** Set by the local engines once they know the machine. */
  const canUseMLX = ref(false)
  return {
    canUseMLX,
    isShortcutDisabled: (id: string): boolean => (id === 'navigation.open-mlx-models' && !canUseMLX.value) || (isOfDesktop(id) && !isRunningAsApp),
  }
})
