/*
 * Reads and writes the turnstile rows of the workspace database, mostly behind a Result that holds
 * a failure as a value. Records that are added or updated pass a zod check first, then their
 * folder ids go through resolveTurnstileFolder, so the stored row can differ from the one handed
 * in. Starter turnstiles take the same way as any other new record, once their names are free.
 * checkNewTurnstile and withFreeNames stand outside the Result: the first throws, the second
 * rejects.
 */
import type { TurnstileRow } from '../schema/schema.ts'
import type { TurnstileEntry } from '../schema/turnstileEntries.ts'
import { eq, inArray } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { inStatements } from '../database/inStatements.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_TURNSTILE_OOTB_FOLDER_ID } from '../folders.ts'
import { schemaTurnstiles as turnstiles } from '../schema/schema.ts'
import { normalizeLegacyConditional } from './legacyConditions.ts'
import { resolveTurnstileFolder } from './turnstileFolders.ts'

export type NewTurnstile = typeof turnstiles.$inferInsert

/**
 * An entry must fit at least one of these shapes. The objects are loose, so keys that are not
 * named here survive the parse instead of being stripped.
 */
const entries = z.union([
  z.looseObject({ isMeta: z.literal(true), type: z.enum(['c', 'r', 'cs', 'css', 'if', 'loopStart', 'loopEnd', 'checkpoint']) }),
  z.looseObject({ personaId: z.string() }),
  z.looseObject({ prompt: z.string() }),
]).array()
const insertRow = createInsertSchema(turnstiles, { name: name => name.min(1), entries })
/**
 * A change may leave out the name, but a name that is given still needs at least one character.
 */
const updateRow = createUpdateSchema(turnstiles, { name: name => name.min(1).optional(), entries: entries.optional() })

/**
 * Answers zod's parsed data and not the record itself, so callers must store what comes back.
 */
function check<T>(schema: z.ZodType, record: Partial<NewTurnstile>): T {
  // Entries are normalized before the parse, so that the schema sees their present form. Spreading
  // false adds nothing: a change without entries stays without them, and entries that are no array
  // reach the schema unchanged.
  const normalized = { ...record, ...(Array.isArray(record.entries) && { entries: record.entries.map(normalizeLegacyConditional) }) }
  const parsed = schema.safeParse(normalized)
  if (parsed.success)
    return parsed.data as T
  logError('Failed to validate turnstile', parsed.error)
  throw parsed.error
}

/** Answers the turnstile as it can be stored; throws what is wrong with it. */
export const checkNewTurnstile = (record: NewTurnstile): NewTurnstile => check(insertRow, record)

export const fetchTurnstiles = (): Promise<Result<TurnstileRow[]>> => Result.from(() => getWorkspaceDb().select().from(turnstiles))

/** Stores all turnstiles or none. */
export function addTurnstiles(records: NewTurnstile[]): Promise<Result<TurnstileRow[]>> {
  return Result.from(async () => {
    // Every record is checked before a folder is resolved or a row is written, so one bad record
    // ends the call early.
    const rows = records.map(checkNewTurnstile)
    // Resolves each distinct folder id once: records in the folders a, a and b lead to two calls.
    // Records without a folder share one key as well.
    const folderIds = new Map<unknown, string>()
    for (const { folderId } of rows) {
      if (!folderIds.has(folderId))
        folderIds.set(folderId, await resolveTurnstileFolder(folderId))
    }
    const db = getWorkspaceDb()
    // Each part becomes one insert, and all of them go to the database as one batch. A batch needs
    // at least one statement, so without a first one the answer is an empty list.
    const [first, ...others] = inStatements(rows)
      .map(part => db.insert(turnstiles).values(part.map(row => ({ ...row, folderId: folderIds.get(row.folderId) }))).returning())
    return first ? (await db.batch([first, ...others])).flat() : []
  })
}

export function addTurnstile(record: NewTurnstile): Promise<Result<TurnstileRow>> {
  return Result.from(async () => {
    const [row] = (await addTurnstiles([record])).unwrap()
    if (!row)
      throw new Error('Failed to add turnstile')
    return row
  })
}

export function updateTurnstileById(id: string, changes: Partial<NewTurnstile>): Promise<Result<TurnstileRow>> {
  return Result.from(async () => {
    const values = check<Partial<NewTurnstile>>(updateRow, changes)
    // The folder is resolved only when the changes name one. Without a folderId the column keeps
    // its value.
    const [row] = await getWorkspaceDb()
      .update(turnstiles)
      .set({ ...values, ...(values.folderId && { folderId: await resolveTurnstileFolder(values.folderId) }) })
      .where(eq(turnstiles.id, id))
      .returning()
    // No returned row means that no turnstile has this id.
    if (!row)
      throw new Error('Failed to update turnstile')
    return row
  })
}

export function moveTurnstiles(ids: string[], folderId: string): Promise<Result<TurnstileRow[]>> {
  return Result.from(async () => {
    // The resolver may answer another folder than it was asked for. Adding accepts that; a move
    // refuses it, or the turnstiles would land where nobody sent them.
    if (await resolveTurnstileFolder(folderId) !== folderId)
      throw new Error('The folder no longer exists')
    return getWorkspaceDb().update(turnstiles).set({ folderId }).where(inArray(turnstiles.id, ids)).returning()
  })
}

export function deleteTurnstiles(ids: string[]): Promise<Result<TurnstileRow[]>> {
  return Result.from(() => deleting('turnstile', getWorkspaceDb().delete(turnstiles).where(inArray(turnstiles.id, ids)).returning()))
}

/** Renames imported turnstiles whose name is in use. */
export async function withFreeNames<T extends { name: string }>(records: readonly T[]): Promise<T[]> {
  // Only stored names count as taken; the records are not compared with each other. If "A" is
  // stored, an imported "A" becomes something like "A-1700000000000".
  const taken = new Set((await getWorkspaceDb().select({ name: turnstiles.name }).from(turnstiles)).map(({ name }) => name))
  return records.map(record => taken.has(record.name) ? { ...record, name: `${record.name}-${Date.now()}` } : record)
}

/** The starter turnstiles. One whose name is taken gets a name of its own. */
export function installOOTBTurnstiles(
  items: { name: string, description?: string, colorIcon?: TurnstileRow['colorIcon'], entries: TurnstileEntry[] }[],
): Promise<Result<TurnstileRow[]>> {
  return Result.from(async () => {
    // The fields are picked one by one, so nothing else that an item carries reaches the insert.
    const records = items.map(({ name, description, colorIcon, entries }) => ({
      name,
      description,
      colorIcon,
      entries,
      folderId: DEFAULT_TURNSTILE_OOTB_FOLDER_ID,
    }))
    return (await addTurnstiles(await withFreeNames(records))).unwrap()
  })
}
