/*
 * Words questions and failure toasts for the sidebar's conversation actions.
 */
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

/** A question that says which thing it means. */
export const withTitle = (title: string, text: string) => `${title}\n\n${text}`

export function tellFailure(name: string, error: unknown): void {
  // A thrown value need not be an Error; a string 'offline' is shown as it is.
  const detail = error instanceof Error ? error.message : String(error)
  useAppToast().add({ severity: 'error', summary: t(`studio3.conversation.feedback.${name}`), detail, life: 5000 })
}
