/*
 * Saves, changes, reads and deletes the messages of conversations. New messages get their ids and
 * times, are validated, lose references to deleted rows and are inserted in batches; then their
 * conversations are announced. If a foreign key refuses them, a second look at the database logs
 * which references are missing. Updates merge JSON columns inside the statement instead of reading
 * them first. Some functions answer with a Result, while those that return a bare promise of rows
 * leave a rejection to their caller.
 */
import type { MessageVisibility } from '../schema/messageParts.ts'
import type { ConversationTextMessageRow } from '../schema/schema.ts'
import { and, asc, eq, inArray, sql } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { isForeignKeyError } from '../database/errorKinds.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { messageInsert, messageUpdate } from '../schema/rowSchemas.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessageKnowledgeStackChunks, schemaConversationTextMessageRTD, schemaConversationTextMessages, schemaConversationTexts } from '../schema/schema.ts'
import { toDatabaseTimestamp, toPreciseDatabaseTimestamp } from '../timestamps.ts'
import { announceConversation } from './conversationTexts.ts'

export type NewMessage = typeof schemaConversationTextMessages.$inferInsert

/** A message has 20 columns, and one statement takes at most 32,766 values. */
const BATCH_SIZE = 200

const messages = schemaConversationTextMessages
const byId = (id: string) => getWorkspaceDb().query.schemaConversationTextMessages.findFirst({ where: eq(messages.id, id) })

/**
 * Tables that a message refers to by id. `existingIds` relies on each having a text column `id`.
 */
type ReferencedTable
  = | typeof messages
    | typeof schemaConversationTextChatSplits
    | typeof schemaConversationTextMessageRTD
    | typeof schemaConversationTextMessageKnowledgeStackChunks

/**
 * Answers which of the ids have a row. Missing ids are skipped and duplicates asked once: 'a',
 * null, 'a' leads to a query for 'a' alone, and a list of nothing but nulls to no query.
 */
async function existingIds(table: ReferencedTable, ids: (string | null | undefined)[]): Promise<Set<string>> {
  const asked = [...new Set(ids.filter(id => typeof id === 'string'))]
  if (asked.length === 0)
    return new Set()
  const rows = await getWorkspaceDb().select({ id: table.id }).from(table).where(inArray(table.id, asked))
  return new Set(rows.map(({ id }) => id))
}

/** Imported messages may bring the ISO form. The database compares times as text. */
const toStoredTime = (time: string, length: number) => time.slice(0, length).replace('T', ' ').replace(/Z$/, '')

/** Ids in the order of the list keep siblings in order, also when all are written within one millisecond. */
function normalizeMessage(message: NewMessage): NewMessage {
  // The spread comes first, so that the completed fields win over missing ones. A cut at 23
  // characters keeps milliseconds for `createdAt`, one at 19 keeps seconds for `updatedAt`. An ISO
  // time without milliseconds has 20 characters and passes the cut at 23 with its Z, which is why
  // the Z is removed separately. A T left in place would sort behind every blank, and so behind
  // later times of the same day.
  return {
    ...message,
    id: message.id ?? generateId(),
    createdAt: message.createdAt ? toStoredTime(message.createdAt, 23) : toPreciseDatabaseTimestamp(new Date()),
    updatedAt: message.updatedAt ? toStoredTime(message.updatedAt, 19) : toDatabaseTimestamp(new Date()),
  }
}

/** What a reply refers to may have been deleted meanwhile; the reply is saved without it. */
async function dropDanglingReferences(rows: NewMessage[]): Promise<NewMessage[]> {
  const [rtd, chunks] = await Promise.all([
    existingIds(schemaConversationTextMessageRTD, rows.map(({ rtdId }) => rtdId)),
    existingIds(schemaConversationTextMessageKnowledgeStackChunks, rows.map(row => row.knowledgeStackChunksId)),
  ])
  // Only these two references are given up. A missing split or parent stays in the row, since
  // without it the message would lose its place.
  return rows.map(row => ({
    ...row,
    rtdId: row.rtdId && rtd.has(row.rtdId) ? row.rtdId : null,
    knowledgeStackChunksId: row.knowledgeStackChunksId && chunks.has(row.knowledgeStackChunksId) ? row.knowledgeStackChunksId : null,
  }))
}

