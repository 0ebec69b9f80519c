import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

const feedback = (name: string) => t(`studio3.conversation.feedback.${name}`)

/** A question that says which thing it means. */
export const withTitle = (title: string, text: string) => `${title}\n\n${text}`

export function tellSuccess(name: string): void {
  useAppToast().add({ severity: 'success', summary: feedback(name), life: 2500 })
}

export function tellFailure(name: string, error: unknown): void {
  useAppToast().add({ severity: 'error', summary: feedback(name), detail: error instanceof Error ? error.message : String(error), life: 5000 })
}
