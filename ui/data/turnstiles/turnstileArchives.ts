/*
 * Writes turnstiles into a zip archive and reads them back, with folders and attachments beside
 * them in one JSON payload. An import strips foreign references, validates the payload, checks
 * each turnstile and asks about variables before it restores files, adds folders and finally
 * inserts the turnstiles. That order keeps a refused archive from leaving rows behind. Attachment
 * ids change on the way, so the entries are rewritten with the map that restoring returns.
 */
import type { ItemsArchive } from '../attachments/itemArchives.ts'
import type { AskAboutVariables } from '../environments/foreignVariables.ts'
import type { KnownProviders } from '../exchange/withoutForeignModels.ts'
import type { AttachmentRow, TurnstileRow, WorkspaceRow } from '../schema/schema.ts'
import type { NewTurnstile } from './turnstiles.ts'
import { createInsertSchema } from 'drizzle-zod'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { exportZippedItemsFile, importZippedItemsFile, NewerArchiveError } from '../attachments/itemArchives.ts'
import { admitItems, describeUseByModel } from '../environments/foreignVariables.ts'
import { withoutForeignModels } from '../exchange/withoutForeignModels.ts'
import { withoutForeignPlaces } from '../exchange/withoutForeignPlaces.ts'
import { DEFAULT_TURNSTILE_OOTB_FOLDER_ID } from '../folders.ts'
import { schemaTurnstileFolders } from '../schema/schema.ts'
import { attachmentIdsOfEntries, renameAttachmentsOfEntries, tickedIdsOfEntries } from './turnstileAttachments.ts'
import { fetchTurnstileFolders, importTurnstileFolders } from './turnstileFolders.ts'
import { addTurnstiles, checkNewTurnstile, withFreeNames } from './turnstiles.ts'

/** Turnstiles travel with their folders and attached files. */
export const TURNSTILES_ARCHIVE = 'vorn.turnstiles.zip'
const FOLDER = 'vorn.turnstiles'
const PAYLOAD = 'turnstiles.json'
const VERSION = 1

/**
 * Turnstiles are checked loosely here and strictly later by `checkNewTurnstile`. Folders must have
 * an id, which an insert could do without, because the turnstiles refer to it. A payload without a
 * version counts as the present one, and one with no turnstiles is refused.
 */
const payload = z.object({
  version: z.number().default(VERSION),
  turnstiles: z.looseObject({}).array().min(1),
  folders: createInsertSchema(schemaTurnstileFolders).required({ id: true }).array().default([]),
  attachments: z.looseObject({ id: z.string(), fileId: z.string() }).array().optional(),
})

/** What belongs to the turnstile itself and not to the place where it lies. */
function contentOf({ name, description, colorIcon, folderId, fallbackModelInfo, entries }: NewTurnstile): NewTurnstile {
  // Used in both directions: an id in the archive is dropped on import too, so it can't clash with
  // a row that is here.
  return {
    name,
    description,
    colorIcon,
    folderId,
    fallbackModelInfo,
    entries,
  }
}

export function exportTurnstilesZip(turnstiles: readonly TurnstileRow[], { slug }: Pick<WorkspaceRow, 'slug'>): Promise<Result<ItemsArchive>> {
  return Result.from(async () => {
    // Several turnstiles may share a folder; the set lets it travel once, and folders without an
    // exported turnstile stay out.
    const folderIds = new Set(turnstiles.map(({ folderId }) => folderId))
    const folders = (await fetchTurnstileFolders()).unwrap().filter(({ id }) => folderIds.has(id))
    return exportZippedItemsFile({
      folder: FOLDER,
      payloadFileName: PAYLOAD,
      attachmentIds: turnstiles.flatMap(({ entries }) => tickedIdsOfEntries(entries)),
      workspaceSlug: slug,
      buildPayload: attachments => ({
        version: VERSION,
        turnstiles: turnstiles.map(contentOf),
        folders,
        attachments: attachments.length > 0 ? attachments : undefined,
      }),
    })
  })
}

/** Imports all turnstiles or none: into the target folder, or without one into their own folders, which are imported as well. */
export function importTurnstilesZip(
  archive: Blob,
  workspace: Pick<WorkspaceRow, 'slug'>,
  ask: AskAboutVariables,
  providers: KnownProviders,
  targetFolderId?: string,
): Promise<Result<TurnstileRow[]>> {
  return importZippedItemsFile(archive, workspace, PAYLOAD, (text, restoreAttachments) => Result.from(async () => {
    // Foreign places and models are taken out before validation, so nothing below sees them.
    const read = payload.safeParse(withoutForeignModels(withoutForeignPlaces(tryParseJson(text)), providers))
    if (!read.success) {
      logError('Failed to validate imported turnstiles', read.error)
      throw new Error('Failed to validate imported turnstiles')
    }
    const { version, folders, attachments } = read.data
    if (version > VERSION)
      throw new NewerArchiveError('The archive was made by a newer version')
    // The first turnstile that fails throws here, while nothing has been stored yet.
    const checked = read.data.turnstiles.map(turnstile => checkNewTurnstile(contentOf(turnstile as unknown as NewTurnstile)))
    const records = await admitItems(checked, describeUseByModel, ask)

    // Asks for all referenced ids, unticked ones included, whereas the export collects the ticked
    // ones.
    const attachmentIds = await restoreAttachments({
      attachments: attachments as AttachmentRow[] | undefined,
      attachmentIds: records.flatMap(({ entries }) => attachmentIdsOfEntries(entries)),
    })
    if (!targetFolderId)
      await importTurnstileFolders(folders)
    // Read after the folder import, so that folders added just now count as present.
    const folderIds = new Set((await fetchTurnstileFolders()).unwrap().map(({ id }) => id))
    // The first folder that exists here wins: the target, then the turnstile's own, then the
    // default one. If the target is gone, the archive's folders were not imported either, so the
    // own folder counts only if it was here before.
    const placed = records.map(record => ({
      ...record,
      entries: renameAttachmentsOfEntries(record.entries, attachmentIds),
      folderId: [targetFolderId, record.folderId].find(id => id && folderIds.has(id)) ?? DEFAULT_TURNSTILE_OOTB_FOLDER_ID,
    }))
    return (await addTurnstiles(await withFreeNames(placed))).unwrap()
  }))
}
