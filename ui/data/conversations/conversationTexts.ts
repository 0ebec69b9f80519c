/*
 * Creates, changes, archives, restores, deletes and searches the stored conversations. The
 * database work runs inside `Result.from`, so a failure reaches the caller as an error value and
 * not as a rejected promise. Creating and updating first check the input against a schema, then
 * write, then emit `CONVERSATION_UPDATED` with the row as it is stored. Archiving and restoring
 * only return the changed rows, and deletion is left to `deleteConversations`.
 */
import type { ConversationTextRow } from '../schema/schema.ts'
import { useEventBus } from '@vueuse/core'
import { desc, eq, inArray, isNotNull, sql } from 'drizzle-orm'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { logDebug, logError, logInfo, logNotice, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { keepStorage } from '#ui/core/system/keepStorage.ts'
import { isJsonParseError } from '../database/errorKinds.ts'
import { getWorkspaceDb, getWorkspaceSearchDb } from '../database/workspaceDb.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { ensureProject } from '../projects/projectRows.ts'
import { conversationTextInsert, conversationTextUpdate } from '../schema/rowSchemas.ts'
import { schemaConversationTextProjects, schemaConversationTexts } from '../schema/schema.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { deleteConversations } from './deleteConversations.ts'

export type NewConversationText = typeof schemaConversationTexts.$inferInsert

/**
 * Answers undefined when no row has the id, but rejects when a JSON column of the row cannot be
 * parsed. `createNewConversationText` counts on that difference.
 */
const byId = (id: string) => getWorkspaceDb().query.schemaConversationTexts.findFirst({ where: eq(schemaConversationTexts.id, id) })

/** Tells the rest of the program that a conversation was written. */
export function announceConversation(
  { id, projectId = null, archivedAt = null, lastActivityAt = null }: Pick<ConversationTextRow, 'id'> & Partial<ConversationTextRow>,
): void {
  useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).emit({ conversationId: id, projectId, archivedAt, lastActivityAt })
}

export const fetchConversationTextById = (id: string): Promise<Result<ConversationTextRow | undefined>> => Result.from(() => byId(id))

export function hasConversations(): Promise<Result<boolean>> {
  // Asks for the id of one row only, so no JSON column is parsed and an unreadable conversation
  // still counts.
  return Result.from(async () => await getWorkspaceDb().query.schemaConversationTexts.findFirst({ columns: { id: true } }) !== undefined)
}

/** A taken id answers the stored conversation: replacing it would lose its messages. */
async function insertConversationTextResolvingConflict(conversation: NewConversationText): Promise<ConversationTextRow> {
  try {
    const [row] = await getWorkspaceDb().insert(schemaConversationTexts).values(conversation).returning()
    if (!row)
      throw new Error('Failed to persist conversation text')
    return row
  }
  catch (error) {
    // Every failure of the insert lands here, not only a taken id. The stored row is the answer if
    // there is one; without an id or a stored row the first error goes on to the caller.
    const existing = conversation.id ? await byId(conversation.id) : undefined
    if (!existing)
      throw error
    logWarn('[conversation] Resolved insert conflict using existing conversation by ID', conversation.id)
    return existing
  }
}

/** Old builds wrote the word "undefined" where a column was meant to be empty. */
async function repairInvalidJsonConversationColumns(id: string): Promise<void> {
  // Touches only columns that hold exactly this word. Other unreadable text stays, and the second
  // attempt then fails as the first did.
  for (const column of ['chatSplitsOrder', 'shadowPersonaSettings', 'extras'])
    await getWorkspaceDb().run(sql`UPDATE conversationTexts SET ${sql.identifier(column)} = NULL WHERE id = ${id} AND ${sql.identifier(column)} = 'undefined'`)
}

export async function createNewConversationText(input: NewConversationText): Promise<Result<ConversationTextRow>> {
  logInfo('createNewConversationText...')
  const checked = conversationTextInsert.safeParse(input)
  if (!checked.success) {
    logError('Failed to validate conversation text', checked.error)
    return Result.err(checked.error)
  }
  const conversation = checked.data as NewConversationText
  // A function, since it may have to run twice.
  const insert = () => Result.from(() => insertConversationTextResolvingConflict(conversation))

  let saved = await insert()
  // With a taken id 'c' whose extras are the word "undefined", the insert fails on the id and
  // reading the stored row fails on the JSON. The repair sets the column to NULL; the second
  // insert fails on the id again, but now the stored row can be read and is returned.
  if (saved.isErr && conversation.id && isJsonParseError(saved.error)) {
    await repairInvalidJsonConversationColumns(conversation.id)
    saved = await insert()
  }
  if (saved.isOk) {
    // Not awaited, so the caller gets the conversation without waiting for this.
    void keepStorage()
    announceConversation(saved.value)
  }
  return saved
}

