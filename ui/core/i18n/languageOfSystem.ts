import { BASE_LOCALE } from './localeCodes.ts'
import { builtInLocales } from './localeFiles.ts'

/** Swiss and Austrian readers share a language, readers in Taipei and Beijing do not. */
function writingOf(code: string): string {
  const { language, script } = new Intl.Locale(code).maximize()
  return `${language}-${script}`
}

/** The first of the system's languages that the program speaks. */
export function languageOfSystem(wanted: readonly string[] = navigator.languages): string {
  const known = [BASE_LOCALE, ...builtInLocales()]
  return wanted.map(code => known.find(other => writingOf(other) === writingOf(code))).find(Boolean) ?? BASE_LOCALE
}
