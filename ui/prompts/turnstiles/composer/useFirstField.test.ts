// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { expect, it, onTestFinished, vi } from 'vitest'
import { h, nextTick, useTemplateRef } from 'vue'
import { useFirstField } from './useFirstField.ts'

// The clock is faked before mounting, so the half second advanced below also counts for the
// component.
it('takes the keyboard, but no Enter before the question can have been read', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const heard: string[] = []
  mount({
    setup() {
      useFirstField(useTemplateRef<HTMLElement>('form'))
      return () => h('form', { ref: 'form', onKeydown: ({ key }: KeyboardEvent) => heard.push(key) }, [h('button'), h('input')])
    },
  }, { attachTo: document.body })
  await nextTick()
  // The button comes first in the form, but the selector in `useFirstField` passes over it to the
  // input.
  const field = document.activeElement!
  expect(field.localName).toBe('input')
  /** Whether the key does what it does in a form. */
  const press = (key: string) => field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  // `dispatchEvent` returns false once a listener has called `preventDefault`, so false means that
  // Enter was held back.
  expect([press('Enter'), press('5')]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(500)
  expect(press('Enter')).toBe(true)
  // The first Enter is missing because it was stopped in the capture phase, before it could bubble
  // to the form's own handler.
  expect(heard).toEqual(['5', 'Enter'])
})
