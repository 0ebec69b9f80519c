import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useNotificationLogger } from '../notifications/notificationLogger.ts'

/** Tells the user when a database was replaced: what was written last may be in the copy alone. */
export function listenForReplacedDatabases(): void {
  globalThis.desktopApi?.on('workspaceStorage:dbReplaced', (_, { copy }) => {
    const [summary, detail] = [t('connection.dataReplaced'), t('connection.dataKept', { copy })]
    useAppToast().add({ severity: 'warn', summary, detail })
    void useNotificationLogger().exposeWarn({ message: `${summary}\n${detail}` })
  })
}
