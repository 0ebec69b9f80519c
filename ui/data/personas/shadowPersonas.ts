/*
 * Stores shadow personas, the analyses they write in conversations, and the queue of their runs.
 * Analyses are numbered separately for each pair of conversation and shadow persona. Which shadow
 * persona a conversation uses is kept as JSON on the conversation itself, so it has to be changed
 * and cleared there. Operations that read before they write, or that touch several tables for one
 * `Result`, run in a transaction.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ShadowPersonaSettings } from '../schema/personaRecords.ts'
import type { ShadowPersonaOutputRow, ShadowPersonaQueueRow, ShadowPersonaRow } from '../schema/schema.ts'
import { and, asc, desc, eq, inArray, lt, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaConversationTexts as conversations, schemaShadowPersonaOutputs as outputs, schemaShadowPersonaQueue as queue, schemaShadowPersonas as shadowPersonas } from '../schema/schema.ts'

export type NewShadowPersona = typeof shadowPersonas.$inferInsert
/**
 * The version is left out because `createShadowPersonaOutput` counts it from the stored rows.
 */
export type NewShadowPersonaOutput = Omit<typeof outputs.$inferInsert, 'id' | 'version' | 'createdAt'>

export function listShadowPersonas(): Promise<Result<ShadowPersonaRow[]>> {
  return Result.from(async () => (await getWorkspaceDb().select().from(shadowPersonas)).sort(compareNames))
}

export function createShadowPersonaRecord(shadowPersona: NewShadowPersona): Promise<Result<ShadowPersonaRow>> {
  // An insert either returns its row or throws, so the first element is there.
  return Result.from(async () => (await getWorkspaceDb().insert(shadowPersonas).values(shadowPersona).returning())[0]!)
}

export function updateShadowPersonaRecord(id: string, changes: Partial<NewShadowPersona>): Promise<Result<ShadowPersonaRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().update(shadowPersonas).set(changes).where(eq(shadowPersonas.id, id)).returning()
    if (!row)
      throw new Error('Failed to find shadow persona')
    return row
  })
}

/** Also deletes its analyses, and removes it from all conversations. */
export function deleteShadowPersonaRecord(id: string): Promise<Result<unknown>> {
  return Result.from(() =>
    deleting(
      'shadowPersona',
      getWorkspaceDb().transaction(async (tx) => {
        // The reference sits inside a JSON value, where no foreign key can clear it. Conversations
        // without settings yield NULL for the path and are left alone.
        await tx.update(conversations).set({ shadowPersonaSettings: null }).where(
          sql`json_extract(${conversations.shadowPersonaSettings}, '$.shadowPersonaId') = ${id}`,
        )
        // Runs still in the queue are removed too, so none is left for a shadow persona that no
        // longer exists.
        await tx.delete(queue).where(eq(queue.shadowPersonaId, id))
        return tx.delete(shadowPersonas).where(eq(shadowPersonas.id, id)).returning()
      }),
    ),
  )
}

/** Changes what a stored conversation says of its shadow persona; changes at the same time do not lose each other. */
export function changeShadowPersonaSettings(
  conversationId: string,
  change: (settings: ShadowPersonaSettings | null) => ShadowPersonaSettings | null,
): Promise<Result<ShadowPersonaSettings | null>> {
  return Result.from(() => getWorkspaceDb().transaction(async (tx) => {
    const [row] = await tx.select({ settings: conversations.shadowPersonaSettings }).from(conversations).where(eq(conversations.id, conversationId))
    if (!row)
      throw new Error(`Conversation not found: ${conversationId}`)
    // `change` gets null when the conversation has no settings, and may return null to remove
    // them.
    const shadowPersonaSettings = change(row.settings)
    // Compared by identity: returning the same object means that nothing changed and saves the
    // write. A changed object must therefore be a new one; edits made inside the old one would not
    // be stored.
    if (shadowPersonaSettings !== row.settings)
      await tx.update(conversations).set({ shadowPersonaSettings }).where(eq(conversations.id, conversationId))
    return shadowPersonaSettings
  }))
}

function ofPair(conversationId: string, shadowPersonaId: string) {
  return and(eq(outputs.conversationId, conversationId), eq(outputs.shadowPersonaId, shadowPersonaId))
}

