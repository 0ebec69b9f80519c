/*
 * Moves knowledge stacks between this device and the team's storage as archives. An upload packs a
 * stack into a temporary file and sends it to a presigned address; an import downloads such a file
 * and has it unpacked. Each archive lives only as long as the callback given to withArchive, so
 * all work on the file has to be awaited inside it. Progress goes to the window along the way.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { AccountAccess, ArtifactUploadReport, FolderSyncRequest, ImportFromCloudRequest, ShareToCloudRequest } from '#shared/channels/artifacts.ts'
import type { KnowledgeStackExportMetadata, KnowledgeStackImportRequest, KnowledgeStackImportResult } from '#shared/channels/knowledgeArchives.ts'
import type { ArtifactPresignRequest, PresignAnswerItem } from '#shared/cloud/artifactsApiClient.ts'
import type { SignalOf } from './runningUploads.ts'
import { randomUUID } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { createArtifactsApi, fillRecord, NO_ADDRESS } from './artifactRecords.ts'
import { assertStored, downloadPresignedToFile, uploadToPresigned } from './presignedTransfers.ts'
import { CANCELLED, uploadEach } from './uploadEach.ts'

/** Packs and unpacks the stacks' stores. */
export interface StackArchives {
  /**
   * Has to reject when the signal aborts, and may resolve only once the archive is complete at
   * outputPath, because the upload opens it right afterwards.
   */
  pack: (metadata: KnowledgeStackExportMetadata, outputPath: string, signal: AbortSignal) => Promise<void>
  unpack: (request: Omit<KnowledgeStackImportRequest, 'importId'>) => Promise<KnowledgeStackImportResult>
}

interface StackTransfersOptions {
  archives: StackArchives
  /** Holds archives while they are sent or received. */
  folder: string
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

interface ArchiveUpload { itemId: string, name: string, target: PresignAnswerItem, namedBy: string, signal: AbortSignal }

const ARCHIVE_TYPE = 'application/zip'

async function askForAddress(
  access: AccountAccess,
  operation: ArtifactPresignRequest['operation'],
  item: ArtifactPresignRequest['items'][number],
): Promise<PresignAnswerItem> {
  // One item is asked for, so only the first answer counts; an empty list becomes an error here
  // and not a missing property later.
  const { items: [target] } = await createArtifactsApi(access).presign({ operation, items: [item] })
  if (!target)
    throw new Error(NO_ADDRESS)
  return target
}

export function createStackTransfers({ archives, folder, notifyToWindow, log }: StackTransfersOptions) {
  async function withArchive<T>(use: (path: string) => Promise<T>): Promise<T> {
    await mkdir(folder, { recursive: true })
    // A random name keeps transfers that run at the same time from sharing a file.
    const path = join(folder, `${randomUUID()}.vornks`)
    try {
      // The await is needed: returning the bare promise would run the finally block, and delete
      // the archive, while it is still in use.
      return await use(path)
    }
    finally {
      await rm(path, { force: true }).catch(error => log.warn('An archive stays behind:', error))
    }
  }

  async function upload(path: string, { itemId, name, target, namedBy, signal }: ArchiveUpload, failure?: string): Promise<void> {
    // The blob is backed by the file and reads it during the upload, so the archive must stay in
    // place unchanged until the answer has come.
    const answer = await uploadToPresigned(target.presigned, await openAsBlob(path, { type: ARCHIVE_TYPE }), {
      namedBy,
      signal,
      onProgress: progress => notifyToWindow(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, { ...progress, itemId, name }),
    })
    // A refusal by the storage arrives as an ordinary answer; without this check it would pass for
    // a finished upload.
    await assertStored(answer, failure)
  }

  return {
    async shareStack(
      { teamId, artifactType, scope, name, exportMetadata, ...access }: ShareToCloudRequest & { itemId: string },
      signal: AbortSignal,
    ): Promise<{ ok: true } | { ok: false, cancelled: true }> {
      const { itemId } = access
      return withArchive(async (path) => {
        // Declared outside the try block so that the catch can tell whether an address had already
        // been given.
        let target: PresignAnswerItem | undefined
        try {
          // Packing comes before asking for the address, so a stack that cannot be packed leaves
          // no record with the service.
          await archives.pack(exportMetadata, path, signal)
          target = await askForAddress(access, 'upload', { identity: { teamId, artifactType, scope, itemId }, name, contentType: ARCHIVE_TYPE })
          const archive = { itemId, name, target, namedBy: access.apiBaseUrl, signal }
          await fillRecord(target, { api: createArtifactsApi(access), signal, log }, () => upload(path, archive, 'Upload failed:'))
          return { ok: true }
        }
        catch (error) {
          // The signal decides, not the kind of error: whatever fails after an abort is answered
          // as a cancelation, and all else is thrown.
          if (!signal.aborted)
            throw error
          // Canceled while still packing, the item has no object key to report, and the returned
          // value alone tells the caller.
          if (target)
            notifyToWindow(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, { objectKey: target.presigned.objectKey, itemId, name, percent: 100, error: CANCELLED })
          return { ok: false, cancelled: true }
        }
      })
    },

    async syncFolder({ items, ...access }: FolderSyncRequest, signalOf: SignalOf): Promise<ArtifactUploadReport> {
      if (!items.length)
        return { ok: true, uploaded: 0, failed: 0, errors: [] }
      // One request gets the addresses for the whole folder, before anything is packed, unlike the
      // sharing of a single stack.
      const { items: targets } = await createArtifactsApi(access).presign({
        operation: 'upload',
        items: items.map(({ identity, name }) => ({ identity, name, contentType: ARCHIVE_TYPE })),
      })
      // The service looks after the records of a folder itself.
      const { uploadedIds, errors } = await uploadEach(
        items,
        { targets, signalOf, notifyToWindow, log },
        async ({ identity, name, exportMetadata }, target, signal) => withArchive(async (path) => {
          // Each item packs into its own temporary file, which is gone once that item is through.
          await archives.pack(exportMetadata, path, signal)
          await upload(path, { itemId: identity.itemId!, name, target, namedBy: access.apiBaseUrl, signal })
        }),
      )
      // Failures of items are reported, not thrown: with three ids uploaded and one error, ok is
      // false, uploaded 3 and failed 1.
      return { ok: !errors.length, uploaded: uploadedIds.length, failed: errors.length, errors }
    },

    async importStacks(
      { teamId, artifactType, scope, folderId, itemId, name, workspaceSlug, ...access }: ImportFromCloudRequest,
    ): Promise<{ ok: true, result: KnowledgeStackImportResult }> {
      // Asked for before a file is made, so a missing address ends the import early.
      const target = await askForAddress(access, 'download', { identity: { teamId, artifactType, scope, folderId, itemId }, name: `${name}.vornks` })
      return withArchive(async (filePath) => {
        await downloadPresignedToFile(target.presigned, filePath, {
          namedBy: access.apiBaseUrl,
          onProgress: progress => notifyToWindow(ARTIFACTS_IPC_CHANNELS.DOWNLOAD_PROGRESS, progress),
        })
        // Unpacking is awaited here because the archive is deleted as soon as this callback ends.
        return { ok: true, result: await archives.unpack({ filePath, workspaceSlug }) }
      })
    },
  }
}
