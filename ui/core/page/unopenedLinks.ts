import { t } from '../i18n/i18n.ts'
import { useAppToast } from '../notices/toast.ts'
import { copyOrTell } from '../system/clipboard.ts'

function offerToCopy(summary: string, detail: string, label: string): void {
  useAppToast().add({ severity: 'warn', summary, detail, action: { label, run: () => void copyOrTell(detail) } })
}

/** A link or folder that the system cannot open is at least an address to copy. */
export function listenForUnopenedLinks(): void {
  globalThis.desktopApi?.on('linkNotOpened', (_, { address }) => offerToCopy(t('connection.linkNotOpened'), address, t('connection.copyLink')))
  globalThis.desktopApi?.on('pathNotShown', (_, { path }) => offerToCopy(t('connection.pathNotShown'), path, t('connection.copyPath')))
}
