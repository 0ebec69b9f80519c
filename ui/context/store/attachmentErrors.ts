import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { UnreadableFile } from '../reading/unreadableFile.ts'

const TOAST_LIFE_MS = 8000
const MAX_LINES = 5

export interface FailedItem { name: string, message: string }

export function describeAttachmentError(error: unknown): string {
  if (error instanceof UnreadableFile)
    return t(`attachments.unreadable.${error.reason}`)
  return (error instanceof Error && error.message) || t('attachments.unreadable.damaged')
}

/** Says of each which it was and why; what else came with it has arrived. */
export function reportFailedItems(items: FailedItem[]): void {
  if (items.length === 0)
    return
  const lines = items.slice(0, MAX_LINES).map(({ name, message }) => `${name}: ${message}`)
  const more = items.length > MAX_LINES ? [t('attachments.andMore', {}, items.length - MAX_LINES)] : []
  useAppToast().add({ severity: 'error', summary: t('attachments.notAttached', {}, items.length), detail: [...lines, ...more].join('\n'), life: TOAST_LIFE_MS })
}
