/*
 * Lets attachments find the personas that use them and be detached from them. Removal writes
 * through the data layer, past the personas store, which therefore has to read its rows again.
 */
import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { Result } from '#ui/core/result.ts'
import { fetchPersonasWithAttachment, removeAttachmentFromPersona, removeAttachmentsFromPersonas } from '#ui/data/conversations/attachmentReferences.ts'
import { usePersonasStore } from './personasStore.ts'

/** Personas can have attachments. */
export const personaHolder: AttachmentHolder = {
  id: 'persona',
  label: 'attachments.holders.persona',
  icon: 'tabler:user',
  order: 40,
  find: async id => (await fetchPersonasWithAttachment(id)).map(({ id, name }) => ({ id, name })),
  // The id fills the `section` part of the persona studio's route.
  routeTo: ({ id }) => `/persona-studio/${id}`,
  remove: ({ id }, attachmentId) => Result.from(async () => {
    await removeAttachmentFromPersona(id, attachmentId)
    await usePersonasStore().forceLoadPersonas()
  }),
  async removeAll(ids) {
    // Reloads only if some persona did lose an attachment.
    if ((await removeAttachmentsFromPersonas(ids)).length > 0)
      await usePersonasStore().forceLoadPersonas()
  },
}
