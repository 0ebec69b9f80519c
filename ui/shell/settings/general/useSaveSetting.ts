import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** Stores one preference; true when it is stored. */
export function useSaveSetting() {
  const settings = useSettingsStore()
  return async (key: string, value: string | boolean): Promise<boolean> =>
    (await settings.setSetting(key, typeof value === 'string' ? value : value ? '1' : '0')).isOk
}
