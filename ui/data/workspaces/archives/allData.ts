import { VORN_BACKUP_FILE_NAME } from '#ui/core/constants/workspaces.ts'
import { downloadBlobAsFile } from '#ui/core/downloads.ts'
import { forgetAllDrafts } from '#ui/core/drafts.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { finishOpenWork } from '#ui/core/onBeforeQuit.ts'
import { Result } from '#ui/core/result.ts'
import { replaceAllDatabases } from '#ui/data/database/databaseLocation.ts'
import { assertUsableDatabase } from './archivedDatabase.ts'
import { archiveStorage } from './archiveStorage.ts'

/** All workspaces as one archive, offered as a download. */
export function exportAllData({ signal }: { signal?: AbortSignal } = {}): Promise<Result<string>> {
  return Result.from(async () => {
    const archive = await archiveStorage().pack({ signal })
    downloadBlobAsFile(archive, `${VORN_BACKUP_FILE_NAME}_${new Date().toISOString().slice(0, 10)}.zip`)
    return 'Successfully exported all data'
  })
}

interface ImportOptions {
  zippedDataFile: Blob
  keepCustomWorkspaceLocations?: boolean
  /** Heard until the data are replaced, which happens as a whole. */
  signal?: AbortSignal
}

/** Puts a backup in the place of all data. Everything in it is tested before anything that exists is touched. */
export function importAllData({ zippedDataFile, keepCustomWorkspaceLocations = false, signal }: ImportOptions): Promise<Result<string>> {
  return Result.from(async () => {
    const archive = await archiveStorage().open(zippedDataFile, signal)
    try {
      const folders = archive.folders.flatMap(({ name, database }) => database ? [{ name, database }] : [])
      if (folders.length === 0)
        throw new Error('No valid workspace data (vorn.cloud.db) found in backup file')
      folders.forEach(({ name, database }) => assertUsableDatabase(database, name))
      signal?.throwIfAborted()
      await replaceData(() => archive.replaceAll(folders.map(({ name }) => name), keepCustomWorkspaceLocations))
      return 'Successfully imported all data'
    }
    finally {
      await archive.close()
    }
  })
}

export function clearAllData(): Promise<Result<string>> {
  return Result.from(async () => {
    await replaceData(() => archiveStorage().clear())
    forgetAllDrafts()
    // Also copies of sources that were never composed, which belong to no store.
    const stacks = await Result.from(async () => globalThis.desktopApi?.sendAndReceive('knowledgeStackV2:deleteAllData'))
    if (stacks.isErr)
      logError('Files of knowledge stacks stay behind', stacks.error)
    return 'Successfully cleared all data'
  })
}

/** The page still holds the old data and must begin anew afterwards. */
async function replaceData(work: () => Promise<void>): Promise<void> {
  await finishOpenWork()
  await replaceAllDatabases(work, t('manageData.restartFirst'))
}
