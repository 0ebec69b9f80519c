/*
 * Opens the import dialog as an overlay for the given project.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { t } from '#ui/core/i18n/i18n.ts'
import ConversationImportDialog from './ConversationImportDialog.vue'

/** Lets the user bring an exported conversation into a project. */
export function importConversationInto({ id, name }: Pick<ConversationTextProjectRow, 'id' | 'name'>): void {
  // The dialog is destroyed on closing, so the next import starts with a new one. An empty project
  // name is replaced by a translated placeholder.
  void useOverlay().create(ConversationImportDialog, { destroyOnClose: true }).open({
    projectId: id,
    projectName: name || t('studio3.conversation.untitledProject'),
  })
}
