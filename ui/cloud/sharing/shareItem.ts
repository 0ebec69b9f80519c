/*
 * Shares one item with a team in two steps. First prepareUpload gathers what is needed and may ask
 * the user, then the function it returns uploads inside a job. Nothing is listed as a job until
 * the user has agreed. Failures before the job are told directly, while those within it are put
 * into readable words, logged and thrown again, so that the caller gets false.
 */
import type { JobControl } from '#ui/core/background/jobs.ts'
import type { SharedItem } from '#ui/data/exchange/teamSharing.ts'
import type { Team } from '../account/accountProfile.ts'
import type { UploadOptions } from './uploads.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize } from '#ui/core/i18n/languageFormats.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useProfileStore } from '../account/profileStore.ts'
import { ACCOUNT } from '../account/signOut.ts'
import { describeArtifactError } from './describeArtifactError.ts'
import { mayShareStacks, shareFolder, StacksNotShared } from './shareStacks.ts'
import { isUploading, uploadJsonArtifact, uploadStack } from './uploads.ts'

type Upload = (control: JobControl) => Promise<void>

function optionsOf({ signal, report }: JobControl): UploadOptions {
  return {
    signal,
    // A percent of 45 is reported as 0.45. Without a total, or with a total of zero, the job shows
    // no byte counts.
    onProgress: ({ percent, bytesSent, totalBytes }) => report({
      progress: percent === undefined ? undefined : percent / 100,
      detail: totalBytes ? t('cloud.sharing.bytes', { sent: formatByteSize(bytesSent), total: formatByteSize(totalBytes) }) : undefined,
    }),
  }
}

/** Answers the function that uploads the item; nothing when the user decides against it. */
async function prepareUpload(item: SharedItem, { id: teamId, name: teamName }: Team): Promise<Upload | undefined> {
  const { id: itemId, name } = item
  // Items that carry their document are uploaded as JSON without a question. The others are
  // stacks, which have to be described first.
  if ('document' in item)
    return control => uploadJsonArtifact({ teamId, artifactType: item.kind, scope: 'single', itemId, name, data: item.document, ...optionsOf(control) })

  const metadata = await item.describe(useWorkspacesStore().activeWorkspace!.slug)
  // Asked with the description at hand, and before any upload starts.
  if (!await mayShareStacks(name, teamName, metadata))
    return undefined
  // A folder goes through shareFolder, which receives the whole job control. A single stack needs
  // only its signal and progress.
  return metadata.exportType === 'folder'
    ? control => shareFolder(metadata, teamId, control)
    : control => uploadStack({ teamId, artifactType: 'knowledgeStack', scope: 'single', itemId, name, exportMetadata: metadata }, optionsOf(control))
}

/** Gives the team that the user was shown a copy of something, also when they work in another one by now. What goes wrong stays in the list of jobs. */
export async function shareItem(item: SharedItem, team: Team): Promise<boolean> {
  const { id: itemId, name, kind } = item
  // Refuses a second upload of the same item while the first one runs.
  if (isUploading(itemId)) {
    tellError(t('cloud.sharing.isRunning'))
    return false
  }
  // A failed preparation is told here and becomes undefined, like a refusal by the user, so both
  // end in false below.
  const upload = (await Result.from(() => prepareUpload(item, team))).unwrap(prepared => prepared, error => void tellError(error.message))
  if (!upload)
    return false

  // Naming the account as the place written into lets signOut find this job and stop it before the
  // session ends.
  const shared = await Result.from(() =>
    runJob({ name: t(kind === 'knowledgeStackFolder' ? 'cloud.sharing.folderJob' : 'cloud.sharing.job', { name }), writesInto: [ACCOUNT] }, async (control) => {
      try {
        await upload(control)
      }
      catch (error) {
        // StacksNotShared already has a message for the user. Other errors may hold status lines
        // or markup, which are taken out first.
        const errorHint = error instanceof StacksNotShared ? error.message : describeArtifactError(error)
        // A cancelled upload is no failure to report, so it skips the notice and the new profile
        // request.
        if (!control.signal.aborted) {
          // The upload may have failed because the account or the team is gone.
          void useProfileStore().fetchProfile(true)
          void useNotificationLogger().exposeError({
            message: t('cloud.sharing.failed'),
            metadata: { teamId: team.id, itemId, name, artifactType: kind, error: String(error), errorMessage: errorHint },
          })
        }
        // Thrown again so that the job counts as failed and shareItem answers false. The cause
        // keeps the original error.
        throw new Error(errorHint || t('cloud.sharing.failed'), { cause: error })
      }
    }),
  )
  if (shared.isOk)
    tellDone(t('cloud.sharing.done', { name }))
  return shared.isOk
}
