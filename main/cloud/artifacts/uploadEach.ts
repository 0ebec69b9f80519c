/*
 * Sends items one at a time through an upload function that the caller supplies, and collects what
 * arrived and what failed. Each item is matched by its id to a presigned target, gets the abort
 * signal kept for that id, and ends up in one of the two result lists. A failure during an upload
 * is also told to the window, while an item without a target is only recorded.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ArtifactUploadReport } from '#shared/channels/artifacts.ts'
import type { ArtifactIdentity, PresignAnswerItem } from '#shared/cloud/artifactsApiClient.ts'
import type { SignalOf } from './runningUploads.ts'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { NO_ADDRESS } from './artifactRecords.ts'

interface ListedItem { identity: ArtifactIdentity, name: string }

interface UploadEachOptions {
  targets: PresignAnswerItem[]
  signalOf: SignalOf
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

export const CANCELLED = 'Cancelled'

/** The first answer for an id counts. */
export function findTarget(targets: PresignAnswerItem[], itemId: string | undefined) {
  return itemId ? targets.find(({ request }) => request?.identity.itemId === itemId) : undefined
}

/** One after the other; what fails does not keep the next from going. */
export async function uploadEach<Item extends ListedItem>(
  items: Item[],
  { targets, signalOf, notifyToWindow, log }: UploadEachOptions,
  upload: (item: Item, target: PresignAnswerItem, signal: AbortSignal) => Promise<void>,
): Promise<{ uploadedIds: string[], errors: ArtifactUploadReport['errors'] }> {
  const uploadedIds: string[] = []
  const errors: ArtifactUploadReport['errors'] = []
  for (const item of items) {
    const { name, identity: { itemId } } = item
    const target = findTarget(targets, itemId)
    if (!itemId || !target) {
      errors.push({ itemId, name, error: NO_ADDRESS })
      continue
    }
    const signal = signalOf(itemId)
    try {
      await upload(item, target, signal)
      uploadedIds.push(itemId)
    }
    catch (failure) {
      // The signal decides, not the kind of failure: once it is aborted, whatever upload threw
      // counts as cancelled and stays out of the error log.
      const error = signal.aborted ? CANCELLED : String(failure)
      if (!signal.aborted)
        log.error(`"${name}" could not be uploaded:`, failure)
      errors.push({ itemId, name, error })
      // A cancelled item also goes to 100 percent; a failed one carries no percent.
      notifyToWindow(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, {
        objectKey: target.presigned.objectKey,
        itemId,
        name,
        error,
        ...signal.aborted && { percent: 100 },
      })
    }
  }
  return { uploadedIds, errors }
}
