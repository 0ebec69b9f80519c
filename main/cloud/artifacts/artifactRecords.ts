/*
 * Creates the client for the artifacts service and ties an upload to the record made for it, so
 * that the record is finalized on success and deleted on failure.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { AccountAccess } from '#shared/channels/artifacts.ts'
import type { PresignAnswerItem } from '#shared/cloud/artifactsApiClient.ts'
import { ArtifactsApiClient } from '#shared/cloud/artifactsApiClient.ts'
import { reachOutside } from './presignedTransfers.ts'

export const NO_ADDRESS = 'No presigned URL returned'

export function createArtifactsApi({ apiBaseUrl, authToken }: AccountAccess): ArtifactsApiClient {
  return new ArtifactsApiClient({ baseURL: apiBaseUrl, headers: authToken ? { Authorization: `Bearer ${authToken}` } : {}, fetch: reachOutside })
}

/** The service makes a record before anything is uploaded. It stays only when the item has arrived and is still wanted. */
export async function fillRecord(
  { record }: PresignAnswerItem,
  { api, signal, log }: { api: ArtifactsApiClient, signal: AbortSignal, log: DesktopLogger },
  upload: () => Promise<void>,
): Promise<void> {
  try {
    signal.throwIfAborted()
    await upload()
    if (record)
      await api.finalizeRecord(record.id)
    // An abort during finalizing still counts: it leads to the catch below, which deletes the
    // finalized record.
    signal.throwIfAborted()
  }
  catch (error) {
    // A failed deletion is only logged, so the caller gets the error that ended the upload.
    if (record)
      await api.deleteById(record.id).catch(reason => log.warn('The record of a failed upload stays behind:', reason))
    throw error
  }
}
