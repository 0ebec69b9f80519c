import type { KnowledgeStackItem, KnowledgeStackItemStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackComposeProgressRow, KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { desc, eq, inArray, sql } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaKnowledgeStackFolders as folders, schemaKnowledgeStackComposeProgress as progress, schemaKnowledgeStacks as stacks } from '#ui/data/schema/schema.ts'
import { defaultComposeSettings } from './composeSettings.ts'
import { hasClassicStore } from './nextGenMarker.ts'

/** The lists of a stack's items, in the order in which they are composed. */
export const ITEM_LISTS = ['files', 'folders', 'notes', 'youTubeLinks', 'webLinks', 'conversations', 'conversationProjects'] as const
export type ItemList = typeof ITEM_LISTS[number]

export type KnowledgeStackChanges = Partial<typeof stacks.$inferInsert>

const STATUSES: Record<KnowledgeStackItemStatus, true> = {
  pending: true,
  processing: true,
  completed: true,
  error: true,
  draft: true,
  needsReprocessing: true,
  paused: true,
  aborted: true,
  lockedTemporary: true,
  lockedPermanent: true,
}

/** Other versions of the program know other statuses, too. Here a source of which only some files have failed counts as failed. */
function withKnownStatus(item: KnowledgeStackItem | null): KnowledgeStackItem | null {
  const status: string | undefined = item?.processingStatus
  return !item || !status || Object.hasOwn(STATUSES, status) ? item : { ...item, processingStatus: status === 'completedWithErrors' ? 'error' : 'pending' }
}

/** Replaces damaged lists by empty ones: a single damaged list would keep all stacks from being drawn. */
function readLists(row: KnowledgeStackRow) {
  return Object.fromEntries(ITEM_LISTS.filter(list => row[list]).map(list => [list, Array.isArray(row[list]) ? row[list].map(withKnownStatus) : []]))
}

export function withDefaults(row: KnowledgeStackRow): KnowledgeStackRow {
  return {
    ...row,
    ...readLists(row),
    composeSettings: row.composeSettings ?? { ...defaultComposeSettings },
    querySettings: row.querySettings ?? {},
  }
}

async function readRows<T>(name: string, read: () => Promise<T[]>): Promise<T[]> {
  const rows = await Result.from(read)
  if (rows.isErr)
    logError(`[ks2] fetch ${name} failed`, rows.error)
  return rows.isOk ? rows.value : []
}

const newestFirst = () => getWorkspaceDb().select().from(stacks).orderBy(desc(stacks.createdAt), desc(stacks.id)).$dynamic()

export const fetchKnowledgeStacks = () => readRows('stacks', async () => (await newestFirst()).map(withDefaults))

export async function fetchKnowledgeStackById(id: string): Promise<KnowledgeStackRow | null> {
  return (await readRows('stack by id', async () => (await newestFirst().where(eq(stacks.id, id))).map(withDefaults)))[0] ?? null
}

/** Asked before each request to a store, so without reading the stack's lists. */
export async function isInClassicStore(id: string): Promise<boolean> {
  const [row] = await readRows('kind of store', async () => getWorkspaceDb().select({ extras: stacks.extras }).from(stacks).where(eq(stacks.id, id)))
  return row !== undefined && hasClassicStore(row)
}

/** The row, unless somebody has deleted it meanwhile. */
export function stillThere<Row>(row: Row | null | undefined): Row {
  if (!row)
    throw new Error(t('toolbox.studio.gone'))
  return row
}

export async function findKnowledgeStackById(id: string): Promise<Result<KnowledgeStackRow>> {
  const stack = await fetchKnowledgeStackById(id)
  return stack ? Result.ok(stack) : Result.err(new Error(`Knowledge stack not found: ${id}`))
}

export async function fetchKnowledgeStacksByIds(ids: readonly string[]): Promise<KnowledgeStackRow[]> {
  return ids.length ? readRows('stacks by ids', async () => (await newestFirst().where(inArray(stacks.id, [...ids]))).map(withDefaults)) : []
}

export function fetchKnowledgeStacksByFolder(folderId: string) {
  return readRows('stacks by folder', async () => (await newestFirst().where(eq(stacks.folderId, folderId))).map(withDefaults))
}

const foldersNewestFirst = () => getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), desc(folders.id))

export const fetchKnowledgeStackFolders = (): Promise<KnowledgeStackFolderRow[]> => readRows('folders', async () => foldersNewestFirst())

/** All that the screens show. Throws when it cannot be read, so that nobody takes that for an empty workspace. */
export async function readFoldersAndStacks(): Promise<{ folderRows: KnowledgeStackFolderRow[], stackRows: KnowledgeStackRow[] }> {
  const [folderRows, stackRows] = await Promise.all([foldersNewestFirst(), newestFirst()])
  return { folderRows, stackRows: stackRows.map(withDefaults) }
}

