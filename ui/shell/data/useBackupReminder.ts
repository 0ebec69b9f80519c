import type { DataBackupDetails } from '#ui/data/settings/mirroredSettings.ts'
import { storeToRefs } from 'pinia'
import { computed, onMounted, onUnmounted, ref, watch } from 'vue'
import { afterTime } from '#ui/core/background/afterTime.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const DAY = 86_400_000
const DEFAULT_BACKUP_INTERVAL = DAY

/** Days between two reminders; 0 turns them off. */
export function useBackupInterval() {
  const settings = useSettingsStore()
  return computed({
    get: () => (settings.dataBackupDetails?.backupInterval ?? DEFAULT_BACKUP_INTERVAL) / DAY,
    set: days => void settings.saveDataBackupDetails({ hasBeenBackedUpOnce: false, ...settings.dataBackupDetails, backupInterval: days * DAY }),
  })
}

/** Tells when the next backup is due, counted from the last one or from the last time the user has put it off. */
export function useBackupReminder() {
  const settings = useSettingsStore()
  const { dataBackupDetails: details } = storeToRefs(settings)
  const isDue = ref(false)
  let stopWaiting = () => {}
  let isActive = false

  function schedule(): void {
    stopWaiting()
    if (!isActive)
      return
    const { backupInterval = DEFAULT_BACKUP_INTERVAL, lastActionTimeStamp = Date.now() } = details.value ?? {}
    const remaining = lastActionTimeStamp + backupInterval - Date.now()
    if (backupInterval <= 0)
      isDue.value = false
    else if (remaining <= 0)
      isDue.value = true
    else
      stopWaiting = afterTime(remaining, schedule)
  }

  const save = (values: Partial<DataBackupDetails>) =>
    settings.saveDataBackupDetails({
      hasBeenBackedUpOnce: false,
      ...details.value,
      backupInterval: details.value?.backupInterval ?? DEFAULT_BACKUP_INTERVAL,
      ...values,
    })

  async function dismiss(): Promise<void> {
    isDue.value = false
    await save({ lastActionTimeStamp: Date.now() })
  }

  watch(() => details.value?.backupInterval, schedule)
  // A backup may also have been made in the settings.
  watch(() => details.value?.lastActionTimeStamp, () => {
    isDue.value = false
    schedule()
  })
  onMounted(async () => {
    isActive = true
    await settings.ensureLoaded()
    // A time in the future was noted by a wrong clock.
    if (isActive && (!details.value || (details.value.lastActionTimeStamp ?? 0) > Date.now()))
      await save({ lastActionTimeStamp: Date.now() })
    schedule()
  })
  onUnmounted(() => {
    isActive = false
    stopWaiting()
  })

  return { isDue, hasBeenBackedUpOnce: computed(() => details.value?.hasBeenBackedUpOnce ?? false), dismiss }
}
