import type { WorkspaceDbHandle } from '../database/workspaceDb.ts'
import { eq } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { getActiveWorkspaceDbHandle } from '../database/workspaceDb.ts'
import { deleteWorkspaceFile, listWorkspaceDirectory, writeWorkspaceFile } from '../files/workspaceFiles.ts'
import { schemaAttachments } from '../schema/schema.ts'
import { fullAttachmentPath, fullWorkspacePath } from '../workspaces/workspacePaths.ts'

type FileContent = Parameters<typeof writeWorkspaceFile>[1]

/** For each file whose row is not stored yet, an empty file of the same name lies here. */
const marksPath = (slug: string) => `${fullWorkspacePath(slug)}/arriving`
const markPath = (slug: string, fileId: string) => `${marksPath(slug)}/${fileId}`

/** Files that this page is storing now: they are not left behind. */
const arriving = new Set<string>()

const deleteQuietly = (path: string) => deleteWorkspaceFile(path).catch(() => {})

/** Removes a file that no row names. While that cannot be found out, both it and its mark stay. */
async function settle(slug: string, fileId: string, { client }: WorkspaceDbHandle): Promise<void> {
  const named = await client.getDatabase().select({ id: schemaAttachments.id }).from(schemaAttachments).where(eq(schemaAttachments.fileId, fileId)).limit(1)
  if (named.length === 0)
    await deleteQuietly(fullAttachmentPath(slug, fileId))
  await deleteQuietly(markPath(slug, fileId))
}

/** Stores the file of an attachment and then its row: both, or neither. */
export async function storeFileWithRow<Row>(slug: string, fileId: string, content: FileContent, storeRow: () => Promise<Row>): Promise<Row> {
  const database = getActiveWorkspaceDbHandle()
  arriving.add(fileId)
  try {
    await writeWorkspaceFile(markPath(slug, fileId), '')
    await writeWorkspaceFile(fullAttachmentPath(slug, fileId), content)
    const row = await storeRow()
    await deleteQuietly(markPath(slug, fileId))
    return row
  }
  catch (error) {
    // The row may be stored all the same, when only the answer was lost.
    await settle(slug, fileId, database).catch(error => logWarn('The next start finds out whether a file is needed', fileId, error))
    throw error
  }
  finally {
    arriving.delete(fileId)
  }
}

/** Removes files whose row was not stored before the program ended. */
export async function removeUnnamedFiles(slug: string): Promise<void> {
  // Taken now, since another workspace may be opened meanwhile, whose rows name none of these files.
  const database = getActiveWorkspaceDbHandle()
  for (const { name } of await listWorkspaceDirectory(marksPath(slug)).catch(() => [])) {
    if (!arriving.has(name))
      await settle(slug, name, database)
  }
}
