import texts from '#locales/en-US/desktopErrors.json'
import { t } from './i18n.ts'

const keys = new Map(Object.entries(texts).map(([key, text]) => [text, key]))

/**
 * The desktop process says in English why something failed. What people meet most is translated, without the size that
 * it may name. What somebody else has said stands behind a colon and stays.
 */
export function translateDesktopError(text: string): string {
  // A browser's own database says it in this way.
  if (text.includes('database or disk is full'))
    return t('desktopErrors.fullDisk')
  const [, said = '', details] = /^(.*?)(?:: (.*))?$/s.exec(text) ?? []
  const key = keys.get(said)
  if (!key)
    return text
  return details && !/^[\d,]+ MB are needed$/.test(details) ? t('labelled', { label: t(`desktopErrors.${key}`), value: details }) : t(`desktopErrors.${key}`)
}
