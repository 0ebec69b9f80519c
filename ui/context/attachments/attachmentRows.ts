import type { ComputedRef } from 'vue'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { computed, shallowReactive, watch } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { onAttachmentsChanged } from '#ui/data/attachments/attachmentsChanged.ts'

/** Rows that were on screen: who scrolls back to a message sees its attachments at once. */
const known = shallowReactive(new Map<string, AttachmentRow>())
onAttachmentsChanged(rows => rows.forEach(row => known.has(row.id) && known.set(row.id, row)))

/** The records behind references, in their order; those that are deleted are left out. */
export function useAttachmentRows(ids: () => string[]): ComputedRef<AttachmentRow[]> {
  watch(() => ids().filter(id => !known.has(id)).join(), async (missing) => {
    if (missing) {
      (await fetchAttachmentsByIds(missing.split(','))).unwrap(
        rows => rows.forEach(row => known.set(row.id, row)),
        error => logError('Failed to load attachments by ids', error),
      )
    }
  }, { immediate: true })
  return computed(() => ids().flatMap(id => known.get(id) ?? []))
}
