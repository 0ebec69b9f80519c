/*
 * Checks after how much silence a turn that no prompt began counts as ended, on a faked clock.
 */
import type { SplitSession } from './splitSession.ts'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ref } from 'vue'
import { followUnaskedTurn } from './unaskedTurn.ts'

// The clock ticks each second and must pass the limit: 3000 ms ends at 4000, 60,000 at 61,000.
it.each([
  ['opencode', 5000, true],
  ['codex', 5000, false],
  ['codex', 62_000, true],
])('takes what %s does without a prompt for done after %i ms of silence: %s', async (agentId, silence, isDone) => {
  // Must precede the call below, which reads the time and starts its interval.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const session = { currentSession: ref({ id: 's', agentId }) } as unknown as SplitSession
  const ended = vi.fn()
  void followUnaskedTurn({ session, sessionId: 's', events: () => [], signal: new AbortController().signal }).work().then(ended)
  await vi.advanceTimersByTimeAsync(silence)
  expect(ended).toHaveBeenCalledTimes(isDone ? 1 : 0)
})
