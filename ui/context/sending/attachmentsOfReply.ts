import type { ReplyMedia } from '#ui/chat/send/sendAdditions.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { saveFileAttachments } from '../library/saveFileAttachments.ts'
import { queueNewAttachments } from '../metadata/attachmentMetadata.ts'
import { describeAttachmentError } from '../store/attachmentErrors.ts'
import { extractGeneratedFiles } from './generatedFiles.ts'

/** Stores the files that a model has made. The reply shows them, and what the model has read or named as its sources. */
export async function attachmentsOfReply({ files, readIds, citedIds }: ReplyMedia): Promise<AttachmentReference[]> {
  const slug = useWorkspacesStore().activeWorkspace?.slug
  const { saved, failed } = files.length > 0 && slug
    ? await saveFileAttachments(await extractGeneratedFiles(files), { slug, source: 'generation' })
    : { saved: [], failed: [] }
  if (failed.length > 0) {
    // Downloads the files: the user has paid for them.
    failed.forEach(({ file }) => downloadBlobAsFile(file, file.name))
    tellError(t('attachments.downloadedInstead', { reason: describeAttachmentError(failed[0]!.error) }), 15_000)
  }
  void queueNewAttachments(saved)
  const known = (await fetchAttachmentsByIds([...readIds, ...citedIds])).unwrap(rows => rows, () => [])
  return [...saved, ...known].map(({ id }) => ({ id, isSelected: true }))
}
