import type { ReadingProgress } from './documentReader.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { isGoing, textCachePath } from '#ui/data/attachments/textCaches.ts'
import { deleteWorkspaceFile, getWorkspaceFile, readWorkspaceFile, workspaceFileExists, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { TRUNCATION_NOTE } from './documentReader.ts'
import { HEAD_LENGTH, kindOf, MAIL_HEAD_LENGTH } from './fileKind.ts'
import { isMail } from './mailHead.ts'
import { convertBesidePage } from './readBesidePage.ts'
import { decodeText } from './readPlainText.ts'
import { isPhoneText } from './shortening/phoneText.ts'
import { readBytes } from './unreadableFile.ts'

interface AttachmentTextRequest {
  /** The workspace's folder of attachments. */
  attachmentsPath: string
  fileId: string
  /** Callers with limits of their own keep their converted texts apart. */
  cacheScope?: string
  signal?: AbortSignal
  onProgress?: (progress: ReadingProgress) => void
  maxChars?: number
  maxPdfPages?: number
  maxPdfBytes?: number
  maxPdfTextItemsPerPage?: number
  maxPdfCharsPerPage?: number
  timeoutMs?: number
}

const MEGABYTE = 1024 * 1024
const MAX_CHARS = 2_000_000
const MAX_PDF_PAGES = 1000
const MAX_PDF_BYTES = 200 * MEGABYTE
const TIMEOUT_MS = 120_000
const MAX_BYTES_PER_CHARACTER = 4

/** PDFs that an earlier version moved here lie under their name with this ending, their text often under the name itself. */
async function resolveMigratedAttachmentPath(path: string): Promise<string> {
  const textPath = path.replace(/\.migrated$/, '')
  return path.endsWith('.pdf.migrated') && await workspaceFileExists(textPath) ? textPath : path
}

/** The text of contacts, recorded ways and notebooks is much shorter than the file, and would be cut off with it. */
function isMostlyLeftOut(head: Uint8Array): boolean {
  const text = new TextDecoder().decode(head)
  return isPhoneText(text) || /"(?:cell_type|nbformat)"/.test(text)
}

async function readStoredText(file: Blob, head: Uint8Array, path: string, maxChars: number): Promise<string> {
  const maxBytes = isMostlyLeftOut(head) ? file.size : (maxChars + 1) * MAX_BYTES_PER_CHARACTER
  const bytes = await readBytes(file.slice(0, maxBytes))
  // Texts of PDFs were once stored with null characters for blanks.
  const text = await decodeText(/\.pdf\b/i.test(path) ? bytes.map(byte => byte || 0x20) : bytes)
  // `decodeText` leaves out the data of pictures: a text can be short, and still be cut off.
  return text.length > maxChars || file.size > maxBytes
    ? `${text.slice(0, maxChars)}${TRUNCATION_NOTE}\n- Reached text size safety limit (${maxChars.toLocaleString('en-US')} characters).`
    : text
}

function sizeRefusal(size: number, limit: number) {
  return `PDF conversion skipped to prevent memory issues.

File size: ${(size / MEGABYTE).toFixed(1)} MB
Safety limit: ${(limit / MEGABYTE).toFixed(0)} MB

Split this PDF into smaller sections to include it in context safely.`
}

/** A file may be deleted while its text is being converted; nothing must be left of it then. */
async function keepText(path: string, cachePath: string, text: string, signal?: AbortSignal): Promise<void> {
  const check = () => {
    signal?.throwIfAborted()
    if (isGoing(path))
      throw new DOMException('The attachment is being deleted', 'AbortError')
  }
  check()
  try {
    await writeWorkspaceFile(cachePath, text)
  }
  catch (error) {
    logWarn('Failed to persist attachment conversation text cache', cachePath, error)
  }
  try {
    check()
  }
  catch (error) {
    await deleteWorkspaceFile(cachePath).catch(() => {})
    throw error
  }
}

/**
 * The text of a stored attachment, within limits. Most files hold their text since they were added;
 * those that came by other ways as they were are converted once.
 */
export async function readAttachmentText(request: AttachmentTextRequest): Promise<string> {
  const {
    attachmentsPath,
    fileId,
    cacheScope,
    signal,
    onProgress,
    maxChars = MAX_CHARS,
    maxPdfPages = MAX_PDF_PAGES,
    maxPdfBytes = MAX_PDF_BYTES,
    timeoutMs = TIMEOUT_MS,
  } = request
  signal?.throwIfAborted()
  const path = await resolveMigratedAttachmentPath(`${attachmentsPath}/${fileId}`)
  const file = await readWorkspaceFile(path)
  signal?.throwIfAborted()
  const head = await readBytes(file.slice(0, MAIL_HEAD_LENGTH))
  const kind = kindOf(head.subarray(0, HEAD_LENGTH))
  // Earlier versions stored mails as they were.
  if (kind === 'text' && !isMail(head))
    return readStoredText(file, head, path, maxChars)

  const cachePath = textCachePath(path, cacheScope)
  const cached = await (await getWorkspaceFile(cachePath).catch(() => undefined))?.text()
  signal?.throwIfAborted()
  if (cached?.trim())
    return cached
  if (kind === 'pdf' && file.size > maxPdfBytes)
    return sizeRefusal(file.size, maxPdfBytes)
  const { content } = await convertBesidePage(file, {
    signal,
    onProgress,
    maxChars,
    maxPages: maxPdfPages,
    maxTextItemsPerPage: request.maxPdfTextItemsPerPage,
    maxCharsPerPage: request.maxPdfCharsPerPage,
    timeoutMs,
  })
  const text = typeof content === 'string' ? content : ''
  await keepText(path, cachePath, text, signal)
  return text
}
