/*
 * Checks on a faked clock that a pending jump expires.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { pendingChatNavigation, setChatNavigation } from './chatNavigation.ts'

afterEach(() => vi.useRealTimers())

it('gives up a jump to a message that never shows, so that the branch is the user\'s to choose again', () => {
  vi.useFakeTimers()
  setChatNavigation({ chatMessageToScrollTo: 'folded' })
  // This read also starts the wait, which counts from the first look and not from
  // `setChatNavigation`.
  expect(pendingChatNavigation()).toMatchObject({ chatMessageToScrollTo: 'folded' })
  vi.advanceTimersByTime(20_000)
  expect(pendingChatNavigation()).toBeUndefined()
})
