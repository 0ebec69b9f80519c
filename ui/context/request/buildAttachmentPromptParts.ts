/*
 * Turns the attachments selected for a message into prompt parts: text blocks for documents, web
 * pages and videos, and Base64 pictures. Rows are looked up by id, sorted by kind and read in
 * parallel. The text kinds share one reader, while pictures first get a size limit worked out from
 * the whole request. What cannot be read is reported to the user and left out, so that the rest
 * still goes out, but an abort is thrown on to the caller.
 */
import type { ImagePart } from 'ai'
import type { AttachmentPromptParts } from '#ui/chat/request/requestSteps.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { findFitted, MOST_BYTES, mostBytesEach } from '#ui/models/call/refusals/fitPicture.ts'
import { buildYouTubeAttachmentsPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { addedAt } from '../attachments/attachmentKinds.ts'
import { isPicture, isPlayable } from '../attachments/useAttachmentPicture.ts'
import { isCutOff } from '../reading/documentReader.ts'
import { readAttachmentText } from '../reading/readAttachmentText.ts'
import { toModelPicture } from './modelPictures.ts'
import { tellUnread } from './tellUnread.ts'

/**
 * A row stored as a document may hold a picture. Without this check it would be read as text here
 * and also sent among the pictures.
 */
const isDocument = (row: AttachmentRow) => row.type === 'document' && !isPicture(row) && !isPlayable(row)

interface ReadText { name: string, text: string }

/** Texts that cannot be read are left out; the rest of the prompt is sent. */
async function readTexts(rows: AttachmentRow[], attachmentsPath: string, signal?: AbortSignal): Promise<ReadText[]> {
  // Each row gives a list of one entry or none. Flattening drops the failures and keeps the order
  // of the rows, whichever read ends first.
  const texts = await Promise.all(rows.map(async (row): Promise<ReadText[]> => {
    const { id, name, fileId, metadata } = row
    try {
      const text = await readAttachmentText({ attachmentsPath, fileId, signal })
      // A crash of the computer may have emptied the file. If the file never had a text, the user knows.
      if (!text.trim() && metadata?.hasText !== false)
        tellUnread({ id, name })
      else if (isCutOff(text))
        tellUnread({ id, name }, 'modelGotBeginning')
      // An empty or cut-off text still gets here and is sent; the user has merely been told. The
      // name grows only if there is a label to add. Web pages and videos use the text alone.
      const added = addedAt(row, rows, 'medium')
      return [{ name: added ? `${name} (added ${added})` : name, text }]
    }
    catch (error) {
      // A stopped request makes reads fail too. Without this line it would be told as an
      // unreadable file, and as each id is told once, a later real failure would stay silent.
      signal?.throwIfAborted()
      logError('Error reading attachment %o. It will be ignored. %o', name, error)
      tellUnread({ id, name })
      return []
    }
  }))
  return texts.flat()
}

function filesBlock(files: ReadText[]): string {
  // The empty strings at both ends put a line break around each entry, so the tags stand on lines
  // of their own although the entries are joined with nothing between them.
  const entries = files.map(({ name, text }) => ['', '<FILE_NAME>', name, '</FILE_NAME>', '<FILE_CONTENT>', text, '</FILE_CONTENT>', ''].join('\n'))
  return `<FILES>${entries.join('')}</FILES>`
}

async function buildFilesPromptBlock(attachmentsPath: string | undefined, documents: AttachmentRow[] = [], signal?: AbortSignal): Promise<string | undefined> {
  return attachmentsPath && documents.length > 0 ? filesBlock(await readTexts(documents, attachmentsPath, signal)) : undefined
}

async function buildWebpagePart(pages: AttachmentRow[], attachmentsPath: string, signal?: AbortSignal): Promise<string | undefined> {
  const texts = await readTexts(pages, attachmentsPath, signal)
  // Counts the texts that were read, not the pages asked for: if all reads fail, no empty tags are
  // sent.
  return texts.length > 0 ? ['<WEB_PAGES>', ...texts.map(({ text }) => `<WEB_PAGE>\n${text}\n</WEB_PAGE>`), '</WEB_PAGES>'].join('\n') : undefined
}

async function buildVideoPart(videos: AttachmentRow[], attachmentsPath: string, signal?: AbortSignal): Promise<string | undefined> {
  const texts = await readTexts(videos, attachmentsPath, signal)
  return texts.length > 0 ? buildYouTubeAttachmentsPrompt(texts.map(({ text }) => text).join('\n\n')) : undefined
}

/**
 * A reference without the flag counts as selected; only an explicit false leaves it out.
 */
const selectedOf = (attachments: readonly AttachmentReference[]) => attachments.filter(({ isSelected }) => isSelected !== false).map(({ id }) => id)
/**
 * A failed lookup counts as no rows, so the message goes out without attachments instead of
 * failing.
 */
const fetchRows = async (ids: readonly string[]) => (await fetchAttachmentsByIds(ids)).unwrap(found => found, () => [])

/** How large each picture may be, if the request holds those of all these attachments. */
async function findMostBytes(together: readonly AttachmentReference[]): Promise<number> {
  const ids = selectedOf(together)
  // Only pictures have an entry here, so other attachments take no room in the sum below.
  const sizes = new Map((await fetchRows(ids)).filter(isPicture).map(({ id, metadata }) => [id, metadata?.size]))
  // Goes through the ids, not the rows, so a picture that comes with two messages counts twice.
  // With picture a of 300 bytes and document b, the ids a, b, a give the sizes 300, 0, 300.
  return Math.min(MOST_BYTES, mostBytesEach(ids.map(id => sizes.get(id) ?? 0)))
}

async function buildImagePromptParts(
  attachmentsPath: string,
  images: AttachmentRow[],
  together: readonly AttachmentReference[],
  signal?: AbortSignal,
): Promise<ImagePart[]> {
  // Without pictures the limit is not used, which saves a second lookup of rows.
  const mostBytes = images.length > 0 ? await findMostBytes(together) : MOST_BYTES
  const parts = await Promise.all(images.map(async ({ id, name, fileId, metadata }): Promise<ImagePart[]> => {
    try {
      const source = `${attachmentsPath}/${fileId}`
      // A copy already fitted to this limit spares reading the original. The limit is part of the
      // question because it changes with the other pictures of the request.
      const file = findFitted({ source, mostBytes }) ?? await getWorkspaceFile(source)
      if (file) {
        const { image, mediaType } = await toModelPicture(file, { source, storedType: metadata?.type, mostBytes, signal })
        // Sent as Base64: to turn bytes into text one by one would freeze the page.
        return [{ type: 'image', image: image.toBase64(), mediaType }]
      }
      logWarn('Original file not found for image attachment', fileId, name)
    }
    catch (error) {
      signal?.throwIfAborted()
      logError('Error reading image attachment. Maybe the attachment was removed?', name, error)
    }
    // Reached both when the file is missing and when reading or converting failed; a success has
    // returned above.
    tellUnread({ id, name })
    return []
  }))
  return parts.flat()
}

interface PromptPartsOptions {
  onlyPictures?: boolean
  /** All attachments of the request, whose pictures share the room that there is. */
  together?: readonly AttachmentReference[]
}

/** The selected attachments as the model gets them with a message. */
export async function buildAttachmentPromptParts(
  attachments: readonly AttachmentReference[] = [],
  attachmentsPath: string | undefined,
  signal?: AbortSignal,
  { onlyPictures = false, together = attachments }: PromptPartsOptions = {},
): Promise<AttachmentPromptParts> {
  const rows = await fetchRows(selectedOf(attachments))
  if (rows.length === 0 || !attachmentsPath)
    return {}
  const pictures = rows.filter(isPicture)
  // Names all selected pictures, including those that then fail to load, so this list can be
  // longer than the image parts.
  const pictureNames = pictures.map(({ name }) => name)
  if (onlyPictures)
    return { imageParts: await buildImagePromptParts(attachmentsPath, pictures, together, signal), pictureNames }
  // The parts do not depend on each other. An abort in one of them rejects the whole call.
  const [filePart, webpagePart, youTubeLinkPart, imageParts] = await Promise.all([
    buildFilesPromptBlock(attachmentsPath, rows.filter(isDocument), signal),
    buildWebpagePart(rows.filter(({ type }) => type === 'webpage'), attachmentsPath, signal),
    buildVideoPart(rows.filter(({ type }) => type === 'youTubeLink'), attachmentsPath, signal),
    buildImagePromptParts(attachmentsPath, pictures, together, signal),
  ])
  return { filePart, webpagePart, youTubeLinkPart, imageParts, pictureNames }
}
