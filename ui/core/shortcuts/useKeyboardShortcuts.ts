import type { KeyBinding } from './keyBinding.ts'
import type { ShortcutDefinition } from './shortcutRegistry.ts'
import { storeToRefs } from 'pinia'
import { getCurrentInstance, onMounted, onUnmounted } from 'vue'
import { createPlatformBinding } from './keyBinding.ts'
import { useKeyboardShortcutsStore } from './keyboardShortcutsStore.ts'

/** Shortcuts of a component: they go with it, and its context is the active one while it is shown. */
export function useKeyboardShortcuts({ context, autoCleanup = true }: { context?: string, autoCleanup?: boolean } = {}) {
  const store = useKeyboardShortcutsStore()
  const registered = new Set<string>()

  if (getCurrentInstance()) {
    onMounted(() => {
      if (context)
        store.setActiveContext(context)
    })
    onUnmounted(() => {
      if (autoCleanup)
        registered.forEach(id => store.unregister(id))
      if (context)
        store.setActiveContext()
    })
  }

  return {
    ...storeToRefs(store),
    register(definition: ShortcutDefinition) {
      const result = store.register(definition)
      if (result.isOk)
        registered.add(definition.id)
      return result
    },
    unregister(id: string) {
      registered.delete(id)
      return store.unregister(id)
    },
    updateBinding: (id: string, binding?: KeyBinding | null) => store.updateBinding(id, binding),
    getShortcut: store.getShortcut,
    /** Calls back whenever this shortcut fires, until the answer is called. */
    onTrigger: (id: string, callback: () => void) => store.onTrigger(({ shortcutId }) => {
      if (shortcutId === id)
        callback()
    }),
    createPlatformBinding,
  }
}
