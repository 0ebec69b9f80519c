import type { TurnstileRow } from '#ui/data/schema/schema.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import { asc, eq, inArray } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { z } from 'zod'
import { DEFAULT_TURNSTILE_OOTB_FOLDER_ID, DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { deleting } from '#ui/data/deleting.ts'
import { schemaTurnstileFolders as folders, schemaTurnstiles as turnstiles } from '#ui/data/schema/schema.ts'
import { normalizeLegacyConditional } from './legacyConditions.ts'

export type NewTurnstile = typeof turnstiles.$inferInsert
export type TurnstileWithFolder = TurnstileRow & { folder: typeof folders.$inferSelect | null }

const entries = z.union([
  z.looseObject({ isMeta: z.literal(true), type: z.enum(['c', 'r', 'cs', 'css', 'if', 'loopStart', 'loopEnd', 'checkpoint']) }),
  z.looseObject({ personaId: z.string() }),
  z.looseObject({ prompt: z.string() }),
]).array()
const insertRow = createInsertSchema(turnstiles, { name: name => name.min(1), entries })
const updateRow = createUpdateSchema(turnstiles, { name: name => name.min(1).optional(), entries: entries.optional() })

const builtInFolders = [
  { id: DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID, name: 'Misc' },
  { id: DEFAULT_TURNSTILE_OOTB_FOLDER_ID, name: 'Default Turnstiles', colorIcon: { name: 'tabler:package' } },
]

/** The folder, when it exists; else the one for turnstiles without a folder. Built-in ones are made when they are first needed. */
async function resolveFolder(id = DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID): Promise<string> {
  const db = getWorkspaceDb()
  const builtIn = builtInFolders.find(folder => folder.id === id)
  if (builtIn)
    await db.insert(folders).values(builtIn).onConflictDoNothing()
  const [found] = await db.select({ id: folders.id }).from(folders).where(eq(folders.id, id))
  return found?.id ?? resolveFolder()
}

function check<T>(schema: z.ZodType, record: Partial<NewTurnstile>): T {
  const normalized = { ...record, ...(Array.isArray(record.entries) && { entries: record.entries.map(normalizeLegacyConditional) }) }
  const parsed = schema.safeParse(normalized)
  if (parsed.success)
    return parsed.data as T
  logError('Failed to validate turnstile', parsed.error)
  throw parsed.error
}

export function fetchTurnstiles(): Promise<Result<TurnstileWithFolder[]>> {
  return Result.from(async () => (await getWorkspaceDb().select().from(turnstiles).leftJoin(folders, eq(folders.id, turnstiles.folderId)).orderBy(asc(turnstiles.createdAt), asc(turnstiles.id)))
    .map(row => ({ ...row.turnstiles, folder: row.turnstileFolders })))
}

/** All of them or none. */
export function addTurnstiles(records: NewTurnstile[]): Promise<Result<TurnstileRow[]>> {
  return Result.from(async () => {
    const rows: NewTurnstile[] = []
    for (const record of records) {
      const row = check<NewTurnstile>(insertRow, record)
      rows.push({ ...row, folderId: await resolveFolder(row.folderId ?? undefined) })
    }
    return getWorkspaceDb().insert(turnstiles).values(rows).returning()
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
    const [row] = await getWorkspaceDb().update(turnstiles).set({ ...values, ...(values.folderId && { folderId: await resolveFolder(values.folderId) }) }).where(eq(turnstiles.id, id)).returning()
    if (!row)
      throw new Error('Failed to update turnstile')
    return row
  })
}

export function deleteTurnstiles(ids: string[]): Promise<Result<TurnstileRow[]>> {
  return Result.from(() => deleting('turnstile', getWorkspaceDb().delete(turnstiles).where(inArray(turnstiles.id, ids)).returning()))
}

/** The starter turnstiles. One whose name is taken gets a name of its own. */
export function installOOTBTurnstiles(items: { name: string, description?: string, colorIcon?: TurnstileRow['colorIcon'], entries: TurnstileEntry[] }[]): Promise<Result<TurnstileRow[]>> {
  return Result.from(async () => {
    const taken = new Set((await getWorkspaceDb().select({ name: turnstiles.name }).from(turnstiles)).map(({ name }) => name))
    return (await addTurnstiles(items.map(({ name, description, colorIcon, entries }) => ({
      name: taken.has(name) ? `${name}-${Date.now()}` : name,
      description,
      colorIcon,
      entries,
      folderId: DEFAULT_TURNSTILE_OOTB_FOLDER_ID,
    })))).unwrap()
  })
}
