/*
 * Uploads a batch of JSON documents given as base64, with an optional manifest that lists them.
 * All addresses are requested in one presign call, whose failure ends the batch before anything is
 * sent. The other items then go through uploadEach, and the manifest follows last, because its
 * content depends on which of them arrived. A failed transfer lands in the report instead of being
 * thrown.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ArtifactUploadReport, JsonListUploadRequest } from '#shared/channels/artifacts.ts'
import type { SignalOf } from './runningUploads.ts'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { createArtifactsApi, fillRecord, NO_ADDRESS } from './artifactRecords.ts'
import { assertStored, uploadToPresigned } from './presignedTransfers.ts'
import { findTarget, uploadEach } from './uploadEach.ts'

type JsonItem = JsonListUploadRequest['items'][number]

const MANIFEST_ID = 'manifest'
const JSON_TYPE = 'application/json'

/** Names only what has arrived. */
function shortenManifest(content: Buffer, uploadedIds: string[]): Buffer {
  try {
    const manifest = JSON.parse(content.toString('utf8')) as { items?: unknown, count?: unknown } | null
    // With no uploaded ids the content stays unchanged, which is the case of a manifest sent
    // alone. So does one without an items array.
    if (!uploadedIds.length || !Array.isArray(manifest?.items))
      return content
    // Entries a, b and c with only a and c uploaded become a and c, and a numeric count of 3
    // becomes 2.
    const items = manifest.items.filter((item: { id?: unknown } | null) => uploadedIds.includes(item?.id as string))
    return Buffer.from(JSON.stringify({ ...manifest, items, ...typeof manifest.count === 'number' && { count: items.length } }))
  }
  catch {
    return content
  }
}

export async function uploadJsonList(
  { items, ...access }: JsonListUploadRequest,
  { signalOf, notifyToWindow, log }: { signalOf: SignalOf, notifyToWindow: NotifyToWindow, log: DesktopLogger },
): Promise<ArtifactUploadReport> {
  if (!items.length)
    return { ok: true, uploaded: 0, uploadedIncludingManifest: 0, failed: 0, errors: [] }
  const api = createArtifactsApi(access)
  // Keyed by the item object, not its id. Presigning needs the decoded size, not the length of the
  // base64 text.
  const contents = new Map(items.map(item => [item, Buffer.from(item.contentBase64, 'base64')]))
  const { items: targets } = await api.presign({
    operation: 'upload',
    items: items.map(item => ({ identity: item.identity, name: item.name, size: contents.get(item)!.length, contentType: item.contentType ?? JSON_TYPE })),
  })

  const send = async (content: Buffer, { contentType = JSON_TYPE }: JsonItem, target: typeof targets[number], signal: AbortSignal) =>
    fillRecord(
      target,
      { api, signal, log },
      async () =>
        assertStored(await uploadToPresigned(target.presigned, new Blob([content as BlobPart], { type: contentType }), { namedBy: access.apiBaseUrl, signal })),
    )

  const manifest = items.find(({ identity }) => identity.itemId === MANIFEST_ID)
  const others = items.filter(item => item !== manifest)
  const { uploadedIds, errors } = await uploadEach(others, { targets, signalOf, notifyToWindow, log }, async (item, target, signal) => {
    const report = (percent: number) =>
      notifyToWindow(ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS, { objectKey: target.presigned.objectKey, itemId: item.identity.itemId!, name: item.name, percent })
    report(0)
    await send(contents.get(item)!, item, target, signal)
    report(100)
  })

  let hasManifest = false
  if (manifest) {
    const target = findTarget(targets, MANIFEST_ID)
    // An empty list would only replace a good one.
    const isWanted = !others.length || uploadedIds.length > 0
    try {
      if (!target)
        throw new Error(NO_ADDRESS)
      if (isWanted) {
        await send(shortenManifest(contents.get(manifest)!, uploadedIds), manifest, target, signalOf(MANIFEST_ID))
        hasManifest = true
      }
      else if (target.record) {
        // Other items were tried and none arrived, so the record that came with the manifest's
        // address is deleted.
        await api.deleteById(target.record.id)
      }
    }
    catch (error) {
      log.error('Desktop manifest upload failed', error)
      // Trouble with an unwanted manifest is logged, but does not count as a failed upload.
      if (isWanted)
        errors.push({ itemId: MANIFEST_ID, name: manifest.name, error: String(error) })
    }
  }
  // Three documents and a manifest, with one document failing, give uploaded 2,
  // uploadedIncludingManifest 3, failed 1 and ok false.
  return {
    ok: !errors.length,
    uploaded: uploadedIds.length,
    uploadedIncludingManifest: uploadedIds.length + Number(hasManifest),
    failed: errors.length,
    errors,
  }
}
