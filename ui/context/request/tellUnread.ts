import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

/** Gathers the failures of all messages for one toast. */
const GATHERING_MS = 500
const TOAST_LIFE_MS = 10_000

const known = new Set<string>()
const REASONS = ['modelDidNotGet', 'modelGotBeginning'] as const
let unread: { name: string, reason: typeof REASONS[number] }[] = []

/** Says once that the model did not get an attachment, or not all of it: attachments are sent again with every prompt. */
export function tellUnread({ id, name }: Pick<AttachmentRow, 'id' | 'name'>, reason: typeof REASONS[number] = 'modelDidNotGet'): void {
  if (known.has(id))
    return
  known.add(id)
  unread.push({ name, reason })
  if (unread.length > 1)
    return
  setTimeout(() => {
    const [summary = '', detail] = REASONS.flatMap((reason) => {
      const names = unread.filter(file => file.reason === reason).map(({ name }) => name)
      return names.length > 0 ? t(`attachments.${reason}`, { names: formatList(names) }, names.length) : []
    })
    useAppToast().add({ severity: 'warn', summary, detail, life: TOAST_LIFE_MS })
    unread = []
  }, GATHERING_MS)
}