async function diagnoseForeignKeys(rows: NewMessage[]): Promise<void> {
  // Looks at the rows as they were before dangling references were dropped, so a missing `rtdId`
  // can show up here without being the cause. The database is read after the failure: a parent
  // from the same refused batch counts as missing too.
  const [splits, parents, rtd, chunks] = await Promise.all([
    existingIds(schemaConversationTextChatSplits, rows.map(({ chatSplitId }) => chatSplitId)),
    existingIds(messages, rows.map(({ branchParentId }) => branchParentId)),
    existingIds(schemaConversationTextMessageRTD, rows.map(({ rtdId }) => rtdId)),
    existingIds(schemaConversationTextMessageKnowledgeStackChunks, rows.map(row => row.knowledgeStackChunksId)),
  ])
  for (const { id, chatSplitId, branchParentId = null, rtdId = null, knowledgeStackChunksId = null } of rows) {
    // A false beside a null id only means that the message refers to nothing there.
    logError('saveNewConversationTextMessages: Foreign key diagnostic', {
      messageId: id,
      chatSplitId,
      chatSplitExists: splits.has(chatSplitId),
      branchParentId,
      branchParentExists: parents.has(branchParentId ?? ''),
      rtdId,
      rtdExists: rtd.has(rtdId ?? ''),
      knowledgeStackChunksId,
      knowledgeStackChunksExists: chunks.has(knowledgeStackChunksId ?? ''),
    })
  }
}

/** A new or corrected message moves its conversation in lists that are ordered by activity, and stacks that follow it are composed anew. */
export async function announceConversationsOfSplits(splitIds: string[]): Promise<void> {
  const db = getWorkspaceDb()
  const { id, conversationId } = schemaConversationTextChatSplits
  // Not awaited, so it becomes a subquery of the next statement. Several splits of one
  // conversation still give one row, and thus one announcement.
  const conversationIds = db.select({ id: conversationId }).from(schemaConversationTextChatSplits).where(inArray(id, [...new Set(splitIds)]))
  for (const conversation of await db.select().from(schemaConversationTexts).where(inArray(schemaConversationTexts.id, conversationIds)))
    announceConversation(conversation)
}

/** Answers the first of the inserted messages. */
export async function saveNewConversationTextMessages(input: NewMessage[]): Promise<Result<ConversationTextMessageRow>> {
  logDebug('saveNewConversationTextMessages...')
  const normalized = input.map(normalizeMessage)
  // Comes after normalizing, so that it sees the values that will be written. One invalid message
  // turns down the whole list before anything is stored.
  const checked = messageInsert.array().safeParse(normalized)
  if (!checked.success) {
    logError('Failed to validate conversation text message', checked.error)
    return Result.err(checked.error)
  }
  const saved = await Result.from(async () => {
    const rows = await dropDanglingReferences(normalized)
    const inserted: ConversationTextMessageRow[] = []
    // Batches follow the order of the list: 450 messages go in as 200, 200 and 50. A parent listed
    // before its replies is therefore there by the time they are written. With 20 columns, a full
    // batch takes 4,000 values.
    for (let start = 0; start < rows.length; start += BATCH_SIZE) {
      const batch = rows.slice(start, start + BATCH_SIZE)
      const written = await getWorkspaceDb().insert(messages).values(batch).returning()
      if (written.length !== batch.length)
        throw new Error('Failed to insert conversation text message batch')
      inserted.push(...written)
    }
    // Reached without a row only if the input was empty, as a short batch has already thrown.
    if (!inserted[0]) {
      logError('Failed to insert new conversation text message')
      throw new Error('Failed to insert conversation text messages')
    }
    return inserted[0]
  })
  // Takes the normalized messages, because their ids are needed to tell them apart in the log.
  if (saved.isErr && isForeignKeyError(saved.error))
    await diagnoseForeignKeys(normalized)
  // Not awaited: the message is already stored, and a failing announcement must neither delay nor
  // undo the answer. Its error ends in a Result that nobody reads.
  if (saved.isOk)
    void Result.from(() => announceConversationsOfSplits(normalized.map(({ chatSplitId }) => chatSplitId)))
  return saved
}

