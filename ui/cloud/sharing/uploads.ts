/*
 * Runs uploads in the desktop process and gives them the manners of an abortable promise with
 * progress. The three exported upload functions each build a request and pass it to runUpload,
 * which fetches the access data, guards against double uploads, links the signal and the progress
 * events, and cleans up. They differ in how they read the answer: uploadStacks returns the
 * failures, while the other two throw.
 */
import type { AccountAccess, ArtifactsEvents, FolderSyncRequest, ShareToCloudRequest } from '#shared/channels/artifacts.ts'
import type { ArtifactIdentity } from '#shared/cloud/artifactsApiClient.ts'
import { addressOf } from '#shared/addresses.ts'
import { toBase64 } from '#shared/base64.ts'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getAccountAccessToken } from '../account/accountSessionStore.ts'

type UploadProgress = ArtifactsEvents[typeof ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS]

export interface UploadOptions {
  signal?: AbortSignal
  onProgress?: (progress: UploadProgress) => void
}

const accountAccess = async (): Promise<AccountAccess> => ({ apiBaseUrl: addressOf('accountApi'), authToken: await getAccountAccessToken() })

const wasAborted = () => new DOMException('Upload aborted', 'AbortError')

/** The desktop process knows uploads by their items: a second one of the same item would be stopped with the first. */
const running = new Set<string>()
export const isUploading = (itemId: string): boolean => running.has(itemId)

/** Uploads in the desktop process. Aborting the signal stops the upload there, without waiting until it has tidied up. */
async function runUpload<T>(
  itemIds: string[],
  { signal = new AbortController().signal, onProgress }: UploadOptions,
  send: (access: AccountAccess) => Promise<T>,
): Promise<T> {
  const desktop = requireDesktopApi()
  const access = await accountAccess()
  // Checked after the await, because the signal may have been aborted meanwhile, and a listener
  // added later would not hear of it.
  if (signal.aborted)
    throw wasAborted()
  // No await lies between this check and the adding of the ids, so two calls cannot both pass it.
  // One busy item refuses the whole list.
  if (itemIds.some(id => running.has(id)))
    throw new Error(t('cloud.sharing.isRunning'))
  const cancel = () => itemIds.forEach(itemId => desktop.send(ARTIFACTS_IPC_CHANNELS.CANCEL_UPLOAD, { itemId }))
  // Progress of all uploads comes over one channel, so events of other items are dropped here.
  const hear = (_: unknown, progress: UploadProgress) => itemIds.includes(progress.itemId) && onProgress?.(progress)
  itemIds.forEach(id => running.add(id))
  signal.addEventListener('abort', cancel)
  desktop.on(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, hear)
  // The ids are freed when the desktop process has answered, not when the caller is released by an
  // abort. Otherwise a new upload of the item could start while the old one is still being
  // stopped.
  const uploading = send(access).finally(() => itemIds.forEach(id => running.delete(id)))
  try {
    return await untilAborted(uploading, signal)
  }
  catch (error) {
    // After an abort, callers get an AbortError whatever the upload itself failed with, so they
    // can tell a cancellation by its name.
    throw signal.aborted ? wasAborted() : error
  }
  finally {
    desktop.off(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, hear)
    signal.removeEventListener('abort', cancel)
  }
}

interface JsonArtifactUpload extends ArtifactIdentity, UploadOptions {
  name: string
  data: unknown
  contentType?: string
}

export async function uploadJsonArtifact({ name, data, contentType, signal, onProgress, ...identity }: JsonArtifactUpload): Promise<void> {
  const item = { identity, name, contentBase64: toBase64(JSON.stringify(data)), contentType }
  const report = await runUpload(
    [identity.itemId ?? ''],
    { signal, onProgress },
    access => requireDesktopApi().sendAndReceive(ARTIFACTS_IPC_CHANNELS.UPLOAD_JSON_LIST, { ...access, items: [item] }),
  )
  // The answer can be ok as a whole and still count failed items, so both are looked at.
  if (report.ok && !report.failed)
    return
  const error = report.errors[0]?.error
  // The desktop process reports a cancellation as the text 'Cancelled'. It becomes the same
  // AbortError that an aborted signal gives.
  throw error === 'Cancelled' ? wasAborted() : new Error(error || 'Desktop upload failed')
}

export async function uploadStack(request: Omit<ShareToCloudRequest, keyof AccountAccess> & { itemId: string }, options: UploadOptions): Promise<void> {
  const answer = await runUpload(
    [request.itemId],
    options,
    access => requireDesktopApi().sendAndReceive(ARTIFACTS_IPC_CHANNELS.SHARE_TO_CLOUD, { ...access, ...request }),
  )
  // An answer that is not ok is taken as a cancellation; a rejected request keeps its own error
  // unless the signal was aborted.
  if (!answer.ok)
    throw wasAborted()
}

/** Answers what could not be uploaded. */
export async function uploadStacks(items: FolderSyncRequest['items'], options: UploadOptions): Promise<{ name: string, error: string }[]> {
  // runUpload tracks and cancels by these ids, so each item in the list needs one.
  const itemIds = items.map(({ identity }) => identity.itemId!)
  const sync = (access: AccountAccess) => requireDesktopApi().sendAndReceive(ARTIFACTS_IPC_CHANNELS.SYNC_FOLDER_TO_CLOUD, { ...access, items })
  const { errors } = await runUpload(itemIds, options, sync)
  return errors
}
