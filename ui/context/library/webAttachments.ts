import type { WebContentResponse, YouTubeInfo } from '#shared/web/webContent.ts'
import type { PendingAttachment } from '#ui/data/attachments/attachments.ts'
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { fullAttachmentPath } from '#ui/core/constants/workspaces.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { saveAttachmentRecords } from '#ui/data/attachments/attachments.ts'
import { writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { ensureTargetFolder } from './saveFileAttachments.ts'
import { shrinkPicture } from './shrinkPicture.ts'
import { buildYouTubeAttachmentContent } from './videoContent.ts'
import { buildWebpageAttachmentContent } from './webpageContent.ts'

interface BuiltContent { metadata: AttachmentMetadata & { title: string }, content: string }

async function saveContents(type: AttachmentType, contents: BuiltContent[], slug: string, folderId: string): Promise<AttachmentRow[]> {
  await ensureTargetFolder(folderId)
  const written = await Promise.all(contents.map(({ metadata, content }) => Result.from(async (): Promise<PendingAttachment> => {
    const fileId = generateId()
    await writeWorkspaceFile(fullAttachmentPath(slug, fileId), content)
    return { name: metadata.title, fileId, metadata }
  })))
  const failures = written.flatMap(result => result.isErr ? result.error : [])
  failures.forEach(error => logError('Failed to save attachment', error))
  if (failures.length > 0 && failures.length === written.length)
    throw failures[0]
  return (await saveAttachmentRecords(written.flatMap(result => result.isOk ? result.value : []), type, folderId)).unwrap()
}

export async function saveWebpageAttachments(pages: readonly WebContentResponse[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> {
  const contents = await Promise.all(pages.map(async ({ data }) => {
    const thumbnailDataUrl = data.thumbnailDataUrl && await shrinkPicture(data.thumbnailDataUrl)
    return buildWebpageAttachmentContent({ ...data, thumbnailDataUrl })
  }))
  return saveContents('webpage', contents, slug, folderId)
}

export const saveYouTubeAttachments = (videos: readonly YouTubeInfo[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> => saveContents('youTubeLink', videos.map(buildYouTubeAttachmentContent), slug, folderId)
