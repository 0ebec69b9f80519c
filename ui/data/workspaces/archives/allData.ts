import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { announceDeletion } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { Result } from '#ui/core/result.ts'
import { clearPageStorage } from '#ui/core/system/pageStorage.ts'
import { forgetAllDrafts, forgetEdits } from '#ui/core/typing/drafts.ts'
import { replaceAllDatabases } from '../../database/databaseLocation.ts'
import { VORN_BACKUP_FILE_NAME } from '../workspacePaths.ts'
import { fetchAllWorkspaces } from '../workspaceRows.ts'
import { assertUsableDatabase } from './archivedDatabase.ts'
import { archiveStorage, packWorkspaces } from './archiveStorage.ts'

/** All workspaces as one archive, offered as a download. Answers the files that could not be read and are missing. */
export function exportAllData({ without, signal }: { without?: string[], signal?: AbortSignal } = {}): Promise<Result<string[]>> {
  return Result.from(() => packWorkspaces({ fileName: `${VORN_BACKUP_FILE_NAME}_${new Date().toLocaleDateString('sv')}.zip`, without, signal }))
}

/** A backup that lies unpacked and tested beside the data. */
export interface Backup {
  /** Names of workspaces that exist and are not in the backup. */
  missing: string[]
  /** Replaces all data by the backup, as a whole. */
  restore: (options: { keepsLocations: boolean }) => Promise<Result<void>>
  close: () => Promise<void>
}

/** Refuses what is no whole backup. Nothing that exists is touched yet. */
export function openBackup(file: Blob, signal?: AbortSignal): Promise<Result<Backup>> {
  return Result.from(async () => {
    const archive = await archiveStorage().open(file, signal)
    try {
      const folders = archive.folders.flatMap(({ name, database }) => database ? [{ name, database }] : [])
      const names = folders.map(({ name }) => name)
      const home = folders.find(({ name }) => name === DEFAULT_WORKSPACE_SLUG)
      if (!home)
        throw new Error(names.length > 0 ? t('manageData.singleWorkspace') : 'No valid workspace data (vorn.cloud.db) found in backup file')
      folders.forEach(({ name, database }) => assertUsableDatabase(database, name))
      // A workspace may have been renamed since; its id stays.
      const held = home.database.workspaces.filter(({ slug }) => names.includes(String(slug))).map(({ id }) => id)
      // When today's list is damaged, there is nothing to compare.
      const today = await fetchAllWorkspaces().catch(() => [])
      const missing = today.filter(({ id, slug }) => slug !== DEFAULT_WORKSPACE_SLUG && !held.includes(id))
      signal?.throwIfAborted()
      return {
        missing: missing.map(({ name }) => name),
        restore: ({ keepsLocations }) => Result.from(async () => {
          await replaceData(() => archive.replaceAll(names, keepsLocations))
          forgetEdits()
          await announceDeletion('workspace', missing.map(({ id }) => id))
        }),
        close: archive.close,
      }
    }
    catch (error) {
      await archive.close()
      throw error
    }
  })
}

/** Answers why something stays. */
export function clearAllData(): Promise<Result<string[]>> {
  return Result.from(async () => {
    let remains: string[] = []
    await replaceData(async () => void (remains = await archiveStorage().clear()))
    forgetAllDrafts()
    clearPageStorage()
    await globalThis.desktopApi?.sendAndReceive('window:forgetPages', { ...localStorage })
    return remains
  })
}

/** The page still holds the old data and must begin anew afterwards. */
async function replaceData(work: () => Promise<void>): Promise<void> {
  await finishOpenWork()
  await replaceAllDatabases(work, t('manageData.restartFirst'))
}
