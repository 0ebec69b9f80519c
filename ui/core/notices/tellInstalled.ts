import { t } from '../i18n/i18n.ts'
import { formatNotes } from '../i18n/languageFormats.ts'
import { tellDone, tellError, useAppToast } from './toast.ts'

/** Tells how several installations went, in one toast: a second one would replace it. */
export function tellInstalled(installed: string | false, failed: string | false): void {
  if (installed && failed)
    useAppToast().add({ severity: 'warn', summary: t('done'), detail: formatNotes([installed, failed]), life: 5000 })
  else if (failed)
    tellError(failed)
  else if (installed)
    tellDone(installed)
}
