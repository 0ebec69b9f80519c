import { t } from '../i18n/i18n.ts'
import { formatList } from '../i18n/languageFormats.ts'
import { tellDone, useAppToast } from './toast.ts'

const MOST_NAMED = 5

/** Also of the files that an archive lacks, since they could not be read. */
export function tellExported(done: string, unreadable: readonly string[]): void {
  if (unreadable.length === 0)
    return tellDone(done)
  const files = [...unreadable.slice(0, MOST_NAMED), ...unreadable.length > MOST_NAMED ? ['…'] : []]
  useAppToast().add({ severity: 'warn', summary: done, detail: t('manageData.notAllExported', { files: formatList(files) }) })
}
