import { mayLeavePage } from '../background/jobs.ts'
import { t } from '../i18n/i18n.ts'
import { useAppToast } from '../notices/toast.ts'
import { useAppRefresh } from './useAppRefresh.ts'

/** Knows a missing file by the browsers' messages: the event also comes when a function fails that was called right behind its import. */
const isMissing = ({ payload }: { payload?: Error }) => /dynamically imported module|module script failed|preload CSS/i.test(payload?.message ?? '')

/** Areas are loaded when they are first opened. A server with a newer build has the old ones no more. */
export function tellMissingParts(): void {
  window.addEventListener('vite:preloadError', event => isMissing(event) && useAppToast().add({
    severity: 'error',
    summary: t('connection.missingParts'),
    detail: t('connection.missingPartsDetail'),
    action: { label: t('applicationMenu.roles.reload'), run: async () => await mayLeavePage() && useAppRefresh().refresh() },
  }))
}
