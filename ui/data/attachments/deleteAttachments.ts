/*
 * Deletes the files first and the rows last, so a failed file deletion leaves the rows in place
 * for another try. Files that other rows still use are kept. The names that will go are marked
 * before the directory is listed and stay marked until the work ends, well or badly. Whatever
 * throws on the way is logged and becomes an error Result.
 */
import type { AttachmentRow } from '../schema/schema.ts'
import { and, inArray, notInArray } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { deleteWorkspaceFile, listWorkspaceDirectory } from '../files/workspaceFiles.ts'
import { schemaAttachments as attachments } from '../schema/schema.ts'
import { fullAttachmentPath, fullWorkspaceAttachmentsPath } from '../workspaces/workspacePaths.ts'
import { fileOfTextCache, markAsGoing } from './textCaches.ts'

/**
 * A file that is already gone counts as deleted; any other error is thrown on and keeps the rows
 * from being deleted.
 */
function ignoreMissing(error: DOMException) {
  if (error.name !== 'NotFoundError')
    throw error
}

/** Copied and migrated rows can share a file: it stays until the last of them goes. */
async function findFreeFileIds(rows: readonly AttachmentRow[]): Promise<string[]> {
  const fileIds = [...new Set(rows.map(({ fileId }) => fileId))]
  const others = await getWorkspaceDb().select({ fileId: attachments.fileId }).from(attachments).where(
    and(inArray(attachments.fileId, fileIds), notInArray(attachments.id, rows.map(({ id }) => id))),
  )
  // If rows 1 and 2 share a file and only row 1 goes, row 2 turns up in others and the file stays.
  return fileIds.filter(fileId => !others.some(other => other.fileId === fileId))
}

/** Deletes files, their converted texts and, once all files are gone, the rows. */
export async function deleteAttachments(rows: readonly AttachmentRow[], workspaceSlug: string): Promise<Result<AttachmentRow[]>> {
  if (rows.length === 0)
    return Result.ok([])
  // Does nothing until marks exist, so the finally block can call it even when the search for free
  // files throws.
  let liftMarks = () => {}
  try {
    const fileIds = await findFreeFileIds(rows)
    // A migrated PDF has its text beside it, under the name without the ending.
    const names = fileIds.flatMap(fileId => fileId.endsWith('.pdf.migrated') ? [fileId, fileId.replace(/\.migrated$/, '')] : [fileId])
    liftMarks = markAsGoing(names.map(name => fullAttachmentPath(workspaceSlug, name)))
    const files = await listWorkspaceDirectory(fullWorkspaceAttachmentsPath(workspaceSlug)).catch((error) => {
      ignoreMissing(error)
      return []
    })
    const goingNames = new Set(names)
    // 'a.pdf.text-cache-x' maps to 'a.pdf' and goes with it. The second test catches a file whose
    // own name merely looks like that of a text.
    const going = files.filter(({ name }) => goingNames.has(fileOfTextCache(name) ?? name) || goingNames.has(name))
    await Promise.all(going.map(({ path }) => deleteWorkspaceFile(path).catch(ignoreMissing)))
    return Result.ok(await deleting('attachment', getWorkspaceDb().delete(attachments).where(inArray(attachments.id, rows.map(({ id }) => id))).returning()))
  }
  catch (error) {
    logError('Failed to delete attachments', error)
    return Result.err(new Error('Failed to delete attachments', { cause: error }))
  }
  finally {
    liftMarks()
  }
}
