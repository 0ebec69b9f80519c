import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import { useEventListener } from '@vueuse/core'
import { readonly, ref } from 'vue'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { isValidBinding, normalizeLatinKeyEvent } from '#ui/core/typing/keyBinding.ts'

interface RecorderOptions {
  onRecorded: (binding: KeyBinding) => void
  /** Backspace or Delete: no keys any more. */
  onCleared: () => void
  onCancel: () => void
}

const isAlone = ({ ctrlKey, altKey, metaKey }: KeyboardEvent) => !ctrlKey && !altKey && !metaKey

/** Tab leads to the buttons beside, which are pressed as ever. */
function isForButtons(event: KeyboardEvent) {
  return isAlone(event) && (event.key === 'Tab' || (['Enter', ' '].includes(event.key) && (event.target as Element).closest('button') !== null))
}

/** Keys for typing cannot be shortcuts. The Windows key belongs to the system. */
const isFree = (event: KeyboardEvent) => /^F\d/.test(event.key) || (!isAlone(event) && (isMacPlatform || !event.metaKey))

/** Takes the next key combination that can be a shortcut; Escape gives up. Nothing else hears the keys meanwhile. */
export function useKeyBindingRecorder({ onRecorded, onCleared, onCancel }: RecorderOptions) {
  const isRecording = ref(false)

  function swallow(event: KeyboardEvent): boolean {
    if (!isRecording.value || isForButtons(event))
      return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  useEventListener(document, 'keyup', swallow, { capture: true })
  useEventListener(document, 'keydown', (event) => {
    if (!swallow(event))
      return
    const binding = normalizeLatinKeyEvent(event)
    const isEscape = event.key === 'Escape'
    const isClearing = isAlone(event) && ['Backspace', 'Delete'].includes(event.key)
    if (!isEscape && !isClearing && !(isFree(event) && isValidBinding(binding)))
      return
    isRecording.value = false
    if (isEscape)
      onCancel()
    else if (isClearing)
      onCleared()
    else
      onRecorded(binding)
  }, { capture: true })

  return {
    isRecording: readonly(isRecording),
    startRecording: () => { isRecording.value = true },
    stopRecording: () => { isRecording.value = false },
  }
}
