import { createI18n } from 'vue-i18n'
import { baseCatalogue } from './baseCatalogue.ts'
import { BASE_LOCALE } from './localeCodes.ts'

/** The program's texts in the current language. Components use `$t`, scripts use `t`. */
export const i18n = createI18n({
  legacy: false,
  locale: BASE_LOCALE,
  fallbackLocale: BASE_LOCALE as string | false,
  // A text may be missing in a translation; the base language then serves.
  missingWarn: false,
  fallbackWarn: false,
  messages: { [BASE_LOCALE]: baseCatalogue as never },
})

type Values = Record<string, unknown>

/** The catalogue's own type is too large for the compiler to follow. */
const composer = i18n.global as unknown as { t: (key: string, values: Values, count?: number) => string }

/** The text of a key, with named values and, for texts such as "one | many", a count. */
export function t(key: string, values: Values = {}, count?: number): string {
  const named = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value ?? '']))
  return count === undefined ? composer.t(key, named) : composer.t(key, { count, ...named }, count)
}
