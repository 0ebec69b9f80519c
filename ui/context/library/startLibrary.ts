/*
 * Prepares the attachment library at start: it registers the clean-up of references first, then
 * releases interrupted processing and clears unnamed files of the active workspace.
 */
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { removeUnnamedFiles } from '#ui/data/attachments/arrivingFiles.ts'
import { attachmentHolders } from '#ui/data/attachments/attachmentHolders.ts'
import { releaseInterruptedProcessing } from '#ui/data/attachments/attachments.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

/** Nothing may refer to a deleted attachment any more, whichever room keeps it. */
async function removeReferences(ids: string[]): Promise<void> {
  // Each holder catches its own error, so one failing kind does not stop the others.
  await Promise.all(attachmentHolders().map(({ id, removeAll }) => removeAll(ids).catch(error => logError('Deleted attachments are still named', id, error))))
}

export async function startLibrary(): Promise<void> {
  onDeleted('attachment', removeReferences)
  await releaseInterruptedProcessing()
  const workspaces = useWorkspacesStore()
  // The active workspace is read only after loading; without one, no files are removed.
  await workspaces.ensureLoaded()
  if (workspaces.activeWorkspace)
    await removeUnnamedFiles(workspaces.activeWorkspace.slug)
}