/** `extras` and `contextShieldInfo` are laid over the stored ones, key by key. */
export function updateConversationTextMessage(id: string, attributes: Partial<NewMessage>): Promise<Result<ConversationTextMessageRow>> {
  return Result.from(async () => {
    logDebug('updateConversationTextMessage...')
    const checked = messageUpdate.safeParse(attributes)
    if (!checked.success) {
      logError('Failed to validate conversation text message attrs', checked.error)
      throw checked.error
    }
    const { extras, contextShieldInfo } = attributes
    // The merged columns stand behind the spread and replace the plain values from it. mergeExtras
    // gets the column, not a copy read earlier, so keys written in between are kept. A null is not
    // merged but goes through the spread and is written as it is.
    const [row] = await getWorkspaceDb().update(messages).set({
      ...attributes,
      ...extras && { extras: mergeExtras(messages.extras, extras) },
      ...contextShieldInfo && { contextShieldInfo: mergeExtras(messages.contextShieldInfo, contextShieldInfo) },
    }).where(eq(messages.id, id)).returning()
    // An update that matches no row is no error to the database, so an unknown id has to be turned
    // into one here.
    if (!row) {
      logError('Failed to update conversation text message')
      throw new Error(`Failed to update conversation text messages: ${id}`)
    }
    return row
  })
}

export function updateConversationTextMessageVisibility(
  conversationTextMessageId: string,
  visibility: MessageVisibility,
): Promise<Result<ConversationTextMessageRow>> {
  // Replaces the column outright, without the check by `messageUpdate`; the type of the parameter
  // is what limits the values.
  return Result.from(async () => {
    logDebug('updateConversationTextMessageVisibility...', { conversationTextMessageId, visibility })
    const [row] = await getWorkspaceDb().update(messages).set({ visibility }).where(eq(messages.id, conversationTextMessageId)).returning()
    if (!row) {
      logError('Failed to update conversation text message visibility')
      throw new Error(`Failed to update conversation text messages visibility: ${conversationTextMessageId}`)
    }
    return row
  })
}

/** The same values for all listed messages; none of them becomes its own parent. */
export function updateConversationTextMessagesByIds(ids: string[], values: Partial<NewMessage>): Promise<ConversationTextMessageRow[]> {
  // With ids 'a' and 'b' and the parent 'a', 'a' gets NULL and 'b' gets 'a'. A parent outside the
  // list needs no such case and is written plainly.
  const { branchParentId } = values
  const parent = branchParentId && ids.includes(branchParentId)
    ? { branchParentId: sql`CASE WHEN ${messages.id} = ${branchParentId} THEN NULL ELSE ${branchParentId} END` }
    : {}
  // `parent` must come after `values`, or the plain id would win over the CASE.
  return getWorkspaceDb().update(messages).set({ ...values, ...parent }).where(inArray(messages.id, ids)).returning()
}

/** Shows hidden messages again. Those that are also kept out of the context stay out of it. */
export function unhideMessagesOfSplit(splitId: string): Promise<ConversationTextMessageRow[]> {
  const { chatSplitId, visibility } = messages
  // 'hidden' becomes NULL and 'isolatedContextHidden' becomes 'isolatedContext'. The ELSE holds
  // only together with the filter below: without it, messages that were visible all along would
  // drop out of the context.
  const shown = sql`CASE ${visibility} WHEN 'hidden' THEN NULL ELSE 'isolatedContext' END`
  const hidden = inArray(visibility, ['hidden', 'isolatedContextHidden'])
  return getWorkspaceDb().update(messages).set({ visibility: shown }).where(and(eq(chatSplitId, splitId), hidden)).returning()
}

/**
 * An unknown id gives undefined inside a successful Result, unlike the updates, which fail on it.
 */
export const fetchConversationTextMessageById = (id: string): Promise<Result<ConversationTextMessageRow | undefined>> => Result.from(() => byId(id))

/**
 * The id decides between messages of the same millisecond; without it their order could change
 * from one query to the next.
 */
const inOrder = [asc(messages.createdAt), asc(messages.id)]

/** All branches. */
export function fetchChatSplitMessages(splitId: string): Promise<ConversationTextMessageRow[]> {
  return getWorkspaceDb().select().from(messages).where(eq(messages.chatSplitId, splitId)).orderBy(...inOrder)
}

/**
 * Answers with the rows that were really deleted; ids without a row are passed over.
 */
export function deleteConversationTextMessages(ids: string[]): Promise<Result<ConversationTextMessageRow[]>> {
  return Result.from(() => deleting('message', getWorkspaceDb().delete(messages).where(inArray(messages.id, ids)).returning()))
}
