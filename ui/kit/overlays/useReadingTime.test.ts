// @vitest-environment happy-dom
import type { SetupContext } from 'vue'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h } from 'vue'
import ConfirmDelete from '../studio/ConfirmDelete.vue'
import ConfirmDialog from './ConfirmDialog.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The stub for `Modal` draws its footer in place, so that the dialog's buttons can be found in the
 * mounted wrapper.
 */
const global = {
  mocks: { $t: String },
  directives: { hint: {} },
  stubs: { Modal: { setup: (_: object, { slots }: SetupContext) => () => h('div', slots.footer?.()) }, Button: { template: '<button />' } },
}

it('a question hears no Enter before it can have been read, and then the next one', async () => {
  // An element takes the focus only while it is in the document, hence `attachTo`.
  const accept = mount(ConfirmDialog, { props: { header: 'Delete it?', acceptLabel: 'Delete' }, global, attachTo: document.body }).findAll('button').at(-1)!.element
  accept.focus()
  /** Whether the key presses the button. */
  const press = (key: string) => accept.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  // `dispatchEvent` returns false when a listener has prevented the default of a cancelable event.
  expect(press('Enter')).toBe(false)
  // The time in a hidden window does not count.
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  await vi.advanceTimersByTimeAsync(1000)
  isHidden.mockRestore()
  // Four steps of 100 fall short of the 500 needed; the next 100 complete them. The hidden second
  // before added nothing.
  await vi.advanceTimersByTimeAsync(400)
  expect([press('Enter'), document.activeElement === accept]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(100)
  expect(press('Enter')).toBe(true)
})

// `detail` is the click count: browsers report 0 for a click made with a key. A pause of 200 holds
// two counting steps, one of 600 more than the five needed.
it.each([
  ['not by two quick presses of a key', 0, 200, 0],
  ['by a key that is pressed again once the question can have been read', 0, 600, 1],
  ['by two clicks', 1, 200, 1],
])('a bin deletes %s', async (_, detail, pause, times) => {
  const bin = mount(ConfirmDelete, { global })
  const press = () => bin.find('button').element.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  await vi.advanceTimersByTimeAsync(1000)
  press()
  await vi.advanceTimersByTimeAsync(pause)
  press()
  // `emitted` gives undefined for an event that never came, so an empty list stands in for it.
  expect(bin.emitted('confirmed') ?? []).toHaveLength(times)
})
