/*
 * Checks what `installActivity` reports for a given download summary, and that an idle one gives
 * undefined. Each row is laid over an all-zero summary and served through a test room as the
 * answer of `localEngines`, so no engine is needed.
 */
import type { InstallSummary, LocalEngines } from './localEngines.ts'
import { afterEach, expect, it } from 'vitest'
import { openRoomForTest } from '#ui/core/room.ts'
import { installActivity } from './installActivity.ts'

/**
 * Each case replaces this with its own room's closer, so no room outlives its case.
 */
let close = () => {}
afterEach(() => close())

it.each<[string, Partial<InstallSummary>, object | undefined]>([
  ['nothing', {}, undefined],
  ['downloads to this machine', { local: 2 }, { count: 2, hasFailed: false, route: '/settings/local-models', parts: [{ count: 2 }] }],
  ['downloads to both', { local: 1, remote: 2, localFailed: 1 }, { count: 3, hasFailed: false, route: '/settings/model-providers', parts: [{ count: 2 }, { count: 1 }] }],
  ['only what has failed', { localFailed: 1 }, { count: 1, hasFailed: true, route: '/settings/local-models', parts: [{ count: 1 }] }],
])('tells of %s, and leads there', (_, summary, activity) => {
  const activeInstallSummary = () => ({ local: 0, remote: 0, localPercent: 0, remotePercent: 0, localFailed: 0, remoteFailed: 0, ...summary })
  close = openRoomForTest({ answers: { localEngines: () => ({ activeInstallSummary }) as LocalEngines } })
  // `toMatchObject` compares just the fields in the row.
  if (activity)
    expect(installActivity()).toMatchObject(activity)
  else
    expect(installActivity()).toBeUndefined()
})
