export const BASE_LOCALE = 'en-US'
/** Looked up for keys that the current language lacks. */
export const FALLBACK_LOCALE = BASE_LOCALE
/** Shows every text as its key, for those who translate or build screens. */
export const DEVELOPER_LOCALE = 'x-keys'

/** The canonical form of a locale code, empty when the text holds none. */
export function normalizeLocaleCode(text: string): string {
  try {
    return Intl.getCanonicalLocales(text.trim().replaceAll('_', '-'))[0] ?? ''
  }
  catch {
    return ''
  }
}

export const isBaseLocale = (code: string): boolean => normalizeLocaleCode(code) === BASE_LOCALE
export const localeFileName = (code: string): string => `${normalizeLocaleCode(code) || code}.json`
