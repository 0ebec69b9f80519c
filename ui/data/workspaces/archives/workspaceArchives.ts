import type { WorkspaceRow } from '../../schema/schema.ts'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { parseWorkspaceMarker, readWorkspaceMarker, workspaceMarkerText } from '../workspaceFolders.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '../workspacePaths.ts'
import { admitWorkspace } from './admitWorkspace.ts'
import { assertUsableDatabase } from './archivedDatabase.ts'
import { archiveStorage, packWorkspaces } from './archiveStorage.ts'

/** One workspace as an archive, offered as a download. Its marker tells the import whose it is. Answers also the files that could not be read and are missing. */
export function exportWorkspace(workspace: WorkspaceRow, signal?: AbortSignal): Promise<Result<{ fileName: string, unreadable: string[] }>> {
  return Result.from(async () => {
    const { id, name, slug } = workspace
    const added = await readWorkspaceMarker(slug) ? {} : { [`${slug}/${WORKSPACE_MARKER_FILE_NAME}`]: workspaceMarkerText(workspace) }
    const fileName = `${id === DEFAULT_VORN_WORKSPACE_ID ? slug : name}.workspace.zip`
    return { fileName, unreadable: await packWorkspaces({ fileName, slugs: [slug], added, signal }) }
  })
}

/** Adds the workspace of an archive to those that exist. */
export async function importWorkspaceZip(file: Blob, signal?: AbortSignal): Promise<Result<WorkspaceRow>> {
  try {
    const archive = await archiveStorage().open(file, signal)
    try {
      const folder = archive.folders.find(({ database }) => database) ?? archive.folders[0]
      if (!folder)
        throw new Error('Failed to extract workspace')
      logInfo('Reading workspace file...', folder.name)
      const marker = parseWorkspaceMarker(await archive.readText(folder.name, WORKSPACE_MARKER_FILE_NAME))
      if (!marker || archive.folders.filter(({ database }) => database).length > 1)
        throw new Error(t('manageData.allWorkspaces'))
      if (!folder.database)
        throw new Error('Failed to extract workspace')
      assertUsableDatabase(folder.database, marker.name)

      signal?.throwIfAborted()
      logInfo('Inserting workspace...', marker.slug)
      // Copies of its conversations and providers in other workspaces name it by its id.
      const { id } = folder.database.workspaces.find(({ slug }) => slug === marker.slug) ?? {}
      return Result.ok(await admitWorkspace({ ...marker, id }, slug => archive.place(folder.name, slug)))
    }
    finally {
      await archive.close()
    }
  }
  catch (error) {
    if (!signal?.aborted)
      logError('Failed to import workspace', error)
    return Result.err(error)
  }
}
