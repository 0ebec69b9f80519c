/*
 * Copies a workspace's files from the browser's storage into native storage while its database is
 * held. The other files are written first and the database is imported at the end; an error on the
 * way removes what was written and the configured location, then reaches the caller as a failed
 * result. After a successful copy the client is destroyed if this workspace is the open one.
 */
import type { WorkspaceRow } from '../../schema/schema.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { holdDatabase } from '../../database/databaseLocation.ts'
import { isNativeWorkspaceStorageAvailable } from '../../database/nativeDatabase.ts'
import { getActiveWorkspaceDbHandle } from '../../database/workspaceDb.ts'
import { writeNativeFileBytes } from '../../files/nativeFiles.ts'
import { fullWorkspaceDbPath, fullWorkspacePath } from '../workspacePaths.ts'
import { readBrowserWorkspace } from './browserArchives.ts'

/** Takes a workspace over from the browser's storage, where its copy stays. Its queries wait meanwhile and then go to the new place. */
export function migrateWorkspaceToNativeStorage({ slug }: Pick<WorkspaceRow, 'slug'>, storageParentPath: string): Promise<Result<void>> {
  return Result.from(async () => {
    if (!isNativeWorkspaceStorageAvailable())
      throw new Error('Native workspace storage is only available in the desktop app')
    const { sendAndReceive } = requireDesktopApi()
    const [folder, dbPath] = [fullWorkspacePath(slug), fullWorkspaceDbPath(slug)]
    // This check must stay ahead of the copying: a failure there empties the folder, which would
    // delete the data of a workspace that is native already.
    if (await sendAndReceive('workspaceStorage:exists', { path: dbPath }))
      throw new Error('Workspace is already stored as a native SQLite file')

    await holdDatabase(dbPath, async () => {
      try {
        await sendAndReceive('workspaceStorage:locationConfigure', { slug, parentPath: storageParentPath })
        await sendAndReceive('workspaceStorage:dirCreate', { path: folder })
        // Stays undefined when the browser's folder holds no database; the import then throws and
        // the copy is undone.
        let database: Blob | undefined
        for await (const { path, file } of readBrowserWorkspace(slug)) {
          if (`${folder}/${path}` === dbPath)
            database = file
          else
            await writeNativeFileBytes(`${folder}/${path}`, file)
        }
        // The database comes last: the workspace is looked for where its database lies.
        await sendAndReceive('workspaceStorage:dbImport', { dbPath, data: await database!.arrayBuffer() })
      }
      catch (error) {
        // Logs its own failures instead of throwing them, so the error passed on is the one that
        // stopped the copy.
        await undo(slug)
        throw error
      }
      // Past the try block, so an error from here on no longer deletes the copied files.
      const active = getActiveWorkspaceDbHandle()
      if (active.dbPath === dbPath)
        await active.client.destroy()
    })
  })
}

/** Deletes file by file: deleting the folder itself would also delete what belongs to the workspace elsewhere. */
async function undo(slug: string): Promise<void> {
  const { sendAndReceive } = requireDesktopApi()
  const path = fullWorkspacePath(slug)
  try {
    // The first failed deletion ends the loop, and the remaining entries stay.
    for (const { name } of await sendAndReceive('workspaceStorage:list', { path }))
      await sendAndReceive('workspaceStorage:fileDelete', { path: `${path}/${name}`, recursive: true })
  }
  catch (error) {
    logWarn('Failed to clean up partial native workspace migration', error)
  }
  // Stands outside the try block, so the location is removed even when files could not be deleted.
  await sendAndReceive('workspaceStorage:locationRemove', { slug }).catch(error => logWarn('Failed to clean up workspace location', error))
}
