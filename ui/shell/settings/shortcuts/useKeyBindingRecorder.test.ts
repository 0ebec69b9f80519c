/*
 * Plays one long session of key presses against the recorder: refused keys, a recorded shortcut,
 * clearing, keys meant for a button, and cancelling. The steps build on each other, since the
 * recorded list and the call counts carry over.
 */
import { afterEach, expect, it, vi } from 'vitest'
// @vitest-environment happy-dom
import { effectScope } from 'vue'
import { formatShortcutBinding } from '#ui/core/typing/keyBinding.ts'
import { useKeyBindingRecorder } from './useKeyBindingRecorder.ts'

const scope = effectScope()
// Stopping the scope also removes the recorder's key listeners from the document.
afterEach(() => scope.stop())

it('takes the first keys that can be a shortcut, and lets nothing else hear them', () => {
  const recorded: string[] = []
  const heard = vi.fn()
  const onCancel = vi.fn()
  const onCleared = vi.fn()
  // Listens on the window, which a bubbling event reaches after the document, so it hears a key
  // only if the recorder lets it through.
  window.addEventListener('keydown', heard)
  const { startRecording, isRecording } = scope.run(() => useKeyBindingRecorder({ onRecorded: binding => recorded.push(formatShortcutBinding(binding)), onCleared, onCancel }))!
  const press = (key: string, modifiers: KeyboardEventInit = {}, target: Element = document.body) => target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...modifiers }))

  startRecording()
  press('Shift', { shiftKey: true })
  // These keys are for typing, and the system has those with the Win key.
  for (const key of ['a', 'A', 'Enter', ' ', 'Home'])
    press(key, { shiftKey: key === 'A' })
  press('v', { metaKey: true })
  expect([recorded, isRecording.value]).toEqual([[], true])
  // On a Cyrillic layout the physical key counts: "л" with the code KeyK is recorded as Ctrl+K.
  // splice(0) empties the list for the next step.
  press('л', { ctrlKey: true, code: 'KeyK' })
  expect(recorded.splice(0)).toEqual(['Ctrl+K'])

  startRecording()
  press('Backspace')
  expect([recorded, isRecording.value, onCleared.mock.calls.length]).toEqual([[], false, 1])

  startRecording()
  expect(heard).not.toHaveBeenCalled()
  // The user goes on to a button beside the recorder, and presses it.
  press('Tab')
  const button = document.body.appendChild(document.createElement('button'))
  press('Enter', {}, button)
  // Both Tab and Enter on the button were heard, and recording goes on.
  expect([heard.mock.calls.length, isRecording.value]).toEqual([2, true])
  heard.mockClear()
  press('F5')
  expect(recorded).toEqual(['F5'])
  expect(heard).not.toHaveBeenCalled()

  // F5 ended the recording, so a plain letter passes again.
  press('a')
  expect(heard).toHaveBeenCalledTimes(1)
  startRecording()
  // Escape cancels even with Ctrl held. The one recorded entry is still F5.
  press('Escape', { ctrlKey: true })
  expect([recorded.length, isRecording.value, onCancel.mock.calls.length]).toEqual([1, false, 1])
})
