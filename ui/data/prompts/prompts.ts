/*
 * Reads and writes the prompts of the library and works out the text with which a prompt is used.
 * Input is checked against the table's schema before a write, and what is thrown comes back as an
 * error result. A prompt has a text of its own, but the text of its active or newest version goes
 * before it, so replacing a prompt by title also rewrites the version in use. Reading the whole
 * library can write as well, since prompts without a folder are first moved to "Misc".
 */
import type { PromptsLibraryPromptRow, PromptVersionRow } from '../schema/schema.ts'
import { and, asc, eq, inArray, isNull, sql } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { generateId } from '#ui/core/generateId.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { adoptWithoutFolder } from '../adoptWithoutFolder.ts'
import { inStatements } from '../database/inStatements.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaPromptsLibraryFolders as folders, schemaPromptsLibraryPrompts as prompts, schemaPromptsVersions as versions } from '../schema/schema.ts'
import { ensureBuiltInPromptFolder } from './promptFolders.ts'
import { promptVersions } from './promptVersions.ts'

export type NewPrompt = typeof prompts.$inferInsert

/** Where a prompt came from. Anything else that is stored counts as the user's own. */
export const PROMPT_SOURCES = { CUSTOM: 'custom', OOTB: 'ootb', LEGACY: 'legacy' } as const

const promptInsert = createInsertSchema(prompts)
const promptUpdate = createUpdateSchema(prompts)

/**
 * Works with the schema for one prompt, for a list and for partial changes. The caller names T and
 * the cast does not prove it, so schema and T have to match. It throws on bad input and is
 * therefore called inside Result.from.
 */
function checked<T>(schema: { safeParse: (value: unknown) => { success: boolean, data?: unknown, error?: unknown } }, value: unknown, complaint: string): T {
  const parsed = schema.safeParse(value)
  if (!parsed.success) {
    logError(complaint, parsed.error)
    throw parsed.error
  }
  return parsed.data as T
}

/** The whole library by title. */
export function fetchPromptsLibraryPrompts(): Promise<Result<PromptsLibraryPromptRow[]>> {
  return Result.from(async () => {
    // Has to finish before the query, so that the rows already carry their new folder.
    await adoptWithoutFolder({ items: prompts, folders, ensureMisc: () => ensureBuiltInPromptFolder(DEFAULT_ORPHANAGE_FOLDER_ID) })
    // SQLite compares text by bytes, which would put "Zebra" before "apple"; lower() prevents that
    // for ASCII letters. The id gives equal titles a fixed order.
    return getWorkspaceDb().select().from(prompts).orderBy(asc(sql`lower(${prompts.title})`), asc(prompts.id))
  })
}

function fetchPromptsLibraryPromptById(id: string): Promise<Result<PromptsLibraryPromptRow | undefined>> {
  return Result.from(async () => (await getWorkspaceDb().select().from(prompts).where(eq(prompts.id, id)))[0])
}

/** All or none are stored. */
export function saveNewPromptsLibraryPrompt(rows: NewPrompt[]): Promise<Result<PromptsLibraryPromptRow[]>> {
  return Result.from(async () => {
    logInfo('saveNewPromptsLibraryPrompt...')
    const values = checked<NewPrompt[]>(promptInsert.array(), rows, 'Failed to validate prompt library prompt')
    const db = getWorkspaceDb()
    // The rows are spread over several insert statements, which one batch then runs together. The
    // first is taken apart because a batch needs at least one statement; if there is none, saved
    // stays empty and the call ends in an error.
    const [first, ...rest] = inStatements(values).map(rows => db.insert(prompts).values(rows).returning())
    const saved = first ? (await db.batch([first, ...rest])).flat() : []
    if (!saved.length) {
      logError('Failed to insert new prompt library prompt')
      throw new Error('Failed to insert prompt library prompt')
    }
    return saved
  })
}

/** Prompts that come with a version of the same text. */
export function savePromptsWithFirstVersion(rows: NewPrompt[], changelog: string): Promise<Result<PromptsLibraryPromptRow[]>> {
  return Result.from(async () => {
    // An empty list is refused here. Ids are made before the insert because the versions in the
    // same batch need them; an id that the row brings along wins over the generated one.
    const values = checked<NewPrompt[]>(
      promptInsert.array().min(1),
      rows.map(row => ({ id: generateId(), ...row })),
      'Failed to validate prompt library prompt',
    )
    const db = getWorkspaceDb()
    // The prompts are inserted before the versions that point to them. Only the prompt rows are
    // handed back.
    const [saved] = await db.batch([
      db.insert(prompts).values(values).returning(),
      db.insert(versions).values(values.map(({ id, title, text }) => ({ promptId: id!, versionNumber: 1, title, text, changelog }))),
    ])
    return saved
  })
}

