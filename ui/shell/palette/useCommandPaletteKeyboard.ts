import type { useCommandPaletteStore } from './commandPaletteStore.ts'
import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { latinKey } from '#ui/core/shortcuts/keyBinding.ts'

/** The keys that opened the palette may still be held for so long. */
const HELD_MS = 250

interface PaletteKeysOptions { palette: ReturnType<typeof useCommandPaletteStore>, drillOut: () => unknown }

/** Leads the palette by keys alone, before any control in it gets them. */
export function useCommandPaletteKeyboard({ palette, drillOut }: PaletteKeysOptions): void {
  let openedAt = 0
  watch(() => palette.isOpen, (isOpen) => { openedAt = isOpen ? performance.now() : 0 }, { immediate: true })

  function actionOf(event: KeyboardEvent): (() => unknown) | undefined {
    const { key, ctrlKey, metaKey, shiftKey, altKey, isComposing } = event
    if ((isMacPlatform ? metaKey : ctrlKey) && !shiftKey && !altKey && latinKey(event).toLowerCase() === 'k')
      return () => performance.now() - openedAt > HELD_MS && palette.close()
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
        return palette.canDrillOut && palette.query === '' ? drillOut : undefined
      case 'Enter':
        return isComposing ? undefined : () => palette.executeCommand()
      default:
        return undefined
    }
  }

  useEventListener(document, 'keyup', ({ ctrlKey, metaKey }) => {
    if (!ctrlKey && !metaKey)
      openedAt = 0
  }, { capture: true })
  useEventListener(document, 'keydown', (event) => {
    const action = palette.isOpen ? actionOf(event) : undefined
    if (!action)
      return
    event.preventDefault()
    event.stopPropagation()
    void action()
  }, { capture: true })
}
