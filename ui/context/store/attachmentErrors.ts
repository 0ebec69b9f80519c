/*
 * Puts failures of attaching into words and gathers them into a single toast. Each error becomes
 * one translated reason, and arrived rows that models cannot read in full are listed after the
 * failures. The caller may pass another way to show the message, for instance one that defers it.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { ReaderKeyMissing } from '#ui/data/attachments/webReaders.ts'
import { whyUnread } from '../attachments/attachmentKinds.ts'
import { UnreadableFile } from '../reading/unreadableFile.ts'

const TOAST_LIFE_MS = 8000
const MAX_LINES = 5

export interface FailedItem { name: string, error: unknown }

export function describeAttachmentError(error: unknown): string {
  if (error instanceof UnreadableFile)
    return t(`attachments.unreadable.${error.reason}`)
  // An error without a translation, or a thrown value that is no Error, is told as a damaged file.
  return (error instanceof Error && translateDesktopError(error.message)) || t('attachments.unreadable.damaged')
}

/** Names each item that has failed, with the reason, and those that have arrived but of which models do not get all. */
export function reportFailedItems(
  failed: readonly FailedItem[],
  arrived: readonly AttachmentRow[] = [],
  show: (message: ToastMessage) => void = useAppToast().add,
): void {
  const textless = arrived.flatMap((row) => {
    const message = whyUnread(row)
    return message ? [{ name: row.name, message }] : []
  })
  const items = [...failed.map(({ name, error }) => ({ name, message: describeAttachmentError(error) })), ...textless]
  // Callers may report after every batch, as nothing is shown when all went well.
  if (items.length === 0)
    return
  const lines = items.slice(0, MAX_LINES).map(({ name, message }) => `${name}: ${message}`)
  // Seven items give five lines and a last one that counts the other 2.
  const more = items.length > MAX_LINES ? [t('attachments.andMore', {}, items.length - MAX_LINES)] : []
  // One failure is enough to make it an error, and the summary then counts failures only, though
  // the lines may also name unread items.
  show({
    ...failed.length > 0
      ? { severity: 'error', summary: t('attachments.notAttached', {}, failed.length) }
      : { severity: 'warn', summary: t('attachments.noTextFound', {}, textless.length) },
    detail: [...lines, ...more].join('\n'),
    life: TOAST_LIFE_MS,
    action: failed.some(({ error }) => error instanceof ReaderKeyMissing)
      ? { label: t('jinaAPI.keyNeeded.add'), run: () => (useUiFlags().isJinaManageApiKeysUIVisible.value = true) }
      : undefined,
  })
}
