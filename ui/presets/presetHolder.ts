/*
 * Tells the attachment code which saved presets refer to an attachment and takes such references
 * out. `find` gives one entry for each split that holds it, and the `index` in its extras is what
 * `remove` later uses to reach that same split. Removing changes the stored presets first and
 * reloads the store afterwards, so the list read is the changed one.
 */
import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { findSplitPresetsByAttachment, removeAttachmentFromSplitPresetTemplate, removeAttachmentsFromAllSplitPresets } from '#ui/data/splitPresets/presetAttachments.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'

/** The splits of presets can have attachments. Each split is listed by itself. */
export const presetHolder: AttachmentHolder = {
  id: 'splitPreset',
  label: 'splitPreset.title',
  icon: 'tabler:columns-3',
  order: 50,
  // A preset whose first and third splits match gives two entries with the same `id`, with `index`
  // 0 and 2, labelled 1 and 3.
  find: async attachmentId =>
    (await findSplitPresetsByAttachment(attachmentId)).flatMap(({ id, name, templates }) =>
      templates.flatMap((template, index) =>
        template.selectableAttachments?.some(reference => reference.id === attachmentId)
          ? [{ id, name: t('splitPreset.splitOf', { index: index + 1, name }), extras: { index } }]
          : [],
      ),
    ),
  remove: ({ id, extras }, attachmentId) => Result.from(async () => {
    await removeAttachmentFromSplitPresetTemplate(id, attachmentId, Number(extras?.index))
    await useSplitPresetsStore().forceLoadSplitPresets()
  }),
  async removeAll(ids) {
    if ((await removeAttachmentsFromAllSplitPresets(ids)).length > 0)
      await useSplitPresetsStore().forceLoadSplitPresets()
  },
}
