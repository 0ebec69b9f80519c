/*
 * Carries a project's attachment choice between its row and a form. Loading fills two stores kept
 * under the form's id, one for single attachments and one for the dynamic selection. Reading them
 * back waits for arrivals first, then turns an empty choice of either sort into null.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import { hasDynamicSelection, normalizeDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { useDynamicSelection } from './dynamicSelection.ts'

export async function loadProjectAttachments(formId: string, project?: ConversationTextProjectRow): Promise<void> {
  await Promise.all([
    useSplitAttachmentsStore(formId).attachmentsStore.loadSelectableAttachments(project?.attachments),
    useDynamicSelection(formId).choose(
      normalizeDynamicSelection(project?.extras?.attachmentsStudioDynamicSelection as DynamicAttachmentSelection | null | undefined),
    ),
  ])
}

/** Files that are still being read are saved, too. */
export async function projectAttachmentValues(formId: string): Promise<Pick<ConversationTextProjectRow, 'attachments' | 'extras'>> {
  const { attachmentsStore } = useSplitAttachmentsStore(formId)
  // Has to come before the list is read: a file joins the list only once it is stored, so one
  // still being read would be missing from the saved row.
  await attachmentsStore.untilArrived()
  const { selection } = useDynamicSelection(formId)
  return {
    attachments: attachmentsStore.selectableAttachments.length > 0 ? attachmentsStore.selectableAttachments : null,
    extras: { attachmentsStudioDynamicSelection: hasDynamicSelection(selection) ? selection : null },
  }
}
