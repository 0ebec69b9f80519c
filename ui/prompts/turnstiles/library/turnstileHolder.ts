/*
 * Lets the attachment code find and remove the places where saved turnstiles use an attachment. A
 * find gives one result for each step, carrying the step's index, and a removal needs that index
 * to hit the right step. After a removal the store is read again so that its rows match the
 * database.
 */
import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { fetchTurnstilesUsingAttachment, removeAttachmentFromTurnstile, removeAttachmentsFromTurnstiles } from '#ui/data/turnstiles/turnstileAttachments.ts'
import { useTurnstilesStore } from './turnstilesStore.ts'

/** Saved turnstiles refer to attachments in their steps. Each step is listed by itself. */
export const turnstileHolder: AttachmentHolder = {
  id: 'turnstile',
  label: 'turnstile.title',
  icon: 'tabler:playlist',
  order: 60,
  // The name counts from 1 and the index from 0: the third step reads as entry 3 and carries index
  // 2.
  find: async attachmentId =>
    (await fetchTurnstilesUsingAttachment(attachmentId)).flatMap(({ id, name, entries }) =>
      entries.flatMap((entry, index) =>
        'partialSelectableAttachments' in entry && entry.partialSelectableAttachments?.some(reference => reference.id === attachmentId)
          ? [{ id, name: t('turnstile.entryOf', { index: index + 1, name }), extras: { index } }]
          : [],
      ),
    ),
  remove: ({ id, extras }, attachmentId) => Result.from(async () => {
    await removeAttachmentFromTurnstile(id, attachmentId, Number(extras?.index))
    await useTurnstilesStore().forceLoadTurnstiles()
  }),
  // Reads again only if a turnstile was really changed.
  async removeAll(ids) {
    if ((await removeAttachmentsFromTurnstiles(ids)).length > 0)
      await useTurnstilesStore().forceLoadTurnstiles()
  },
}
