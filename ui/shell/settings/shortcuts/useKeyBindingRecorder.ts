import type { KeyBinding } from '#ui/core/shortcuts/keyBinding.ts'
import { useEventListener } from '@vueuse/core'
import { readonly, ref } from 'vue'
import { isValidBinding, normalizeKeyEvent } from '#ui/core/shortcuts/keyBinding.ts'

interface RecorderOptions {
  onRecorded: (binding: KeyBinding) => void
  onCancel: () => void
}

/** Takes the next key combination that can be a shortcut; Escape gives up. Nothing else hears the keys meanwhile. */
export function useKeyBindingRecorder({ onRecorded, onCancel }: RecorderOptions) {
  const isRecording = ref(false)

  function swallow(event: KeyboardEvent): boolean {
    if (!isRecording.value)
      return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  useEventListener(document, 'keyup', swallow, { capture: true })
  useEventListener(document, 'keydown', (event) => {
    if (!swallow(event))
      return
    const binding = normalizeKeyEvent(event)
    const isEscape = event.key === 'Escape'
    if (!isEscape && !isValidBinding(binding))
      return
    isRecording.value = false
    if (isEscape)
      onCancel()
    else
      onRecorded(binding)
  }, { capture: true })

  return {
    isRecording: readonly(isRecording),
    startRecording: () => { isRecording.value = true },
    stopRecording: () => { isRecording.value = false },
  }
}
