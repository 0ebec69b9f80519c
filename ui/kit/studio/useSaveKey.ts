import { useEventListener } from '@vueuse/core'

/** Ctrl+S saves what the page edits, and never the page itself. */
export function useSaveKey(save: () => unknown): void {
  useEventListener(document, 'keydown', (event) => {
    // Dialogs have keys of their own.
    if (event.key.toLowerCase() !== 's' || !(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || event.defaultPrevented || (event.target as Element).closest?.('[role="dialog"][data-state]'))
      return
    event.preventDefault()
    void save()
  })
}
