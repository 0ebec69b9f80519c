import type { WebContentResponse, WebFile, YouTubeInfo } from '#shared/web/webContent.ts'
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { storeFileWithRow } from '#ui/data/attachments/arrivingFiles.ts'
import { saveAttachmentRecords } from '#ui/data/attachments/attachments.ts'
import { reduceWhenWanted } from './reduceImageFile.ts'
import { ensureTargetFolder, saveFileAttachments } from './saveFileAttachments.ts'
import { shrinkPicture } from './shrinkPicture.ts'
import { buildYouTubeAttachmentContent } from './videoContent.ts'
import { buildWebpageAttachmentContent } from './webpageContent.ts'

interface BuiltContent { metadata: AttachmentMetadata & { title: string }, content: string }

async function saveContents(type: AttachmentType, contents: BuiltContent[], slug: string, folderId: string): Promise<AttachmentRow[]> {
  await ensureTargetFolder(folderId)
  const saved = await Promise.all(contents.map(({ metadata, content }) => {
    const fileId = generateId()
    return Result.from(() => storeFileWithRow(slug, fileId, content, async () => (await saveAttachmentRecords([{ name: metadata.title, fileId, metadata }], type, folderId)).unwrap()))
  }))
  const failures = saved.flatMap(result => result.isErr ? result.error : [])
  failures.forEach(error => logError('Failed to save attachment', error))
  if (failures.length > 0 && failures.length === saved.length)
    throw failures[0]
  return saved.flatMap(result => result.isOk ? result.value : [])
}

async function saveFile({ name, type, bytes }: WebFile, url: string, slug: string, folderId: string): Promise<AttachmentRow[]> {
  const file = await reduceWhenWanted(new File([bytes as BlobPart], name, { type }))
  const { saved, failed } = await saveFileAttachments([file], { slug, folderId, url })
  if (failed[0])
    throw failed[0].error
  return saved
}

/** Pages, and the pictures and documents that were found in the place of one. */
export async function saveWebpageAttachments(pages: readonly WebContentResponse[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> {
  const files = await Promise.all(pages.flatMap(({ file, data }) => file ? saveFile(file, data.url, slug, folderId) : []))
  const contents = await Promise.all(pages.filter(({ file }) => !file).map(async ({ data }) => {
    const thumbnailDataUrl = data.thumbnailDataUrl && await shrinkPicture(data.thumbnailDataUrl)
    return buildWebpageAttachmentContent({ ...data, thumbnailDataUrl })
  }))
  return [...files.flat(), ...contents.length > 0 ? await saveContents('webpage', contents, slug, folderId) : []]
}

export const saveYouTubeAttachments = (videos: readonly YouTubeInfo[], slug: string, folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID): Promise<AttachmentRow[]> => saveContents('youTubeLink', videos.map(buildYouTubeAttachmentContent), slug, folderId)
