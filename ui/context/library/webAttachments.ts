/*
 * Stores web pages, files found at web addresses and videos as attachments. Pages and videos are
 * first built into text with metadata and then go through saveContents, which writes the workspace
 * file together with its row. Files take the path of ordinary uploads instead, so they are
 * converted there. A caller should run checkPage before saving, because the saving functions do
 * not check the response themselves.
 */
import type { WebContentResponse, WebFile, YouTubeInfo } from '#shared/web/webContent.ts'
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { storeFileWithRow } from '#ui/data/attachments/arrivingFiles.ts'
import { saveAttachmentRecords, updateAttachmentStructuredMetadata } from '#ui/data/attachments/attachments.ts'
import { writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/data/folders.ts'
import { fullAttachmentPath } from '#ui/data/workspaces/workspacePaths.ts'
import { UnreadableFile } from '../reading/unreadableFile.ts'
import { reduceWhenWanted } from './reduceImageFile.ts'
import { ensureTargetFolder, saveFileAttachments } from './saveFileAttachments.ts'
import { shrinkPicture } from './shrinkPicture.ts'
import { buildYouTubeAttachmentContent } from './videoContent.ts'
import { buildWebpageAttachmentContent, isBlankPage } from './webpageContent.ts'

/** A page comes into the library only when there is something to read. */
export function checkPage({ code, data, file }: WebContentResponse): void {
  if (code !== 200)
    throw new Error(t('attachments.pageRefused', { status: code }))
  // A response with a file passes without this check, since its content is in the file and not in
  // the page text.
  if (!file && isBlankPage(data))
    throw new UnreadableFile('emptyPage')
}

interface BuiltContent { metadata: AttachmentMetadata & { title: string }, content: string }

async function saveContents(type: AttachmentType, contents: BuiltContent[], slug: string, folderId: string): Promise<AttachmentRow[]> {
  await ensureTargetFolder(folderId)
  const saved = await Promise.all(contents.map(({ metadata, content }) => {
    const fileId = generateId()
    // Wrapping each saving in a Result lets the others finish when one fails.
    return Result.from(() =>
      storeFileWithRow(slug, fileId, content, async () => (await saveAttachmentRecords([{ name: metadata.title, fileId, metadata }], type, folderId)).unwrap()),
    )
  }))
  const failures = saved.flatMap(result => result.isErr ? result.error : [])
  failures.forEach(error => logError('Failed to save attachment', error))
  // One failure among three contents is logged and two rows come back; only when all three fail is
  // the first error thrown. An empty list gives an empty result.
  if (failures.length > 0 && failures.length === saved.length)
    throw failures[0]
  return saved.flatMap(result => result.isOk ? result.value : [])
}

async function saveFile({ name, type, bytes }: WebFile, url: string, slug: string, folderId: string): Promise<AttachmentRow[]> {
  // The reduction comes before the saving and may change name and type, for example from a PNG to
  // a .jpg file.
  const file = await reduceWhenWanted(new File([bytes as BlobPart], name, { type }))
  const { saved, failed } = await saveFileAttachments([file], { slug, folderId, url })
  // Only one file was handed over, so its failure is the failure of the whole call and is thrown
  // on.
  if (failed[0])
    throw failed[0].error
  return saved
}

/** Stores pages, and the pictures and documents that were found instead of a page. */
export async function saveWebpageAttachments(
  pages: readonly WebContentResponse[],
  slug: string,
  folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID,
): Promise<AttachmentRow[]> {
  // The files are saved before any page is stored, so a file that fails rejects the call with no
  // page saved.
  const files = await Promise.all(pages.flatMap(({ file, data }) => file ? saveFile(file, data.url, slug, folderId) : []))
  const contents = await Promise.all(pages.filter(({ file }) => !file).map(async ({ data }) => {
    const thumbnailDataUrl = data.thumbnailDataUrl && await shrinkPicture(data.thumbnailDataUrl)
    return buildWebpageAttachmentContent({ ...data, thumbnailDataUrl })
  }))
  // Rows of files come first, then those of pages, so the result need not follow the order of the
  // input.
  return [...files.flat(), ...contents.length > 0 ? await saveContents('webpage', contents, slug, folderId) : []]
}

/** For a video that had no transcript when it was added. */
export async function addTranscript(video: AttachmentRow, info: YouTubeInfo, slug: string): Promise<AttachmentRow> {
  const { metadata, content } = buildYouTubeAttachmentContent(info)
  // The new text replaces the old file under the same id, and before the metadata changes. If the
  // writing fails, the row still says that there is no text, and a later attempt can add it.
  await writeWorkspaceFile(fullAttachmentPath(slug, video.fileId), content)
  return (await updateAttachmentStructuredMetadata({ attachmentId: video.id, metadata })).unwrap()
}

export function saveYouTubeAttachments(
  videos: readonly YouTubeInfo[],
  slug: string,
  folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID,
): Promise<AttachmentRow[]> {
  return saveContents('youTubeLink', videos.map(buildYouTubeAttachmentContent), slug, folderId)
}
