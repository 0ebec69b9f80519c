import type { ReplyMedia } from '#ui/chat/send/sendAdditions.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { downloadBlobAsFile } from '#ui/core/downloads.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/toast.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { saveFileAttachments } from '../library/saveFileAttachments.ts'
import { queueNewAttachments } from '../metadata/attachmentMetadata.ts'
import { describeAttachmentError } from '../store/attachmentErrors.ts'
import { extractGeneratedFiles } from './generatedFiles.ts'

/** What a model made comes into the library; with what it read and named as its sources it hangs under the reply. */
export async function attachmentsOfReply({ files, readIds, citedIds }: ReplyMedia): Promise<AttachmentReference[]> {
  const slug = useWorkspacesStore().activeWorkspace?.slug
  const { saved, failed } = files.length > 0 && slug ? await saveFileAttachments(await extractGeneratedFiles(files), { slug, source: 'generation' }) : { saved: [], failed: [] }
  if (failed.length > 0) {
    // They are paid for, and nothing gives them again.
    failed.forEach(({ file }) => downloadBlobAsFile(file, file.name))
    tellError(t('attachments.downloadedInstead', { reason: describeAttachmentError(failed[0]!.error) }), 15_000)
  }
  void queueNewAttachments(saved)
  const known = (await fetchAttachmentsByIds([...readIds, ...citedIds])).unwrap(rows => rows, () => [])
  return [...saved, ...known].map(({ id }) => ({ id, isSelected: true }))
}