export function updatePromptsLibraryPrompt(id: string, changes: Partial<NewPrompt>): Promise<Result<PromptsLibraryPromptRow>> {
  return Result.from(async () => {
    logInfo('updatePromptsLibraryPrompt...')
    const values = checked<Partial<NewPrompt>>(promptUpdate, changes, 'Failed to validate prompt library prompt attrs')
    // The time stands before the values, so an updatedAt among the changes takes precedence over
    // the current time.
    const [row] = await getWorkspaceDb().update(prompts).set({ updatedAt: sql`CURRENT_TIMESTAMP`, ...values }).where(eq(prompts.id, id)).returning()
    if (!row)
      throw new Error('Failed to update prompt library prompt')
    return row
  })
}

async function findPromptIdByTitle(title: string, folderId?: string | null): Promise<string | undefined> {
  // In SQL a comparison with null never holds, so prompts without a folder need isNull.
  const isInFolder = folderId ? eq(prompts.folderId, folderId) : isNull(prompts.folderId)
  // Several prompts may share title and folder; the query sets no order, so which of them is found
  // is left to the database.
  return (await getWorkspaceDb().select({ id: prompts.id }).from(prompts).where(and(eq(prompts.title, title), isInFolder)).limit(1))[0]?.id
}

/** Takes the place of the prompt with the same title in the same folder, and of the version with which that one is used. */
export function upsertPromptByTitle(prompt: NewPrompt): Promise<Result<PromptsLibraryPromptRow>> {
  return Result.from(async () => {
    const values = checked<NewPrompt>(promptInsert, prompt, 'Failed to validate prompt library prompt for upsert')
    const known = await findPromptIdByTitle(values.title, values.folderId)
    // Here id and updatedAt stand after the values and win over the input. The row keeps its id,
    // and with it the versions that refer to it.
    const [row] = known
      ? await getWorkspaceDb().update(prompts).set({ ...values, id: known, updatedAt: sql`CURRENT_TIMESTAMP` }).where(eq(prompts.id, known)).returning()
      : await getWorkspaceDb().insert(prompts).values(values).returning()
    if (!row)
      throw new Error(known ? 'Failed to update prompt' : 'Failed to insert prompt')
    // A newly inserted prompt is skipped. The row is the one after the update, so an
    // activeVersionId in the input already counts.
    const version = known && (await findValidVersion(row))
    // Changes the version in place and adds no new one. Without this,
    // fetchResolvedPromptsLibraryPrompt would go on giving the version's old text.
    if (version)
      await promptVersions.updateById(version.id, { text: row.text })
    return row
  })
}

/** Chats get the text of the active version, else of the newest one. */
async function findValidVersion({ id, activeVersionId }: PromptsLibraryPromptRow): Promise<PromptVersionRow | undefined> {
  // An activeVersionId whose version has been deleted finds nothing and leads to the newest one as
  // well.
  return (activeVersionId ? await promptVersions.fetchById(activeVersionId) : undefined) ?? promptVersions.fetchLatestByOwnerId(id)
}

/** Also deletes their versions, tags, remembered values and test runs. */
export function deletePromptsLibraryPrompts(ids: string[]): Promise<Result<PromptsLibraryPromptRow[]>> {
  // Ids that match no prompt are passed over, so the returned list can be shorter than the given
  // one.
  return Result.from(() => deleting('prompt', getWorkspaceDb().delete(prompts).where(inArray(prompts.id, ids)).returning()))
}

/** The prompt as it is used: with the text of its active version, else of its newest one, else its own. */
export function fetchResolvedPromptsLibraryPrompt(id: string): Promise<Result<PromptsLibraryPromptRow>> {
  return Result.from(async () => {
    const prompt = (await fetchPromptsLibraryPromptById(id)).unwrap()
    if (!prompt)
      throw new Error('Failed to find prompt library prompt')
    try {
      const active = prompt.activeVersionId ? await promptVersions.fetchById(prompt.activeVersionId) : undefined
      // Goes by the text and not by the version: an empty text falls through to the next source.
      // With an empty active version and "second" as the newest, the result is "second". The
      // newest one is queried only if the active one gave no text.
      return { ...prompt, text: active?.text || (await promptVersions.fetchLatestByOwnerId(id))?.text || prompt.text }
    }
    catch (error) {
      logError('Error fetching version for prompt', id, error)
      // A failed lookup of the versions does not fail the call; the prompt comes back with its own
      // text.
      return prompt
    }
  })
}
