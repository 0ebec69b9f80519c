// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useBackupInterval, useBackupReminder } from './useBackupReminder.ts'

const DAY = 86_400_000

// The clock starts at exactly day 1000, so the tests can write every time as a number of days. A
// fresh Pinia keeps the settings of one test out of the next.
beforeEach(() => {
  vi.useFakeTimers({ now: 1000 * DAY })
  setActivePinia(createPinia())
})
afterEach(() => vi.useRealTimers())

/**
 * The composable starts in onMounted and stops its timer in onUnmounted, so it needs a real
 * component around it. The two store methods are replaced so that a save lands in the store at
 * once and wakes the watchers.
 */
async function remind(details?: { backupInterval: number, lastActionTimeStamp: number }) {
  const settings = useSettingsStore()
  settings.ensureLoaded = async () => {}
  settings.saveDataBackupDetails = async details => (settings.dataBackupDetails = details) as never
  settings.dataBackupDetails = details && { hasBeenBackedUpOnce: true, ...details }
  let reminder!: ReturnType<typeof useBackupReminder>
  const wrapper = mount({
    setup() {
      reminder = useBackupReminder()
      return () => null
    },
  })
  // Advancing by nothing lets the awaits in onMounted finish, so the first schedule has run before
  // a test looks.
  await vi.advanceTimersByTimeAsync(0)
  return { settings, reminder, wrapper }
}

it('comes one interval after the last backup or after it was put off, also when that is long', async () => {
  const { settings, reminder, wrapper } = await remind()
  expect(settings.dataBackupDetails).toEqual({ backupInterval: DAY, hasBeenBackedUpOnce: false, lastActionTimeStamp: 1000 * DAY })
  await vi.advanceTimersByTimeAsync(DAY)
  expect(reminder.isDue.value).toBe(true)

  useBackupInterval().value = 40
  await reminder.dismiss()
  // Put off on day 1001 with 40 days to go, it is due on day 1041. That is more milliseconds than
  // one setTimeout can hold (about 24.8 days), so a plain timer would fire far too early.
  await vi.advanceTimersByTimeAsync(39 * DAY)
  expect(reminder.isDue.value).toBe(false)
  await vi.advanceTimersByTimeAsync(DAY)
  expect(reminder.isDue.value).toBe(true)

  useBackupInterval().value = 0
  await nextTick()
  expect(reminder.isDue.value).toBe(false)
  wrapper.unmount()
})

it('goes with a backup that was made elsewhere, and stays while one chooses how often it comes', async () => {
  // Due since day 999. With two days it is due on day 1000, which is now, so changing the interval
  // leaves it showing.
  const { settings, reminder, wrapper } = await remind({ backupInterval: DAY, lastActionTimeStamp: 998 * DAY })
  useBackupInterval().value = 2
  await nextTick()
  expect(reminder.isDue.value).toBe(true)
  settings.dataBackupDetails = { ...settings.dataBackupDetails!, lastActionTimeStamp: Date.now() }
  await nextTick()
  expect(reminder.isDue.value).toBe(false)
  await vi.advanceTimersByTimeAsync(2 * DAY)
  expect(reminder.isDue.value).toBe(true)
  wrapper.unmount()
})

it('counts the time that the computer slept', async () => {
  const { reminder, wrapper } = await remind()
  // Moves the clock without firing timers, as sleep does; one more minute must be enough to
  // notice.
  vi.setSystemTime(1001 * DAY)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reminder.isDue.value).toBe(true)
  wrapper.unmount()
})

it('does not wait for a time that a wrong clock has noted', async () => {
  const { settings, wrapper } = await remind({ backupInterval: 2 * DAY, lastActionTimeStamp: 5000 * DAY })
  expect(settings.dataBackupDetails).toEqual({ backupInterval: 2 * DAY, hasBeenBackedUpOnce: true, lastActionTimeStamp: 1000 * DAY })
  wrapper.unmount()
})

it('comes at once when it is late, and after the timer of a closed page no more', async () => {
  const { reminder, wrapper } = await remind({ backupInterval: 2 * DAY, lastActionTimeStamp: 997 * DAY })
  expect(reminder.isDue.value).toBe(true)
  wrapper.unmount()
  // This one still waits for day 1001 when its page closes, so a timer left behind would be
  // counted.
  const other = await remind({ backupInterval: DAY, lastActionTimeStamp: 1000 * DAY })
  other.wrapper.unmount()
  expect(vi.getTimerCount()).toBe(0)
})
