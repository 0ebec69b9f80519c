/*
 * Runs the import of shared stacks as a job: the desktop process downloads them, and whoever
 * answers takeInStacks puts the result into the target folder. Progress arrives as events beside
 * the request, so the listener has to be in place before the request is sent.
 */
import type { ArtifactsEvents, ImportFromCloudRequest } from '#shared/channels/artifacts.ts'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { answerOf } from '#ui/core/room.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { accountAccess } from './uploads.ts'

type DownloadProgress = ArtifactsEvents[typeof ARTIFACTS_IPC_CHANNELS.DOWNLOAD_PROGRESS]
type SharedStacks = Pick<ImportFromCloudRequest, 'teamId' | 'scope' | 'folderId' | 'itemId' | 'name'>

/** Brings stacks of the team into a folder of the workspace. */
export function importSharedStacks(stacks: SharedStacks, targetFolderId?: string) {
  const desktop = requireDesktopApi()
  return runJob({ name: t('cloud.sharing.importJob', { name: stacks.name }) }, async ({ signal, report }) => {
    // The channel counts to 100 and the job to 1, so 45 becomes 0.45. An unknown percentage stays
    // undefined instead of turning into NaN.
    const hear = (_: unknown, { percent }: DownloadProgress) => report({ progress: percent === undefined ? undefined : percent / 100 })
    desktop.on(ARTIFACTS_IPC_CHANNELS.DOWNLOAD_PROGRESS, hear)
    try {
      const { result } = await desktop.sendAndReceive(ARTIFACTS_IPC_CHANNELS.IMPORT_FROM_CLOUD, { ...await accountAccess(), ...stacks, artifactType: 'knowledgeStack', workspaceSlug: useWorkspacesStore().activeWorkspace!.slug })
      if (!result.success)
        throw new Error(result.error)
      // Another workspace may be open by now.
      signal.throwIfAborted()
      return await answerOf('takeInStacks')!(result.metadata, { folderId: targetFolderId })
    }
    finally {
      // Also runs after a failure or an abort. Otherwise later downloads would go on reporting
      // into this ended job. It takes the same function that was registered.
      desktop.off(ARTIFACTS_IPC_CHANNELS.DOWNLOAD_PROGRESS, hear)
    }
  })
}
