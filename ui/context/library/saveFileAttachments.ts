/*
 * Converts files to readable content and stores each as a workspace file with an attachment row.
 * The files run side by side after the target folder has been ensured, and each ends as either a
 * saved row or a failure with its error. Callers therefore have to look at the failed list, since
 * a file that cannot be read does not reject the whole call.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { ReadingProgress } from '../reading/documentReader.ts'
import { logError } from '#ui/core/log/log.ts'
import { storeFileWithRow } from '#ui/data/attachments/arrivingFiles.ts'
import { ensureDefaultContextStudioFolder } from '#ui/data/attachments/attachmentFolders.ts'
import { saveAttachmentRecords } from '#ui/data/attachments/attachments.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/data/folders.ts'
import { isPictureType } from '../reading/fileKind.ts'
import { convertBesidePage } from '../reading/readBesidePage.ts'
import { newFileId } from './newFileId.ts'

interface SavingOptions {
  /** Of the workspace that the files go into. */
  slug: string
  /** How the files came: "upload", "screenshot", "drop", "generation", "annotation" or "agent". */
  source?: string
  folderId?: string
  /** The web address that a file comes from. */
  url?: string
  signal?: AbortSignal
  onProgress?: (file: File, progress: ReadingProgress) => void
}

interface SavedFiles {
  saved: AttachmentRow[]
  failed: { file: File, error: Error }[]
}

export async function ensureTargetFolder(folderId: string): Promise<void> {
  // Only the default folder is created on demand. A failure here is logged and the saving goes on.
  const ensured = folderId === DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID ? await ensureDefaultContextStudioFolder() : undefined
  if (ensured?.isErr)
    logError('Failed to ensure default Context Studio folder', ensured.error)
}

async function saveFile(file: File, { slug, source = 'upload', folderId, url, signal, onProgress }: SavingOptions): Promise<AttachmentRow> {
  const { name, type, size, content, documentMetadata, hasText, gaps } = await convertBesidePage(file, {
    signal,
    onProgress: progress => onProgress?.(file, progress),
  })
  const fileId = newFileId(name)
  return storeFileWithRow(slug, fileId, content, async () => {
    // The conversion may take long, so the signal is checked once more just before the row is
    // written: a cancelled file gets no row.
    signal?.throwIfAborted()
    const rows = await saveAttachmentRecords([{
      name,
      fileId,
      metadata: { type, size, hasText, gaps, ...url && { url }, ...documentMetadata && { documentMetadata: { ...documentMetadata } } },
      extras: { source },
    }], isPictureType(type) ? 'image' : 'document', folderId)
    return rows.unwrap()[0]!
  })
}

/** Adds files to the library, each on its own: one that cannot be read does not keep the others out. */
export async function saveFileAttachments(files: readonly File[], options: SavingOptions): Promise<SavedFiles> {
  await ensureTargetFolder(options.folderId ?? DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID)
  // Both outcomes become plain values, so Promise.all waits for every file instead of rejecting at
  // the first error.
  const outcomes = await Promise.all(files.map(file => saveFile(file, options).then(row => ({ row }), (error: Error) => {
    // A cancelled file is still returned as failed, just not logged.
    if (!options.signal?.aborted)
      logError('Failed to save attachment', file.name, error)
    return { file, error }
  })))
  // Three files of which one is unreadable give two saved rows and one failure, in the order of
  // the input.
  return {
    saved: outcomes.flatMap(outcome => 'row' in outcome ? outcome.row : []),
    failed: outcomes.flatMap(outcome => 'error' in outcome ? outcome : []),
  }
}
