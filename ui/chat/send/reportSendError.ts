import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

const TOAST_LIFE_MS = 5000
/** For a prompt that was not answered: long enough to be seen by someone who looked away while they waited. */
export const SEND_ERROR_LIFE_MS = 15_000

const reported = new WeakSet<Error>()

/** For an error that its message shows already: where the split's text field is in sight, the message is, too. Whoever is elsewhere, or sees another split in a narrow window, is still to be told. */
export function markAsTold(error: Error, chatSplitId: string): void {
  if (document.getElementById(chatSplitId)?.checkVisibility())
    reported.add(error)
}

/** What the user has stopped has not failed. */
export const isAborted = (error?: Error | string): boolean => error instanceof Error && error.name === 'AbortError'

/** Tells the user that a prompt failed. One error is told once, however many steps report it. */
export function reportSendError(error?: Error | string, life = TOAST_LIFE_MS): void {
  if (isAborted(error))
    return
  if (error instanceof Error) {
    if (reported.has(error))
      return
    reported.add(error)
  }
  if (error)
    logError('Failed to send message', error)
  const message = typeof error === 'string' ? error : error?.message
  useAppToast().add({
    severity: 'error',
    summary: t('conversation.sendErrorMessage.summary'),
    detail: message || t('conversation.sendErrorMessage.detail'),
    life,
  })
}

/** Tells the user that a reply could not be continued: most often the conversation has outgrown the model. */
export function reportContinueError(error?: Error): void {
  const isTold = isAborted(error) || (error && reported.has(error))
  if (isTold || !error?.message.includes('context'))
    return reportSendError(error)
  useAppToast().add({ severity: 'warn', summary: t('conversation.contextSizeError.summary'), detail: t('conversation.contextSizeError.detail'), life: 8000 })
}
