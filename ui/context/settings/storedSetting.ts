import type { Ref } from 'vue'
import { customRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** One preference for a control: shown at once, and back as it was when it cannot be stored. */
export function useStoredSetting(key: string, byDefault: string): Ref<string> {
  const settings = useSettingsStore()
  let current = byDefault
  let latest = 0
  return customRef((track, trigger) => {
    const show = (value: string) => {
      current = value
      trigger()
    }
    // A value that was set meanwhile is newer.
    void settings.findSetting(key, byDefault).then(stored => latest === 0 && show(stored))
    return {
      get() {
        track()
        return current
      },
      async set(value) {
        const before = current
        const own = ++latest
        show(value)
        const saved = await settings.setSetting(key, value)
        if (saved.isOk || own !== latest)
          return
        show(before)
        useAppToast().add({ severity: 'error', summary: t('studio3.context.settings.saveFailed'), detail: saved.error.message, life: 5000 })
      },
    }
  })
}
