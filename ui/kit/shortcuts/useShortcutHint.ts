/*
 * Builds a label that names the keys in force for a shortcut, looked up by id in the store.
 */
import type { ComputedRef, MaybeRefOrGetter } from 'vue'
import { computed, toValue } from 'vue'
import { formatShortcutBinding } from '#ui/core/typing/keyBinding.ts'
import { useKeyboardShortcutsStore } from './keyboardShortcutsStore.ts'

/** A control's label with the keys that do the same: "Search (Ctrl+K)". */
export function useShortcutHint(shortcutId: string, label: MaybeRefOrGetter<string>): ComputedRef<string> {
  const store = useKeyboardShortcutsStore()
  return computed(() => {
    const binding = store.shortcuts.find(({ id }) => id === shortcutId)?.binding
    // An unknown id and a shortcut without keys both give the bare label, without brackets.
    return binding ? `${toValue(label)} (${formatShortcutBinding(binding)})` : toValue(label)
  })
}
