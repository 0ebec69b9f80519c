/*
 * Keeps a generated summary in the extras of each folder and rewrites it when it is due. A refresh
 * flattens the folder, takes a fingerprint of the attachments found and compares it, together with
 * the age, with what is stored. Only a changed or outdated summary is built again and merged into
 * the row. Stored values are checked on reading, because extras can hold values of any shape: a
 * broken field falls back to an empty one, and a summary without a time counts as absent.
 */
import type { AttachmentRow, AttachmentsStudioFolderRow, AttachmentType } from '../schema/schema.ts'
import type { AttachmentFolderNode } from './attachmentFolders.ts'
import { eq } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { schemaAttachmentsStudioFolders as folders } from '../schema/schema.ts'
import { fetchAttachmentsStudioFolders, flattenAttachmentFolders } from './attachmentFolders.ts'

/** What a model reads of a folder before it reads any file in it. */
export interface AttachmentsStudioFolderMetadata {
  summary: string
  /**
   * An ISO time; the age of the summary is counted from it.
   */
  generatedAt: string
  attachmentCount: number
  /**
   * Attachments whose status is 'processed', so at most attachmentCount when freshly built.
   */
  processedCount: number
  topTags: string[]
  typeCounts: Partial<Record<AttachmentType, number>>
  /**
   * Compared at the next refresh to see whether the attachments have changed.
   */
  contentFingerprint: string
}

/**
 * The first key is written here; the second is only read, for the interval.
 */
const [SUMMARY_KEY, SETTINGS_KEY] = ['metadata', 'metadataSettings']

/**
 * In minutes; the upper limit of 7 * 24 * 60 is 10080, one week.
 */
const [DEFAULT_REFRESH_MINUTES, MIN_REFRESH_MINUTES, MAX_REFRESH_MINUTES] = [60, 5, 7 * 24 * 60]

const KINDS: Record<AttachmentType, [one: string, many: string]> = {
  document: ['document', 'documents'],
  image: ['image', 'images'],
  webpage: ['web page', 'web pages'],
  youTubeLink: ['YouTube video', 'YouTube videos'],
}
/**
 * Sets the order of the kinds in the summary and which types are accepted when counts are read
 * back.
 */
const TYPES = Object.keys(KINDS) as AttachmentType[]
const MAX_TAGS = 6
const MAX_SUMMARY_LENGTH = 320

type Folder = Pick<AttachmentsStudioFolderRow, 'extras'> | null | undefined

function recordIn(folder: Folder, key: string) {
  // The null test is needed because typeof null is 'object' too.
  const value = folder?.extras?.[key]
  return typeof value === 'object' && value !== null ? value as Record<string, unknown> : undefined
}
const textOf = (value: unknown) => typeof value === 'string' ? value.trim() : ''
/**
 * Text, NaN and infinite values count as 0, and so do negative numbers.
 */
const countOf = (value: unknown) => Number.isFinite(value) ? Math.max(0, value as number) : 0

/** A folder's row may name its own interval. */
function refreshMinutesOf(folder: Folder): number {
  const minutes = recordIn(folder, SETTINGS_KEY)?.refreshIntervalMinutes
  // A setting of 1 gives 5, one of 20000 gives 10080, and a missing one or a text gives 60.
  return Number.isFinite(minutes) ? Math.min(MAX_REFRESH_MINUTES, Math.max(MIN_REFRESH_MINUTES, minutes as number)) : DEFAULT_REFRESH_MINUTES
}

export function readAttachmentsStudioFolderMetadata(folder: Folder): AttachmentsStudioFolderMetadata | undefined {
  const stored = recordIn(folder, SUMMARY_KEY)
  const generatedAt = textOf(stored?.generatedAt)
  if (!stored || !generatedAt)
    return undefined
  // The cast proves nothing about the entries, so each passes through countOf below; types with a
  // count of 0 are left out.
  const counts = (stored.typeCounts ?? {}) as Record<string, unknown>
  return {
    summary: textOf(stored.summary),
    generatedAt,
    attachmentCount: countOf(stored.attachmentCount),
    processedCount: countOf(stored.processedCount),
    topTags: Array.isArray(stored.topTags) ? stored.topTags.map(textOf).filter(Boolean).slice(0, MAX_TAGS) : [],
    typeCounts: Object.fromEntries(TYPES.flatMap(type => countOf(counts[type]) > 0 ? [[type, counts[type]]] : [])),
    contentFingerprint: typeof stored.contentFingerprint === 'string' ? stored.contentFingerprint : '',
  }
}

