import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** A link that the system cannot open is at least an address to copy. */
export function listenForUnopenedLinks(): void {
  globalThis.desktopApi?.on('linkNotOpened', (_, { address }) => useAppToast().add({
    severity: 'warn',
    summary: t('connection.linkNotOpened'),
    detail: address,
    action: { label: t('connection.copyLink'), run: () => void navigator.clipboard.writeText(address) },
  }))
}
