import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { useDebounceFn } from '@vueuse/core'
import { onScopeDispose, reactive, watch } from 'vue'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { updateAttachmentMetadata } from '#ui/data/attachments/attachments.ts'

interface Descriptions { shortDescription: string, longDescription: string, tags: string[] }

const SAVE_AFTER_MS = 500
const FIELDS = ['shortDescription', 'longDescription', 'tags'] as const

function storedOf({ shortDescription, longDescription, tags }: AttachmentRow): Descriptions {
  return {
    shortDescription: shortDescription ?? '',
    longDescription: longDescription ?? '',
    tags: tags ?? [],
  }
}
/** Storing trims; a space at the end of what is being typed is no change. */
const keyOf = (value: string | string[]) => typeof value === 'string' ? value.trim() : value.join('\n')

/** The descriptions of one attachment, as they are being written. They save themselves, at the latest when the form goes. */
export function useDescriptionDraft(attachment: () => AttachmentRow) {
  const { id } = attachment()
  const draft = reactive(storedOf(attachment()))
  let stored = storedOf(attachment())
  let isDeleted = false

  const isChanged = () => FIELDS.some(field => keyOf(draft[field]) !== keyOf(stored[field]))

  async function save(): Promise<void> {
    if (!isChanged() || isDeleted)
      return
    const before = stored
    const saving = stored = { ...draft, tags: [...draft.tags] }
    const saved = await updateAttachmentMetadata({ attachmentId: id, ...saving })
    if (saved.isOk)
      return
    if (stored === saving)
      stored = before
    useAppToast().add({ severity: 'error', summary: t('studio3.context.details.saveFailed'), detail: saved.error.message, life: 3500 })
  }

  const saveSoon = useDebounceFn(save, SAVE_AFTER_MS)
  watch(draft, saveSoon)
  // A model may describe the attachment meanwhile: that fills the fields in which nobody has written.
  watch(attachment, (row) => {
    const next = storedOf(row)
    for (const field of FIELDS) {
      if (keyOf(draft[field]) === keyOf(stored[field]) && keyOf(draft[field]) !== keyOf(next[field]))
        Object.assign(draft, { [field]: next[field] })
    }
    stored = next
  })
  const stopListening = [onBeforeQuit(save), onDeleted('attachment', ids => isDeleted ||= ids.includes(id))]
  onScopeDispose(() => {
    stopListening.forEach(stop => stop())
    void save()
  })

  return { draft }
}
