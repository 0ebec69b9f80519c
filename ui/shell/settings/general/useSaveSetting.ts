import { t } from '#ui/core/i18n/i18n.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** Stores one preference, and tells the user when that fails; true when it is stored. */
export function useSaveSetting() {
  const settings = useSettingsStore()
  return async (key: string, value: string | boolean): Promise<boolean> => {
    const saved = await settings.setSetting(key, typeof value === 'string' ? value : value ? '1' : '0')
    if (saved.isErr)
      useAppToast().add({ severity: 'error', summary: t('settings.saveError'), detail: saved.error.message, life: 5000 })
    return saved.isOk
  }
}
