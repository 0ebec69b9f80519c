/*
 * Turns rows of stacks into the metadata that an archive carries, and makes file names for
 * archives. Both stackMetadata and folderMetadata join the facts about the archive with one export
 * record per stack. On the way, items lose their errors and the paths of this machine. The helpers
 * that strip items are exported, because imports apply them once more to archives that come in.
 */
import type { KnowledgeStackExportMetadata, KnowledgeStackExportRecord } from '#shared/channels/knowledgeArchives.ts'
import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { generateId } from '#ui/core/generateId.ts'
import { appVersion } from '#ui/core/system/appVersion.ts'
import { shortenFileName } from '#ui/data/exchange/fileNames.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { readKnowledgeStackV2Marker } from '../records/nextGenMarker.ts'

/**
 * The part before the first dot is what readArchive checks on import: it accepts 1 and 2.
 */
const VERSION = '2.0.0'
/** The version that archives name for stacks of older versions. */
const CLASSIC_VERSION = '1.0.0'

/**
 * The marker in the extras, not a column of the row, tells a current stack from an older one. It
 * decides on versions and on which lists are exported.
 */
const hasMarker = ({ extras }: KnowledgeStackRow) => readKnowledgeStackV2Marker(extras) !== null

/**
 * Each field is optional, so that the helpers below accept items of different kinds and simply
 * find nothing to remove in some.
 */
interface Placed { name?: string, path?: string, storagePath?: string, opfsPath?: string | null, sourceFolderId?: string, sourceFolderPath?: string }

/**
 * Takes both kinds of slashes, as archives travel between systems. "C:\docs\notes\" gives "notes",
 * because the empty part after the last slash is passed over. A path of slashes alone has no such
 * part and is returned as it is.
 */
const nameOfPath = (path = '') => path.split(/[\\/]/).findLast(Boolean) ?? path

/** Without the places of this machine, which mean nothing elsewhere and are nobody's business. */
export const withoutCache = <T extends Placed>({ storagePath, opfsPath, ...item }: T) => item
/**
 * The path is replaced by the bare name rather than removed, so an item still has something in
 * that field.
 */
export const withoutPlace = <T extends Placed>({ storagePath, opfsPath, sourceFolderId, sourceFolderPath, ...item }: T) => ({ ...item, path: item.name })
/**
 * A folder without a name gets the last part of its path, so the path above it is not given away.
 */
export const asImportedFolder = <T extends Placed>(folder: T) => ({ ...folder, path: folder.name || nameOfPath(folder.path), isImported: true })

/** What went wrong names such places, too. */
const withoutErrors = <T extends KnowledgeStackItem>(items: T[] | null | undefined) => (items ?? []).map(item => ({ ...item, error: undefined }))

/** Readers elsewhere take a time without a zone for one of their own. Rows of older versions may have any form. */
function withZone(time: string): string {
  // A final Z is cut off first, so that times with and without it are parsed alike. What can't be
  // parsed is passed on unchanged instead of failing the export, since toISOString throws on an
  // invalid date.
  const date = parseDatabaseTimestamp(String(time).replace(/Z$/, ''))
  return Number.isNaN(date.getTime()) ? time : date.toISOString()
}

/**
 * Builds one stack's record. The exportId is fresh on each call and also stands as the path in
 * vectorInfo; toStackRow later takes it as the id of the imported row. So two exports of one stack
 * carry different ids, while originalId names the same stack in both.
 */
function toExportRecord(stack: KnowledgeStackRow): KnowledgeStackExportRecord {
  const { id, title, text, createdAt, updatedAt, status, composeSettings, querySettings, composeStats, vectorInfo } = stack
  // The last error is held back here for the same reason as those of the items.
  const { processingError, ...extras } = stack.extras ?? {}
  const exportId = generateId()
  const isCurrent = hasMarker(stack)
  return {
    id,
    name: title,
    ...text && { description: text },
    createdAt: withZone(createdAt),
    updatedAt: updatedAt && withZone(updatedAt),
    status: status ?? 'draft',
    files: withoutErrors(stack.files).map(withoutPlace),
    notes: withoutErrors(stack.notes),
    youTubeLinks: withoutErrors(stack.youTubeLinks).map(withoutCache),
    folders: withoutErrors(stack.folders).map(asImportedFolder),
    obsidianVaults: withoutErrors(stack.obsidianVaults).map(asImportedFolder),
    ...isCurrent && {
      webLinks: withoutErrors(stack.webLinks).map(withoutCache),
      conversations: withoutErrors(stack.conversations),
      conversationProjects: withoutErrors(stack.conversationProjects),
    },
    composeSettings,
    querySettings,
    composeStats,
    extras,
    ...vectorInfo && { vectorInfo: { ...vectorInfo, path: exportId } },
    exportVersion: isCurrent ? VERSION : CLASSIC_VERSION,
    originalId: id,
    exportId,
  }
}

function facts(stacks: KnowledgeStackRow[], workspaceSlug: string) {
  // One current stack suffices to mark the whole archive as version 2.0.0. The records in it still
  // name their own version, so a folder may hold both kinds.
  const isCurrent = stacks.some(hasMarker)
  return {
    version: isCurrent ? VERSION : CLASSIC_VERSION,
    exportDate: new Date().toISOString(),
    vornVersion: appVersion,
    knowledgeStackVersion: isCurrent ? 2 : 1,
    workspaceSlug,
  }
}

export function stackMetadata(stack: KnowledgeStackRow, workspaceSlug: string): KnowledgeStackExportMetadata {
  return { ...facts([stack], workspaceSlug), exportType: 'single', data: { knowledgeStack: toExportRecord(stack) } }
}

export function folderMetadata(
  { id, name, folderParentId, createdAt }: KnowledgeStackFolderRow,
  stacks: KnowledgeStackRow[],
  workspaceSlug: string,
): KnowledgeStackExportMetadata {
  // A parent or time that is not set leaves its key out altogether, as spreading null or an empty
  // string adds nothing.
  const info = { id, name, ...folderParentId && { parentId: folderParentId }, ...createdAt && { createdAt: withZone(createdAt) } }
  return { ...facts(stacks, workspaceSlug), exportType: 'folder', data: { folder: { info, knowledgeStacks: stacks.map(toExportRecord), subfolders: [] } } }
}

/** "My Notes!" becomes "my-notes.knowledge-stack.vornks". */
export function archiveName(name: string, kind: 'knowledge-stack' | 'knowledge-stacks'): string {
  // Letters, marks and digits of any script stay, while dots and slashes go, so a title can't add
  // folders or another extension. "C++ & Rust" first becomes "C  Rust" and then "c-rust". If
  // nothing is left after shortening, the kind serves as the name.
  const base = name.replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '').trim().replace(/\s+/g, '-').toLowerCase()
  return `${shortenFileName(base) || kind}.${kind}.vornks`
}
