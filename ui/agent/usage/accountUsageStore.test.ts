/*
 * Drives the account usage store against a stubbed desktopApi, and checks both what it shows and
 * how often it asks.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { computed } from 'vue'
import { useAccountUsageStore } from './accountUsageStore.ts'

it('shows what is left of a subscription, and goes on doing so while its service is overloaded', async () => {
  setActivePinia(createPinia())
  const sendAndReceive = vi.fn()
  vi.stubGlobal('desktopApi', { sendAndReceive })
  const store = useAccountUsageStore()
  const shown = computed(() => store.usageOf('codex')?.status?.usageWindows.map(({ utilization }) => utilization))

  // The current time makes this answer fresh, so the second, unforced fetch below sends nothing.
  const fetchedAt = Date.now()
  sendAndReceive.mockResolvedValueOnce({ status: 200, data: { account: { plan: 'Plus' }, usageWindows: [{ utilization: 43 }], fetchedAt } })
  const fetching = store.fetchUsage('codex')
  // The entry exists already, but has no status until the answer is in.
  expect(shown.value).toBeUndefined()
  await fetching
  await store.fetchUsage('codex')
  expect(shown.value).toEqual([43])

  // An overloaded service answers without windows: the error shows, while the plan and the 43
  // stay.
  sendAndReceive.mockResolvedValueOnce({ status: 429, message: 'Too many requests', data: { account: { plan: null }, usageWindows: [], fetchedAt } })
  await store.fetchUsage('codex', { force: true })
  expect(store.usageOf('codex')).toMatchObject({ error: 'Too many requests', status: { account: { plan: 'Plus' } } })
  expect(shown.value).toEqual([43])

  // The count stays at two, the first fetch and the forced one, so this call returned before
  // sending.
  await store.fetchUsage('claude')
  expect(sendAndReceive).toHaveBeenCalledTimes(2)
})
