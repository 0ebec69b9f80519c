/*
 * Turns the user's wishes about the companion into calls of the pellore store and reports each
 * outcome in a toast. Text that was typed or pasted goes through parseConnectionUrl, then to an
 * attempt to connect, and is saved only if that succeeds. The toggle and the health check use what
 * the store already knows.
 */
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { withoutForeignVariables } from '#ui/data/environments/foreignVariables.ts'
import { companion, isCompanionDialogOpen } from '#ui/data/tools/companion.ts'
import { usePelloreStore } from '../servers/pelloreStore.ts'
import { parseConnectionUrl } from './connectionUrl.ts'

/** What connects and disconnects the web build, with a word on how it went. */
export function useCompanionConnection() {
  const pellore = usePelloreStore()
  const toast = useAppToast()
  const texts = 'remoteToolsConnector.connect'
  const fail = (detail: string) => tellError(detail, 8000)

  // Takes the attempt while it is still running, waits for it and passes on whether it went well.
  // The failure toast names this page's origin, not the error in the result.
  async function tell(connected: ReturnType<typeof pellore.tryConnect>): Promise<boolean> {
    const result = await connected
    if (result.isOk)
      tellDone(t(`${texts}.successMessage.detail`, { url: result.value.endpoint }), 5000)
    else
      fail(t(`${texts}.errorMessage.detail`, { origin: location.origin }))
    return result.isOk
  }

  /** With the text that the other program gave. */
  async function connectWith(url: string, { isSaving = true, commandPaths = companion.commandPaths } = {}): Promise<boolean> {
    const { baseURL: host, token } = parseConnectionUrl(url)
    if (!token) {
      fail(t(`${texts}.errorMessage.tokenMissing`))
      return false
    }
    const isConnected = await tell(pellore.tryConnect({ host, token, commandPaths }))
    // Saving comes last, so a text that does not connect leaves the saved details alone.
    if (isConnected && isSaving)
      await pellore.saveConnectionInfo({ host, token })
    return isConnected
  }

  async function toggleConnection(): Promise<void> {
    if (companion.isConnected) {
      pellore.disconnect()
      toast.add({ severity: 'info', summary: t('done'), detail: t('remoteToolsConnector.disconnect.successMessage.detail'), life: 3000 })
    }
    else if (companion.host && companion.token) {
      // Without arguments, since host and token are known. If either is empty, the dialog opens
      // instead.
      await tell(pellore.tryConnect())
    }
    else {
      isCompanionDialogOpen.value = true
    }
  }

  /** Nobody has seen the clipboard's text before it is used, so it gets none of the user's variables. */
  async function tryConnectWithClipboardEndpointInfo(): Promise<void> {
    // A refused or failed reading counts as empty text, which ends here without a toast. The
    // dialog closes only after a successful connection.
    const text = withoutForeignVariables(await navigator.clipboard.readText().catch(() => ''))
    if (text.trim() && await connectWith(text))
      isCompanionDialogOpen.value = false
  }

  async function forget(): Promise<void> {
    const forgotten = await pellore.forgetConnectionInfo()
    // Disconnects even if forgetting failed; only the toast depends on the outcome.
    pellore.disconnect()
    // The settings store has already reported a failure.
    if (forgotten.isOk)
      toast.add({ severity: 'info', summary: t('done'), detail: t(`${texts}.forgetSuccessMessage.detail`), life: 3000 })
  }

  return { connectWith, toggleConnection, tryConnectWithClipboardEndpointInfo, checkHealth: () => tell(pellore.checkConnectionHealth()), forget }
}