/** What all shadow personas have written in a conversation, each with the newest first. */
export function listShadowPersonaOutputs(conversationId: string): Promise<Result<ShadowPersonaOutputRow[]>> {
  // The order is by number alone, so rows of several shadow personas alternate. Picking out one of
  // them still leaves its newest first.
  return Result.from(() => getWorkspaceDb().select().from(outputs).where(eq(outputs.conversationId, conversationId)).orderBy(desc(outputs.version)))
}

/** Stores an analysis under the next number and deletes the oldest. Stores nothing when the conversation is gone. */
export function createShadowPersonaOutput(output: NewShadowPersonaOutput): Promise<Result<ShadowPersonaOutputRow | undefined>> {
  return Result.from(() => getWorkspaceDb().transaction(async (tx) => {
    const { conversationId, shadowPersonaId } = output
    const [conversation] = await tx.select({ id: conversations.id }).from(conversations).where(eq(conversations.id, conversationId))
    const [shadowPersona] = await tx.select().from(shadowPersonas).where(eq(shadowPersonas.id, shadowPersonaId))
    // A run may end after its conversation or shadow persona was deleted. That is a success with
    // undefined, not an error.
    if (!conversation || !shadowPersona)
      return undefined
    const versions = (await tx.select({ version: outputs.version }).from(outputs).where(ofPair(conversationId, shadowPersonaId)).orderBy(desc(outputs.version)))
      .map(({ version }) => version)
    // One above the highest stored number, and 1 for the first analysis of the pair.
    const version = (versions[0] ?? 0) + 1
    const [stored] = await tx.insert(outputs).values({ ...output, version }).returning()
    const { autoDeleteOldVersions, maxVersionsToKeep = 0 } = shadowPersona.config
    // Finds the lowest number to keep. With 7, 6, 5, 4 stored and three to keep, the list is 8, 7,
    // 6, 5, 4 and index 2 gives 6, so 5 and 4 are deleted. A limit of 0 or a list shorter than the
    // limit gives undefined, and nothing is deleted.
    const oldestKept = [version, ...versions][maxVersionsToKeep - 1]
    if (autoDeleteOldVersions && oldestKept !== undefined)
      await tx.delete(outputs).where(and(ofPair(conversationId, shadowPersonaId), lt(outputs.version, oldestKept)))
    return stored
  }))
}

/**
 * An id that matches nothing is no error.
 */
export function deleteShadowPersonaOutput(id: string): Promise<Result<unknown>> {
  return Result.from(() => getWorkspaceDb().delete(outputs).where(eq(outputs.id, id)))
}

/** The runs that wait, and those that the end of the program has cut off. */
export function listShadowPersonaQueue(): Promise<Result<ShadowPersonaQueueRow[]>> {
  // Rows marked 'processing' are included because that status outlives the program when a run is
  // interrupted. The oldest come first, so runs can be taken up in the order in which they were
  // added.
  return Result.from(() => getWorkspaceDb().select().from(queue).where(inArray(queue.status, ['queued', 'processing'])).orderBy(asc(queue.createdAt)))
}

export function addToShadowPersonaQueue(item: ShadowPersonaQueueRow): Promise<Result<unknown>> {
  return Result.from(() => getWorkspaceDb().insert(queue).values(item))
}

export function removeFromShadowPersonaQueue(id: string): Promise<Result<unknown>> {
  return Result.from(() => getWorkspaceDb().delete(queue).where(eq(queue.id, id)))
}

/** For a workspace that somebody else may have made: shadow personas run tools, so they begin with the next reply instead of when their conversation is opened. */
export async function putShadowPersonasToRest(db: WorkspaceDatabase): Promise<void> {
  // Without a condition, so the whole queue is emptied.
  await db.delete(queue)
  // Sets only the counter to 0 and keeps the chosen shadow persona and the other settings. The
  // condition passes over conversations without settings, and over malformed JSON, on which
  // `json_set` would fail and stop the whole update.
  await db.update(conversations).set({ shadowPersonaSettings: sql`json_set(${conversations.shadowPersonaSettings}, '$.messageCountSinceProcess', 0)` }).where(
    sql`json_valid(${conversations.shadowPersonaSettings})`,
  )
}
