import { useEventListener } from '@vueuse/core'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { latinKey } from '#ui/core/typing/keyBinding.ts'

/** Ctrl+S, on a Mac Cmd+S, saves what the page edits, and never the page itself. */
export function useSaveKey(save: () => unknown): void {
  useEventListener(document, 'keydown', (event) => {
    const isCommand = (isMacPlatform ? event.metaKey : event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey
    // In dialogs, Ctrl+S does not save the page.
    if (!isCommand || latinKey(event).toLowerCase() !== 's' || event.defaultPrevented || (event.target as Element).closest?.('[role="dialog"][data-state]'))
      return
    event.preventDefault()
    void save()
  })
}
