import type { Locale, Messages } from '@nuxt/ui'
import { computedAsync } from '@vueuse/core'
import { i18n } from './i18n.ts'
import { isBaseLocale, normalizeLocaleCode } from './localeCodes.ts'

/** The control kit's own words, such as "Close", in the program's language; nothing where it has no translation. */
export function useKitLocale() {
  return computedAsync(async (): Promise<Locale<Messages> | undefined> => {
    const code = normalizeLocaleCode(i18n.global.locale.value)
    if (isBaseLocale(code))
      return undefined
    const locales = Object.values(await import('@nuxt/ui/locale')) as Locale<Messages>[]
    return locales.find(locale => locale.code === code) ?? locales.find(locale => locale.code === code.split('-')[0])
  })
}
