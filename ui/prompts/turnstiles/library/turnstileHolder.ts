import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { Result } from '#ui/core/result.ts'
import { fetchTurnstilesUsingAttachment, removeAttachmentFromTurnstile, removeAttachmentsFromTurnstiles } from '#ui/data/turnstiles/turnstileAttachments.ts'
import { useTurnstilesStore } from './turnstilesStore.ts'

/** Saved turnstiles refer to attachments in their steps. */
export const turnstileHolder: AttachmentHolder = {
  id: 'turnstile',
  label: 'turnstile.title',
  icon: 'tabler:playlist',
  order: 60,
  find: async id => (await fetchTurnstilesUsingAttachment(id)).map(({ id, name }) => ({ id, name })),
  remove: ({ id }, attachmentId) => Result.from(async () => {
    await removeAttachmentFromTurnstile(id, attachmentId)
    await useTurnstilesStore().forceLoadTurnstiles()
  }),
  async removeAll(ids) {
    if ((await removeAttachmentsFromTurnstiles(ids)).length > 0)
      await useTurnstilesStore().forceLoadTurnstiles()
  },
}
