import texts from '#locales/en-US/desktopErrors.json'
import { t } from './i18n.ts'

const keys = new Map(Object.entries(texts).map(([key, text]) => [text, key]))

/** How a browser's own database and the system say that the disk is full. Linux has the same code for too many watched files. */
const FULL_DISK = /database or disk is full|^ENOSPC: no space/

function translate(text: string): string | undefined {
  if (FULL_DISK.test(text))
    return t('desktopErrors.fullDisk')
  const [, said = '', details] = /^(.*?)(?:: (.*))?$/s.exec(text) ?? []
  const key = keys.get(said)
  if (!key)
    return undefined
  return details && !/^[\d,]+ MB are needed$/.test(details) ? t('labelled', { label: t(`desktopErrors.${key}`), value: details }) : t(`desktopErrors.${key}`)
}

/**
 * The desktop process says in English why something failed. What people meet most is translated, without the size that
 * it may name. What somebody else has said stands behind a colon and stays.
 */
export const translateDesktopError = (text: string): string => translate(text) ?? text

/** The reason where people know it, else the given text: that one may blame a file when the disk is full. */
export const reasonOr = ({ message }: Error, otherwise: string): string => translate(message) ?? otherwise
