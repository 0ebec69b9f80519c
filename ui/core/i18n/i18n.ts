import type { MessageTree } from './baseCatalogue.ts'
import { toRaw } from 'vue'
import { createI18n } from 'vue-i18n'
import { addTexts, baseCatalogue } from './baseCatalogue.ts'
import { BASE_LOCALE } from './localeCodes.ts'

/** The program's texts in the current language. Components use `$t`, scripts use `t`. */
export const i18n = createI18n({
  legacy: false,
  locale: BASE_LOCALE,
  fallbackLocale: BASE_LOCALE as string | false,
  // A text may be missing in a translation; the base language then serves.
  missingWarn: false,
  fallbackWarn: false,
  messages: { [BASE_LOCALE]: baseCatalogue },
  messageResolver: (messages, key) => findText(messages as MessageTree, key) ?? awaitText(messages, key),
})

let loading: Promise<void> | undefined
let isWhole = false

function findText(messages: MessageTree, key: string): string | null {
  let found: MessageTree[string] | undefined = messages
  for (const name of key.split('.'))
    found = typeof found === 'object' && Object.hasOwn(found, name) ? (found as MessageTree)[name] : undefined
  return typeof found === 'string' ? found : null
}

/** Nobody sees a key while its text is on the way. One that has no text shows as it is. */
function awaitText(messages: unknown, key: string): string | null {
  if (isWhole || toRaw(messages) !== baseCatalogue || !/^[\w-]+(?:\.[\w-]+)+$/.test(key))
    return null
  void loadAllTexts()
  return ''
}

/** For keys that were stored, or put together of parts: no loaded file may name them. */
export function loadAllTexts(): Promise<void> {
  loading ??= import('./wholeCatalogue.ts').then(({ wholeCatalogue }) => {
    addTexts(wholeCatalogue)
    isWhole = true
    // Redraws the screens that wait for a text.
    i18n.global.setLocaleMessage(BASE_LOCALE, { ...baseCatalogue })
  })
  return loading
}

type Values = Record<string, unknown>

/** The catalogue's own type is too large for the compiler to follow. */
const composer = i18n.global as unknown as { t: (key: string, values: Values, count?: number) => string }

/** The text of a key, with named values and, for texts such as "one | many", a count. */
export function t(key: string, values: Values = {}, count?: number): string {
  const named = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value ?? '']))
  return count === undefined ? composer.t(key, named) : composer.t(key, { count, ...named }, count)
}