/** Answers the rows that were changed; none when the stack is gone. */
export async function updateKnowledgeStack(id: string, changes: KnowledgeStackChanges): Promise<KnowledgeStackRow[]> {
  const values = { ...changes }
  if (changes.composeSettings && changes.vectorInfo === undefined) {
    const stored = await fetchKnowledgeStackById(id)
    const before = stored?.composeSettings?.embeddingModel
    const after = changes.composeSettings.embeddingModel
    // The vectors stay labelled with the model that made them, until they are made anew.
    if (stored?.vectorInfo && (before?.id !== after?.id || before?.providerId !== after?.providerId)) {
      values.vectorInfo = {
        ...stored.vectorInfo,
        embeddingModel: stored.vectorInfo.embeddingModel ?? before?.id,
        embeddingProviderId: stored.vectorInfo.embeddingProviderId ?? before?.providerId,
      }
    }
  }
  return (await getWorkspaceDb().update(stacks).set({ ...values, updatedAt: sql`CURRENT_TIMESTAMP` as unknown as string }).where(eq(stacks.id, id)).returning())
    .map(withDefaults)
}

const turns = new Map<string, Promise<unknown>>()

/** Reads a stack and writes what is to change in it; nothing when it is gone. One change after the other: each writes whole lists and would else undo the one before. */
export function changeKnowledgeStack(
  id: string,
  change: (stack: KnowledgeStackRow) => KnowledgeStackChanges | Promise<KnowledgeStackChanges>,
): Promise<KnowledgeStackRow | null> {
  const turn = (turns.get(id) ?? Promise.resolve()).then(async () => {
    const stack = await fetchKnowledgeStackById(id)
    return stack && ((await updateKnowledgeStack(id, await change(stack)))[0] ?? null)
  })
  const ended: Promise<unknown> = turn.catch(() => {}).then(() => turns.get(id) === ended && turns.delete(id))
  turns.set(id, ended)
  return turn
}

/** Changes single items of one list. */
export function updateStackItems(id: string, list: ItemList, change: (item: KnowledgeStackItem) => KnowledgeStackItem): Promise<KnowledgeStackRow | null> {
  return changeKnowledgeStack(id, stack => ({ [list]: ((stack[list] ?? []) as KnowledgeStackItem[]).map(change) }))
}

export function withStatus<T extends KnowledgeStackItem>(item: T, processingStatus: KnowledgeStackItemStatus): T {
  return {
    ...item,
    processingStatus,
    error: processingStatus === 'error' ? item.error : undefined,
  }
}

// What a run has done so far

export type ItemProgress = Pick<KnowledgeStackComposeProgressRow, 'itemId' | 'processingStatus'> & { checkpointPage?: number | null }

/** Small rows while a run lasts, in place of the stack's whole lists. */
export async function saveComposeProgress(knowledgeStackId: string, itemType: ItemList, items: ItemProgress[], db = getWorkspaceDb()): Promise<void> {
  if (items.length === 0)
    return
  await db.insert(progress).values(items.map(item => ({ ...item, knowledgeStackId, itemType }))).onConflictDoUpdate({
    target: [progress.knowledgeStackId, progress.itemType, progress.itemId],
    set: { processingStatus: sql`excluded.processingStatus`, checkpointPage: sql`excluded.checkpointPage` },
  })
}

export function fetchComposeProgress(knowledgeStackId?: string): Promise<KnowledgeStackComposeProgressRow[]> {
  return readRows('compose progress', async () => {
    const query = getWorkspaceDb().select().from(progress).$dynamic()
    return knowledgeStackId ? query.where(eq(progress.knowledgeStackId, knowledgeStackId)) : query
  })
}

export async function deleteComposeProgress(knowledgeStackId: string): Promise<void> {
  await getWorkspaceDb().delete(progress).where(eq(progress.knowledgeStackId, knowledgeStackId))
}

/** Given by the user or by a changed source after the run had begun: such a status holds over what the run says. */
const isSetSince = ({ processingStatus }: KnowledgeStackItem) => ['needsReprocessing', 'lockedTemporary', 'lockedPermanent'].includes(processingStatus)

/** The stack as its unfinished run has left it. */
export function applyComposeProgressRows(stack: KnowledgeStackRow, rows: readonly KnowledgeStackComposeProgressRow[]): KnowledgeStackRow {
  if (rows.length === 0)
    return stack
  const merged = { ...stack }
  for (const list of ITEM_LISTS) {
    const ofList = new Map(rows.filter(({ itemType }) => itemType === list).map(row => [row.itemId, row]))
    if (ofList.size === 0)
      continue
    const items = (stack[list] ?? []) as (KnowledgeStackItem & { checkpointPage?: number })[]
    Object.assign(merged, {
      [list]: items.map((item) => {
        const row = ofList.get(item.id)
        return row && !isSetSince(item)
          ? { ...withStatus(item, row.processingStatus), ...list === 'files' && { checkpointPage: row.checkpointPage ?? undefined } }
          : item
      }),
    })
  }
  return merged
}
