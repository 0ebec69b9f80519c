import type { Result } from '#ui/core/result.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { fetchConversationTextMessageById } from '#ui/data/conversations/messages.ts'

/** A full disk has room again once the user has made some. */
const RETRY_INTERVAL_MS = 10_000
const TOAST_LIFE_MS = 15_000

/** Stores what became of a reply, or what belongs to it. What cannot be stored now is told to the user and tried again; what is stored already may be stored again. */
export async function storeForReply(id: string, store: () => Promise<Result<unknown>>): Promise<void> {
  const isGone = async () => (await fetchConversationTextMessageById(id)).unwrap(row => !row, () => false)

  const stored = await store()
  if (stored.isOk || await isGone())
    return
  const reason = translateDesktopError(stored.error.message)
  useAppToast().add({ severity: 'error', summary: t('message.notStored.summary'), detail: t('message.notStored.detail', { reason }), life: TOAST_LIFE_MS })
  const forgetQuitting = onBeforeQuit(store)
  const retry = async (): Promise<unknown> => (await store()).isOk || await isGone() ? forgetQuitting() : setTimeout(retry, RETRY_INTERVAL_MS)
  setTimeout(retry, RETRY_INTERVAL_MS)
}
