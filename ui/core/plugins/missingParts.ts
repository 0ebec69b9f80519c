import { t } from '#ui/core/i18n/i18n.ts'
import { mayLeavePage } from '#ui/core/jobs.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** Areas are loaded when they are first opened. A server with a newer build has the old ones no more. */
export function tellMissingParts(): void {
  window.addEventListener('vite:preloadError', () => useAppToast().add({
    severity: 'error',
    summary: t('connection.missingParts'),
    detail: t('connection.missingPartsDetail'),
    action: { label: t('applicationMenu.roles.reload'), run: async () => await mayLeavePage() && location.reload() },
  }))
}