/** `extras` are laid over the stored ones, key by key. */
export function updateConversationText(id: string, attributes: Partial<NewConversationText>): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    logInfo('updateConversationText...')
    const checked = conversationTextUpdate.safeParse(attributes)
    if (!checked.success) {
      logError('Failed to validate conversation text attrs', checked.error)
      throw checked.error
    }
    // The extras are taken out of the plain values, because setting them directly would replace
    // all stored keys.
    const { extras, ...values } = attributes
    // The merge is part of the UPDATE itself, with no read before it, so writers at the same time
    // don't undo each other's keys. Without new extras the column is set to itself: that changes
    // nothing, but gives the statement something to set when `attributes` is empty.
    const [row] = await getWorkspaceDb()
      .update(schemaConversationTexts)
      .set({ ...values, extras: extras ? mergeExtras(schemaConversationTexts.extras, extras) : sql`extras` })
      .where(eq(schemaConversationTexts.id, id))
      .returning()
    // An update that matches no row is no error for the database, so it is made one here, before
    // anything is announced.
    if (!row)
      throw reported('Failed to find conversation text')
    announceConversation(row)
    return row
  })
}

/**
 * Returns the error and leaves the `throw` to the caller, so that TypeScript sees there that the
 * code ends.
 */
export function reported(message: string): Error {
  logError(message)
  return new Error(message)
}

export function deleteConversationTexts(ids: string[]): Promise<Result<ConversationTextRow[]>> {
  return Result.from(() => deleteConversations(inArray(schemaConversationTexts.id, ids)))
}

/**
 * The time is stored as it is given. The archive is sorted by this column, so callers should all
 * write the same form. Ids without a row are simply absent from the result.
 */
export function archiveConversationTexts(ids: string[], archivedAt: string): Promise<Result<ConversationTextRow[]>> {
  return Result.from(() => getWorkspaceDb().update(schemaConversationTexts).set({ archivedAt }).where(inArray(schemaConversationTexts.id, ids)).returning())
}

/** The archive, the last archived first. */
export function fetchArchivedConversationTexts(): Promise<Result<ConversationTextRow[]>> {
  const { archivedAt } = schemaConversationTexts
  return Result.from(() => getWorkspaceDb().select().from(schemaConversationTexts).where(isNotNull(archivedAt)).orderBy(desc(archivedAt)))
}

/** Conversations whose project is gone come back in "Misc". */
export async function unarchiveConversationTexts(ids: string[]): Promise<Result<ConversationTextRow[]>> {
  if (ids.length === 0)
    return Result.ok([])
  logInfo('Unarchiving conversations...', ids.length)
  logDebug('unarchiveConversationTexts: ids', ids)
  return Result.from(async () => {
    const update = (values: Partial<NewConversationText>, updatedIds: string[]) =>
      getWorkspaceDb().update(schemaConversationTexts).set(values).where(inArray(schemaConversationTexts.id, updatedIds)).returning()

    // Taking it out is activity too; else the next scan would archive it again.
    const rows = await update({ archivedAt: null, lastActivityAt: toDatabaseTimestamp(new Date()) }, ids)
    if (rows.length === 0) {
      logNotice('No conversations unarchived')
      return rows
    }
    const projects = new Set(
      (await getWorkspaceDb().select({ id: schemaConversationTextProjects.id }).from(schemaConversationTextProjects)).map(({ id }) => id),
    )
    // A conversation without any project counts as an orphan, too, not only one whose project was
    // deleted.
    const orphans = rows.filter(({ projectId }) => !projectId || !projects.has(projectId))
    if (orphans.length === 0) {
      logNotice('Unarchived conversations (no orphan fallback needed)', rows.length)
      return rows
    }
    // Asked for only when there are orphans, so that restoring other conversations doesn't create
    // the project needlessly.
    const misc = (await ensureProject()).unwrap()
    const moved = await update({ projectId: misc.id }, orphans.map(({ id }) => id))
    logNotice('Unarchived conversations with orphan fallback', { total: rows.length, movedToOrphan: moved.length })
    // Keeps the order of the first update and swaps in the newer row where one was moved: of [a,
    // b] with b an orphan, a stays as it was and b carries the new project id.
    return rows.map(row => moved.find(({ id }) => id === row.id) ?? row)
  })
}

/** Titles that have all words of the text: the text itself, then the last used. */
export function searchConversationTexts(text: string, limit: number) {
  return Result.from(() => {
    const { id, title, archivedAt, lastActivityAt, createdAt } = schemaConversationTexts
    // The comparison gives 0 for an equal title and 1 for others, and 0 sorts first. For "plans",
    // the title "Plans" therefore precedes "Plans for May", however recently that was used, and
    // the limit cuts only after this order.
    const order = [sql`${title} <> ${text} COLLATE NOCASE`, desc(lastActivityAt)]
    return getWorkspaceSearchDb()
      .select({ id, title, archivedAt, lastActivityAt, createdAt })
      .from(schemaConversationTexts)
      .where(sql`holdsWords(${title}, ${text})`)
      .orderBy(...order)
      .limit(limit)
  })
}
