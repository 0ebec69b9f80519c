import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { DocumentMetadata, ReadingOptions, TextPiece } from './documentReader.ts'
import { hasText, TRUNCATION_NOTE } from './documentReader.ts'
import { HEAD_LENGTH, isPictureType, kindOf, nameFile } from './fileKind.ts'
import { isMail } from './mailHead.ts'
import { markupKindOf } from './markupKind.ts'
import { readDocument } from './readDocument.ts'
import { isPlainUtf8 } from './readPlainText.ts'
import { readBytes, UnreadableFile } from './unreadableFile.ts'

export interface ConvertedAttachmentFile {
  name: string
  type: string
  size: number
  /** What is stored: a text, or the file itself where it is one already or a picture or video. */
  content: string | Blob
  documentMetadata?: DocumentMetadata
  /** False when the file has nothing to read. */
  hasText?: false
  /** The parts of the file that could not be read. */
  gaps?: TextGaps
}

/** The reading holds a file in memory several times; videos and sounds are stored as they are. */
const MAX_FILE_SIZE = 256 * 1024 * 1024

const NO_TEXT = 'No extractable text content was found in this PDF.'

/** Pages as ranges: "2-5, 9" */
function nameRanges(pages: readonly number[]): string {
  const starts = pages.filter((page, index) => page - 1 !== pages[index - 1])
  const ends = pages.filter((page, index) => page + 1 !== pages[index + 1])
  return starts.map((start, index) => start === ends[index] ? start : `${start}-${ends[index]}`).join(', ')
}

/** Pages of a file in a packed folder stand behind its path. */
function namePages(pages: readonly TextPiece[]): string {
  const files = Map.groupBy(pages, ({ filePath }) => filePath)
  return [...files].map(([path, ofFile]) => `${path ? `${path} ` : ''}${nameRanges(ofFile.map(({ pageNumber }) => pageNumber!))}`).join('; ')
}

interface JoinedText { text: string, isRead: boolean, gaps: TextGaps }

/** Joins the pieces until a limit is reached, and says at the end which one it was, and where there was nothing to read. */
async function joinPieces(
  pieces: AsyncIterable<TextPiece> | Iterable<TextPiece>,
  { maxChars = Infinity, maxPages = Infinity, timeoutMs = Infinity, signal, onProgress }: ReadingOptions,
): Promise<JoinedText> {
  const begin = performance.now()
  const kept: string[] = []
  const notes: string[] = []
  const emptyPages: TextPiece[] = []
  const unreadable: TextPiece[] = []
  let isRead = false
  let room = maxChars
  for await (const piece of pieces) {
    const { content, pageNumber, totalPages } = piece
    signal?.throwIfAborted()
    isRead ||= hasText(piece)
    if (pageNumber && totalPages && pageNumber > maxPages)
      notes.push(`- Reached page safety limit (${maxPages} of ${totalPages} pages).`)
    else if (performance.now() - begin > timeoutMs)
      notes.push(`- Reached conversion time limit (${Math.round(timeoutMs / 1000)} seconds).`)
    else if (content.length > room)
      notes.push(`- Reached text size safety limit (${maxChars.toLocaleString('en-US')} characters).`)
    if (pageNumber && totalPages && pageNumber <= maxPages)
      onProgress?.({ done: pageNumber, total: Math.min(totalPages, maxPages) })
    if (notes.length === 0 || content.length > room)
      kept.push(content.slice(0, room))
    if (notes.length > 0)
      break
    if (pageNumber && !content.trim())
      emptyPages.push(piece)
    if (piece.isUnreadable || piece.isUnseen)
      unreadable.push(piece)
    room -= content.length
  }
  // The first line of a table may begin with an empty cell.
  let text = kept.join('').replace(/^(?:\s*\n|\uFEFF)/, '').trimEnd()
  if (text && emptyPages.length > 0)
    text += `\n\n[These pages have no text that can be read, they may be scans: ${namePages(emptyPages)}]`
  if (unreadable.length > 0)
    text += `\n\n[These files could not be read: ${unreadable.map(({ filePath }) => filePath).join(', ')}]`
  return {
    text: notes.length > 0 ? `${text}${TRUNCATION_NOTE}\n${notes.join('\n')}` : text,
    isRead,
    gaps: { pages: emptyPages.length, files: unreadable.length },
  }
}

/** TIFF and Photoshop. Neither this page nor most models can read such pictures, or HEIC. */
const OTHER_PICTURE = /^(?:II\*\0|MM\0\*|8BPS\0)/

/** A picture that this page cannot show is refused by models too, with all that is in the same request. */
async function checkPicture(file: Blob): Promise<void> {
  try {
    (await createImageBitmap(file)).close()
  }
  catch (error) {
    throw new UnreadableFile('damaged', { cause: error })
  }
}

/** What is stored of a file: texts for models to read, pictures and videos as they are. */
export async function convertFile(file: File, options: ReadingOptions = {}): Promise<ConvertedAttachmentFile> {
  const head = await readBytes(file.slice(0, HEAD_LENGTH))
  const kind = kindOf(head)
  if (file.size > MAX_FILE_SIZE && kind !== 'media')
    throw new UnreadableFile('tooLarge')
  if (head.length === 0 && isPictureType(file.type))
    throw new UnreadableFile('damaged')
  const { name, type } = nameFile(file, head)
  const converted = { name, type, size: file.size }
  if (type === 'image/heic' || OTHER_PICTURE.test(new TextDecoder('latin1').decode(head)))
    throw new UnreadableFile('otherPicture')
  if (kind === 'picture')
    await checkPicture(file)
  if (kind === 'picture' || kind === 'media')
    return { ...converted, content: file }
  const bytes = await readBytes(file)
  if (kind === 'text' && bytes.length > 0 && options.maxChars === undefined && isPlainUtf8(bytes) && !isMail(bytes) && !markupKindOf(name, bytes))
    return { ...converted, content: file }
  const { metadata, pieces } = await readDocument(bytes, name, options)
  const { text, isRead, gaps } = await joinPieces(pieces, options)
  const note = !isRead ? { hasText: false as const } : gaps.pages + gaps.files > 0 && { gaps }
  // A scan would otherwise reach the model as an empty file that nobody explains.
  return { ...converted, content: text || (kind === 'pdf' ? NO_TEXT : ''), documentMetadata: metadata, ...note }
}
