import type { Zippable } from 'fflate'
import type { ArchiveFiles } from '../exchange/unpackArchive.ts'
import type { AttachmentRow, WorkspaceRow } from '../schema/schema.ts'
import { inArray } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { isPlainFileName } from '../exchange/fileNames.ts'
import { withPlacedAttachments } from '../exchange/placeAttachments.ts'
import { unpackArchive } from '../exchange/unpackArchive.ts'
import { packFiles } from '../files/fileArchives.ts'
import { getWorkspaceFile, writeWorkspaceFile } from '../files/workspaceFiles.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '../folders.ts'
import { schemaAttachments } from '../schema/schema.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { ensureDefaultContextStudioFolder } from './attachmentFolders.ts'
import { fetchAttachmentsByIds } from './attachments.ts'

/**
 * Personas, presets and other items that refer to attachments travel as an archive:
 * a JSON file with the items and the rows of their attachments, and beside it a folder with the files.
 */

/** The archive was made by a newer program. */
export class NewerArchiveError extends Error {}

interface ItemsExport {
  /** The archive's one top folder. */
  folder: string
  payloadFileName: string
  attachmentIds: readonly string[]
  workspaceSlug: string
  /** The items with the rows that they refer to. */
  buildPayload: (attachments: AttachmentRow[]) => unknown
}

export interface ItemsArchive {
  archive: Blob
  /** Names of attachments whose files are lost. */
  missing: string[]
}

/** Where items name their attachments. */
const LISTS = ['selectableAttachments', 'partialSelectableAttachments']

/** An import refuses what names a missing file, so the archive names only attachments that it holds. */
export async function exportZippedItemsFile({ folder, payloadFileName, attachmentIds, workspaceSlug, buildPayload }: ItemsExport): Promise<ItemsArchive> {
  const rows = (await fetchAttachmentsByIds(attachmentIds)).unwrap()
  const files: Zippable = {}
  const held: AttachmentRow[] = []
  for (const row of rows) {
    const file = await getWorkspaceFile(fullAttachmentPath(workspaceSlug, row.fileId))
    if (!file)
      continue
    files[`${folder}/attachments/${row.fileId}`] = new Uint8Array(await file.arrayBuffer())
    held.push(row)
  }
  const payload = JSON.stringify(
    buildPayload(held),
    (name, value) => LISTS.includes(name) && Array.isArray(value) ? value.filter(({ id }) => held.some(row => row.id === id)) : value,
    2,
  )
  const archive = await packFiles({ [`${folder}/${payloadFileName}`]: new TextEncoder().encode(payload), ...files })
  return { archive, missing: rows.filter(row => !held.includes(row)).map(({ name }) => name) }
}

const isIgnored = (path: string) => path.endsWith('/') || path.startsWith('__MACOSX/') || path.split('/').some(name => name.startsWith('.'))

/** The file with the items: by its name, else the JSON file that lies highest. */
function findImportPayloadPath({ fileName, filePaths }: { fileName: string, filePaths: readonly string[] }): string | undefined {
  const wanted = fileName.split('/').at(-1)!.toLowerCase()
  const paths = filePaths.filter(path => !isIgnored(path))
  const named = paths.filter(path => wanted && path.toLowerCase().split('/').at(-1) === wanted)
  const candidates = named.length > 0 ? named : paths.filter(path => path.toLowerCase().endsWith('.json') && !/(?:^|\/)attachments\//i.test(path))
  const depth = (path: string) => path.split('/').length
  return candidates.sort((a, b) => depth(a) - depth(b) || a.length - b.length)[0]
}

interface ImportedReferences {
  /** The rows in the archive. */
  attachments: readonly AttachmentRow[] | undefined
  /** Attachments that the imported items refer to. */
  attachmentIds: readonly string[]
}

/** Brings the attachments into the workspace; answers their ids there by those in the archive. */
async function restoreAttachments({ attachments = [], attachmentIds }: ImportedReferences, slug: string, files: ArchiveFiles): Promise<Map<string, string>> {
  const referenced = [...new Set(attachmentIds)].map((id) => {
    const row = attachments.find(attachment => attachment.id === id)
    if (!row)
      throw new Error(`Missing attachment record in imported archive: ${id}`)
    if (!isPlainFileName(row.fileId) || !files[row.fileId])
      throw new Error(`Missing attachment file in imported archive: ${row.fileId}`)
    return row
  })
  if (referenced.length === 0)
    return new Map()
  const source = {
    read: async (fileId: string) => files[fileId],
    write: (fileId: string, name: string) => writeWorkspaceFile(fullAttachmentPath(slug, name), files[fileId]!),
  }
  const newcomers = [...new Map(referenced.map(row => [row.fileId, { ...row, id: generateId() }])).values()]
  await Result.orThrow(ensureDefaultContextStudioFolder())
  const db = getWorkspaceDb()
  return withPlacedAttachments(db, slug, newcomers, source, async (placed) => {
    // The same file under the same name is the same attachment.
    const known = await db.select().from(schemaAttachments).where(inArray(schemaAttachments.fileId, placed.map(({ fileId }) => fileId)))
    const added = placed.filter(({ fileId }) => !known.some(row => row.fileId === fileId))
    if (added.length > 0)
      await db.insert(schemaAttachments).values(added.map(row => ({ ...row, folderId: DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID })))
    const idOf = (fileId: string) => [...known, ...added].find(row => row.fileId === fileId)!.id
    const placedIds = new Map(newcomers.map((row, index) => [row.fileId, idOf(placed[index]!.fileId)]))
    return new Map(referenced.map(({ id, fileId }) => [id, placedIds.get(fileId)!]))
  })
}

type PayloadHandler<T> = (payload: string, restoreImportedAttachments: (references: ImportedReferences) => Promise<Map<string, string>>) => Promise<Result<T>>

/** Hands the items of an archive to the caller, who stores them. No file of the workspace is replaced. */
export async function importZippedItemsFile<T>(
  archive: Blob,
  { slug }: Pick<WorkspaceRow, 'slug'>,
  payloadFileName: string,
  storeItems: PayloadHandler<T>,
): Promise<Result<T>> {
  try {
    const entries = await unpackArchive(archive)
    const payloadPath = findImportPayloadPath({ fileName: payloadFileName, filePaths: Object.keys(entries) })
    if (!payloadPath)
      throw new Error('Failed to extract zipped file')
    const prefix = `${payloadPath.slice(0, payloadPath.lastIndexOf('/') + 1)}attachments/`
    const files = Object.fromEntries(
      Object.entries(entries).filter(([path]) => path.startsWith(prefix)).map(([path, bytes]) => [path.split('/').at(-1)!, bytes]),
    )
    return await storeItems(new TextDecoder().decode(entries[payloadPath]), references => restoreAttachments(references, slug, files))
  }
  catch (error) {
    logError('Failed to import items', error)
    return Result.err(error)
  }
}
