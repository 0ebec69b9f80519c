/*
 * Exports a stack or a folder of stacks into an archive file. Both ways lead through writeArchive,
 * which asks for a path, runs a job and lets the desktop side write the file, with metadata that a
 * callback describes. The callback runs inside the job, so a failure to read the stacks counts as
 * a failed export. After a folder's export, the user is told which stacks the archive lacks.
 */
import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { tellDone, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { foldersBelow } from '#ui/data/folderTree.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { choosePaths } from '#ui/kit/overlays/choosePaths.ts'
import { fetchKnowledgeStackById, fetchKnowledgeStackFolders, fetchKnowledgeStacks, fetchKnowledgeStacksByFolder, stillThere } from '../records/knowledgeStacks.ts'
import { listen } from '../sources/stackFiles.ts'
import { archiveName, folderMetadata, stackMetadata } from './exportRecords.ts'

/**
 * Resolves to true only if the archive was written. Cancelling the dialog and a failed export both
 * give false, so callers can tie later steps to the result without catching errors.
 */
async function writeArchive(
  name: string,
  defaultFileName: string,
  describe: (workspaceSlug: string) => Promise<KnowledgeStackExportMetadata>,
): Promise<boolean> {
  const desktop = requireDesktopApi()
  // choosePaths works with a list of paths, so a dialog closed without a choice, which answers
  // with null or undefined, becomes an empty list.
  const showDialog = async () => [await desktop.sendAndReceive('knowledgeStackV2:selectExportPath', { defaultFileName })].flatMap(path => path ?? [])
  const [outputPath] = await choosePaths('new', t('knowledgeStack.export.stack'), showDialog, defaultFileName)
  if (!outputPath)
    return false
  const exported = await Result.from(() => runJob({ name: t('knowledgeStack.export.job', { name }) }, async ({ signal, report }) => {
    // Ties progress and cancelling to this one job, as several exports may run at once.
    const exportId = generateId()
    // Listening starts before the request is sent, so early progress is not lost. Reports of other
    // exports are passed over, and an overall progress of 45 is reported as 0.45.
    const stop = listen(
      'knowledgeStackV2:exportProgress',
      progress => progress.exportId === exportId && progress.overallProgress !== undefined && report({ progress: progress.overallProgress / 100 }),
    )
    // Aborting merely asks the other side to stop. The job still waits for the answer to the
    // export request and ends with it.
    signal.addEventListener('abort', () => desktop.send('knowledgeStackV2:cancelExport', { exportId }))
    try {
      const answer = await desktop.sendAndReceive('knowledgeStackV2:export', {
        metadata: await describe(useWorkspacesStore().activeWorkspace!.slug),
        outputPath,
        exportId,
      })
      if (!answer.success)
        throw new Error(answer.error || 'Export failed')
    }
    finally {
      // Runs after success and failure alike; otherwise a listener would stay behind with each
      // export.
      stop()
    }
  }))
  // The list of jobs shows why.
  if (exported.isErr)
    logWarn('[ks2] export failed', exported.error)
  else
    tellDone(t('knowledgeStack.export.done', { path: outputPath }), 5000)
  return exported.isOk
}

/** Only composed stacks can be exported: an archive carries what was composed. */
const isExportable = ({ vectorInfo }: KnowledgeStackRow) => vectorInfo !== null

/**
 * Fetches the stack anew by its id, so the archive describes it as it is when the job runs, not as
 * it was when the user clicked.
 */
export async function describeStack(id: string, slug: string): Promise<KnowledgeStackExportMetadata> {
  return stackMetadata(stillThere(await fetchKnowledgeStackById(id)), slug)
}

export async function describeFolder(folder: KnowledgeStackFolderRow, slug: string): Promise<KnowledgeStackExportMetadata> {
  // Takes the stacks that lie directly in this folder. Those in subfolders are not part of the
  // archive, which is why tellLeftOut looks further down.
  const stacks = (await fetchKnowledgeStacksByFolder(folder.id)).filter(isExportable)
  // Without this, a folder of uncomposed stacks would yield an archive with no stacks in it.
  if (!stacks.length)
    throw new Error('No knowledge stacks found in folder')
  return folderMetadata(folder, stacks, slug)
}

/** Writes a stack with all that was composed from it into an archive that the user names. */
export function exportStack({ id, title }: KnowledgeStackRow): Promise<boolean> {
  return writeArchive(title, archiveName(title, 'knowledge-stack'), slug => describeStack(id, slug))
}

/** All composed stacks of a folder in one archive. */
export async function exportFolder(folder: KnowledgeStackFolderRow): Promise<void> {
  // The notice follows a written archive only: after a cancelled or failed export, nothing was
  // exported that a list of exceptions could refer to.
  if (await writeArchive(folder.name, archiveName(folder.name, 'knowledge-stacks'), slug => describeFolder(folder, slug)))
    await tellLeftOut(folder)
}

/** Names the stacks that were not exported: a user who deletes the folder afterwards would delete them, too. */
export async function tellLeftOut({ id }: KnowledgeStackFolderRow): Promise<void> {
  // Folders at any depth count here, because deleting a folder concerns what lies below it, too.
  const below = foldersBelow([id], await fetchKnowledgeStackFolders())
  // Of the folder's own stacks, the uncomposed ones were left out; of those further down, all
  // were. With A composed and B not, and a composed C in a subfolder, the notice names B and C. A
  // stack without a folder is looked up as an empty string.
  const leftOut = (await fetchKnowledgeStacks()).filter(stack => below.has(stack.folderId ?? '') && (stack.folderId !== id || !isExportable(stack)))
  if (leftOut.length)
    useAppToast().add({ severity: 'warn', summary: t('knowledgeStack.export.leftOut'), detail: formatList(leftOut.map(({ title }) => title)) })
}
