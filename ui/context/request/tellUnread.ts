import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** The messages of a conversation are packed side by side, and only one toast stands. */
const GATHERING_MS = 500
const TOAST_LIFE_MS = 10_000

const known = new Set<string>()
let names: string[] = []

/** Says that the model did not get an attachment; once, since earlier ones go along with every prompt. */
export function tellUnread({ id, name }: Pick<AttachmentRow, 'id' | 'name'>): void {
  if (known.has(id))
    return
  known.add(id)
  names.push(name)
  if (names.length > 1)
    return
  setTimeout(() => {
    useAppToast().add({ severity: 'warn', summary: t('attachments.modelDidNotGet', { names: formatList(names) }, names.length), life: TOAST_LIFE_MS })
    names = []
  }, GATHERING_MS)
}