function buildFolderMetadataSummaryText(count: number, typeCounts: AttachmentsStudioFolderMetadata['typeCounts'], topTags: string[]): string {
  if (count <= 0)
    return 'No attachments yet.'
  // { document: 2, image: 1 } becomes '2 documents, 1 image'; types without attachments are
  // skipped.
  const kinds = TYPES.flatMap(type => typeCounts[type] ? [`${typeCounts[type]} ${KINDS[type][typeCounts[type] === 1 ? 0 : 1]}`] : []).join(', ')
  const topics = topTags.length > 0 ? ` Top topics: ${topTags.join(', ')}.` : ''
  const text = `Contains ${count} ${count === 1 ? 'attachment' : 'attachments'}${kinds && ` (${kinds})`}.${topics}`
  // The ellipsis takes one of the 320 places, hence 319 characters of text.
  return text.length > MAX_SUMMARY_LENGTH ? `${text.slice(0, MAX_SUMMARY_LENGTH - 1)}…` : text
}

/** The most frequent first, then by name. */
function findTopTags(rows: readonly AttachmentRow[]): string[] {
  const counts = Map.groupBy(rows.flatMap(({ tags }) => tags ?? []), tag => tag)
  // The tags b, c, a, b give b with 2, then a and c with 1 each in order of name.
  const sorted = [...counts].sort(([a, { length: countOfA }], [b, { length: countOfB }]) => countOfB - countOfA || a.localeCompare(b))
  return sorted.slice(0, MAX_TAGS).map(([tag]) => tag)
}

/** Changes with the set of attachments and with all that the summary is made from. */
function fingerprintOf(rows: readonly AttachmentRow[]): string {
  // Sorting makes the order of the rows irrelevant, so the same attachments in another order cause
  // no rewrite. The order of tags within a row does count.
  const text = rows.map(({ id, type, processingStatus, tags }) => JSON.stringify([id, type, processingStatus, tags])).sort().join()
  // Two 32-bit hashes run over the same text with different multipliers, so a change goes
  // unnoticed only if both collide.
  let [low, high] = [0x811C9DC5, 0x1000193]
  for (let index = 0; index < text.length; index++) {
    low = Math.imul(low ^ text.charCodeAt(index), 0x1000193)
    high = Math.imul(high ^ text.charCodeAt(index), 0x85EBCA6B)
  }
  // The unsigned shift removes negative values, so the only hyphens are those between the three
  // parts.
  return [rows.length, low >>> 0, high >>> 0].map(part => part.toString(36)).join('-')
}

function describe(rows: readonly AttachmentRow[], contentFingerprint: string): AttachmentsStudioFolderMetadata {
  const typeCounts = Object.fromEntries([...Map.groupBy(rows, ({ type }) => type)].map(([type, { length }]) => [type, length]))
  const topTags = findTopTags(rows)
  return {
    summary: buildFolderMetadataSummaryText(rows.length, typeCounts, topTags),
    generatedAt: new Date().toISOString(),
    attachmentCount: rows.length,
    processedCount: rows.filter(({ processingStatus }) => processingStatus === 'processed').length,
    topTags,
    typeCounts,
    contentFingerprint,
  }
}

/** Answers whether the summary was written anew. */
async function refreshFolder(folder: AttachmentFolderNode): Promise<boolean> {
  const rows = flattenAttachmentFolders([folder]).flatMap(({ attachments }) => attachments)
  const stored = readAttachmentsStudioFolderMetadata(folder)
  // Date differences are in milliseconds: 60 minutes become 3600000.
  const interval = refreshMinutesOf(folder) * 60_000
  const fingerprint = fingerprintOf(rows)
  // Without a stored summary the first comparison fails. A time that cannot be parsed gives NaN,
  // which is less than nothing, so that summary is due as well.
  const isFresh = stored?.contentFingerprint === fingerprint && Date.now() - Date.parse(stored.generatedAt) < interval
  if (isFresh)
    return false
  // Hands over only the summary's key, as the settings under the other key are not this function's
  // to write.
  const extras = mergeExtras(folders.extras, { [SUMMARY_KEY]: describe(rows, fingerprint) })
  await getWorkspaceDb().update(folders).set({ extras }).where(eq(folders.id, folder.id))
  return true
}

/** Without ids all folders are looked at. */
export function refreshAttachmentsStudioFolderMetadataIfDue(
  { folderIds = [] }: { folderIds?: readonly string[] } = {},
): Promise<Result<{ updatedFolderIds: string[] }>> {
  return Result.from(async () => {
    const all = flattenAttachmentFolders((await fetchAttachmentsStudioFolders()).unwrap())
    // Blank ids are dropped, so a list of nothing but blanks works like no list and covers all
    // folders.
    const wanted = folderIds.map(id => id.trim()).filter(Boolean)
    const targets = wanted.length > 0 ? all.filter(({ id }) => wanted.includes(id)) : all
    const updatedFolderIds: string[] = []
    // Folders are refreshed one after another, each with its own update. When one throws, the loop
    // ends, but summaries already written stay written.
    for (const folder of targets) {
      if (await refreshFolder(folder))
        updatedFolderIds.push(folder.id)
    }
    return { updatedFolderIds }
  })
}
