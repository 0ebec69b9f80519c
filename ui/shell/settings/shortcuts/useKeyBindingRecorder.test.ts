import { afterEach, expect, it, vi } from 'vitest'
// @vitest-environment happy-dom
import { effectScope } from 'vue'
import { formatShortcutBinding } from '#ui/core/shortcuts/keyBinding.ts'
import { useKeyBindingRecorder } from './useKeyBindingRecorder.ts'

const scope = effectScope()
afterEach(() => scope.stop())

it('takes the first keys that can be a shortcut, and lets nothing else hear them', () => {
  const recorded: string[] = []
  const heard = vi.fn()
  const onCancel = vi.fn()
  window.addEventListener('keydown', heard)
  const { startRecording, isRecording } = scope.run(() => useKeyBindingRecorder({ onRecorded: binding => recorded.push(formatShortcutBinding(binding)), onCancel }))!
  const press = (key: string, modifiers: KeyboardEventInit = {}) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...modifiers }))

  startRecording()
  press('Shift', { shiftKey: true })
  press('a')
  expect([recorded, isRecording.value]).toEqual([[], true])
  press('F5')
  expect(recorded).toEqual(['F5'])
  expect(heard).not.toHaveBeenCalled()

  press('a')
  expect(heard).toHaveBeenCalledTimes(1)
  startRecording()
  press('Escape', { ctrlKey: true })
  expect([recorded.length, isRecording.value, onCancel.mock.calls.length]).toEqual([1, false, 1])
})
