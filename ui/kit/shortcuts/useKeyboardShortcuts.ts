import { useKeyboardShortcutsStore } from './keyboardShortcutsStore.ts'

export function useKeyboardShortcuts() {
  const store = useKeyboardShortcutsStore()
  return {
    /** Calls back whenever this shortcut fires, until the answer is called. */
    onTrigger: (id: string, callback: () => void) => store.onTrigger(({ shortcutId }) => {
      if (shortcutId === id)
        callback()
    }),
  }
}
