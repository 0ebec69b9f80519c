/*
 * Sums up a bulk install in one toast, whose severity, title and duration follow from the counts.
 */
import type { InstallCounts } from './skillReposStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

/** Tells how installing several skills has ended; `parts` say in words what went well. */
export function showInstallCounts({ imported, reimported, skipped, failures }: InstallCounts, parts: (string | false)[], stopped: string): void {
  const failed = Object.keys(failures).length
  const isGood = !skipped && !failed
  // Two failures and nothing installed is an error; with one skill imported besides, it is a
  // warning. Skipped skills also make it a warning, since the user stopped the job.
  const isInVain = failed > 0 && !skipped && imported + reimported === 0
  useAppToast().add({
    severity: isGood ? 'success' : isInVain ? 'error' : 'warn',
    summary: skipped ? stopped : t(isInVain ? 'error' : 'done'),
    detail: formatNotes([...parts, failed > 0 && t('skills.hub.failed', { count: failed }), skipped > 0 && t('skills.hub.skipped', { count: skipped })]),
    life: isGood ? 3000 : 5000,
  })
}
