// @vitest-environment happy-dom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import DelayedSuspense from './DelayedSuspense.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The asynchronous setup keeps the surrounding suspense waiting until the given time has passed on
 * the fake clock.
 */
function contentAfter(time: number) {
  return defineComponent({
    async setup() {
      await new Promise(resolve => setTimeout(resolve, time))
      return () => 'content'
    },
  })
}

// The texts seen after 200, 400 and 600 ms. Content that is ready at 300 ms must appear without
// the fallback before it; slower content leaves the place empty until some time after 400 ms.
it.each([
  [300, ['', 'content', 'content']],
  [2000, ['', '', 'waiting']],
])('content that takes %i ms', async (time, expected) => {
  const wrapper = mount(DelayedSuspense, { slots: { default: () => h(contentAfter(time)), fallback: () => 'waiting' } })
  const seen: string[] = []
  for (const step of [200, 200, 200]) {
    await vi.advanceTimersByTimeAsync(step)
    await flushPromises()
    seen.push(wrapper.text())
  }
  expect(seen).toEqual(expected)
  await vi.advanceTimersByTimeAsync(2000)
  expect(wrapper.text()).toBe('content')
})
