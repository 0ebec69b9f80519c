import type { WebContentResponse, YouTubeInfo } from '#shared/web/webContent.ts'
import type { PendingAttachment } from '#ui/data/attachments/attachments.ts'
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { fullAttachmentPath } from '#ui/core/constants/workspaces.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { saveAttachmentRecords } from '#ui/data/attachments/attachments.ts'
import { writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { ensureTargetFolder } from './saveFileAttachments.ts'
import { buildYouTubeAttachmentContent } from './videoContent.ts'
import { buildWebpageAttachmentContent } from './webpageContent.ts'

interface BuiltContent { metadata: AttachmentMetadata & { title: string }, content: string }

async function saveContents(type: AttachmentType, contents: BuiltContent[], slug: string, folderId: string): Promise<AttachmentRow[]> {
  await ensureTargetFolder(folderId)
  const pending = await Promise.all(contents.map(async ({ metadata, content }): Promise<PendingAttachment[]> => {
    const fileId = generateId()
    try {
      await writeWorkspaceFile(fullAttachmentPath(slug, fileId), content)
      return [{ name: metadata.title, fileId, metadata }]
    }
    catch (error) {
      logError('Failed to save attachment', metadata.title, error)
      return []
    }
  }))
  return (await saveAttachmentRecords(pending.flat(), type, folderId)).unwrap()
}

export const saveWebpageAttachments = (pages: readonly WebContentResponse[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> => saveContents('webpage', pages.map(({ data }) => buildWebpageAttachmentContent(data)), slug, folderId)

export const saveYouTubeAttachments = (videos: readonly YouTubeInfo[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> => saveContents('youTubeLink', videos.map(buildYouTubeAttachmentContent), slug, folderId)
