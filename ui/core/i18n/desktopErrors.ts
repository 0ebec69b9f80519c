import texts from '#locales/en-US/desktopErrors.json'
import { t } from './i18n.ts'

const keys = new Map(Object.entries(texts).map(([key, text]) => [text, key]))

/** The desktop process says in English why something failed. What people meet most is translated, without the size that it may name. */
export function translateDesktopError(text: string): string {
  const key = keys.get(text.replace(/: [\d,]+ MB are needed$/, ''))
  return key ? t(`desktopErrors.${key}`) : text
}
