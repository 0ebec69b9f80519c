import { fullAttachmentPath, fullWorkspacePath } from '#ui/core/constants/workspaces.ts'
import { deleteWorkspaceFile, listWorkspaceDirectory, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'

type FileContent = Parameters<typeof writeWorkspaceFile>[1]

/** For each file whose row is still to come lies an empty one of its name here. */
const marksPath = (slug: string) => `${fullWorkspacePath(slug)}/arriving`

/** Of this page: they are under way, not left behind. */
const arriving = new Set<string>()

const deleteQuietly = (path: string) => deleteWorkspaceFile(path).catch(() => {})

/** Stores the file of an attachment and then its row: both, or neither. */
export async function storeFileWithRow<Row>(slug: string, fileId: string, content: FileContent, storeRow: () => Promise<Row>): Promise<Row> {
  const mark = `${marksPath(slug)}/${fileId}`
  const path = fullAttachmentPath(slug, fileId)
  arriving.add(fileId)
  try {
    await writeWorkspaceFile(mark, '')
    await writeWorkspaceFile(path, content)
    return await storeRow()
  }
  catch (error) {
    await deleteQuietly(path)
    throw error
  }
  finally {
    await deleteQuietly(mark)
    arriving.delete(fileId)
  }
}

/** Removes the files for which the end of the program has left no time to be named by a row. */
export async function removeUnnamedFiles(slug: string, isNamed: (fileId: string) => Promise<boolean>): Promise<void> {
  for (const { name, path } of await listWorkspaceDirectory(marksPath(slug)).catch(() => [])) {
    if (arriving.has(name))
      continue
    if (!await isNamed(name))
      await deleteQuietly(fullAttachmentPath(slug, name))
    await deleteQuietly(path)
  }
}
