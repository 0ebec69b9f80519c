import type { useCommandPaletteStore } from './commandPaletteStore.ts'
import { useEventListener } from '@vueuse/core'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { latinKey } from '#ui/core/typing/keyBinding.ts'

/** A second Enter within this time still means the palette that the first one has closed, and sends no prompt. */
const SECOND_PRESS_MS = 500

interface PaletteKeysOptions { palette: ReturnType<typeof useCommandPaletteStore>, drillOut: () => unknown }

/** Leads the palette by keys alone, before any control in it gets them. */
export function useCommandPaletteKeyboard({ palette, drillOut }: PaletteKeysOptions): void {
  function actionOf(event: KeyboardEvent): (() => unknown) | undefined {
    const { key, ctrlKey, metaKey, shiftKey, altKey, isComposing, repeat } = event
    if ((isMacPlatform ? metaKey : ctrlKey) && !shiftKey && !altKey && latinKey(event).toLowerCase() === 'k')
      return palette.close
    switch (key) {
      case 'Escape':
        return palette.canDrillOut ? drillOut : palette.close
      case 'Tab':
        return shiftKey ? palette.selectPrevious : palette.selectNext
      case 'ArrowDown':
        return palette.selectNext
      case 'ArrowUp':
        return palette.selectPrevious
      case 'Backspace':
        return palette.canDrillOut && palette.query === '' && !repeat ? drillOut : undefined
      case 'Enter':
        return isComposing ? undefined : () => palette.executeCommand()
      default:
        return undefined
    }
  }

  /** When Enter was pressed for the palette. Any other key forgets it. */
  let enteredAt = -Infinity

  useEventListener(document, 'keydown', (event) => {
    const isSecondEnter = !palette.isOpen && event.key === 'Enter' && event.timeStamp - enteredAt < SECOND_PRESS_MS
    // The press that has opened the palette comes here, too, and may be Alt+Enter.
    const action = isSecondEnter ? () => {} : palette.isOpen && !event.defaultPrevented ? actionOf(event) : undefined
    enteredAt = action && event.key === 'Enter' ? event.timeStamp : -Infinity
    if (!action)
      return
    event.preventDefault()
    event.stopPropagation()
    void action()
  }, { capture: true })
}
