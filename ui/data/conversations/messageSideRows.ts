/*
 * Keeps what belongs to a message but lies in tables of its own: tool calls, knowledge stack
 * chunks and live context results. Tool calls come in by two ways, a plain insert for new ones and
 * a repeatable write for rows that change. Rows that fail validation are treated differently: tool
 * calls are logged and left out, chunks make the call fail. Apart from fetchToolCallsOfMessages,
 * which leaves errors to its caller, the functions answer with a Result.
 */
import type { ConversationTextMessageKnowledgeStackChunksRow, ConversationTextMessageToolCallsRow } from '../schema/schema.ts'
import { eq, inArray, sql } from 'drizzle-orm'
import { logDebug, logError, logInfo, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { knowledgeStackChunksInsert, toolCallsInsert } from '../schema/rowSchemas.ts'
import { schemaConversationTextMessageKnowledgeStackChunks as chunks, schemaLiveContextResults as liveContextResults, schemaConversationTextMessageToolCalls as toolCalls } from '../schema/schema.ts'
import { reported } from './conversationTexts.ts'

type NewToolCalls = typeof toolCalls.$inferInsert
type NewChunks = typeof chunks.$inferInsert

/** One statement takes at most 32,766 values. */
const PUT_BATCH_SIZE = 500

/** What cannot be saved of a message's tool calls never fails the message. */
export async function saveConversationTextMessageToolCalls(rows: NewToolCalls[]): Promise<Result<ConversationTextMessageToolCallsRow[]>> {
  // Drizzle throws on an insert without values.
  if (rows.length === 0)
    return Result.ok([])
  logInfo('saveConversationTextMessageToolCalls...')
  // The list is checked as a whole, so one bad row leaves out all of them. The caller gets an
  // empty list, just as if there had been nothing to save.
  if (!toolCallsInsert.array().safeParse(rows).success) {
    logWarn('Failed to validate save tool calls')
    return Result.ok([])
  }
  // An error of the insert itself is not turned into an empty list but stays in the Result.
  const saved = await Result.from(() => getWorkspaceDb().insert(toolCalls).values(rows).returning())
  if (saved.isOk && saved.value.length === 0)
    logWarn('Failed to save new tool calls')
  return saved
}

/** Writes rows that bear their own ids, again as often as they change. */
export function putConversationTextMessageToolCalls(rows: NewToolCalls[]): Promise<Result<unknown>> {
  return Result.from(async () => {
    for (let start = 0; start < rows.length; start += PUT_BATCH_SIZE) {
      // On a known id only `calls` and `extras` take the new values, `messageId` and `createdAt`
      // stay. Of 1,200 rows, 500, 500 and 200 go in one after another; after a failure the whole
      // list can be put again, as rows already written are merely updated.
      await getWorkspaceDb().insert(toolCalls).values(rows.slice(start, start + PUT_BATCH_SIZE)).onConflictDoUpdate({
        target: toolCalls.id,
        set: { calls: sql`excluded.calls`, extras: sql`excluded.extras` },
      })
    }
  })
}

export function findConversationTextMessageToolCalls(messageId: string): Promise<Result<ConversationTextMessageToolCallsRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(toolCalls).where(eq(toolCalls.messageId, messageId)))
}

export function fetchToolCallsOfMessages(messageIds: string[]) {
  const { id, messageId, calls, extras, createdAt } = toolCalls
  return getWorkspaceDb().select({ id, messageId, calls, extras, createdAt }).from(toolCalls).where(inArray(messageId, messageIds))
}

export function saveConversationTextMessageKnowledgeStackChunks(rows: NewChunks[]): Promise<Result<ConversationTextMessageKnowledgeStackChunksRow[]>> {
  return Result.from(async () => {
    logDebug('saveConversationTextMessageKnowledgeStackChunks...')
    const checked = knowledgeStackChunksInsert.array().safeParse(rows)
    if (!checked.success) {
      logError('Failed to validate knowledge stack chunks', checked.error)
      throw checked.error
    }
    // Needs at least one row: an empty list passes the check, but Drizzle refuses to insert it.
    const saved = await getWorkspaceDb().insert(chunks).values(rows).returning()
    if (saved.length === 0)
      throw reported('Failed to save knowledge stack chunks')
    return saved
  })
}

/**
 * An unknown id is no error; the value is then undefined.
 */
export function findConversationTextMessageKnowledgeStackChunksById(id: string): Promise<Result<ConversationTextMessageKnowledgeStackChunksRow | undefined>> {
  return Result.from(() => getWorkspaceDb().query.schemaConversationTextMessageKnowledgeStackChunks.findFirst({ where: eq(chunks.id, id) }))
}

/**
 * The rows come in no promised order, and ids without a row are just absent, so match them by id,
 * not by position.
 */
export function findLiveContextResultsByIds(ids: string[]) {
  return Result.from(() => getWorkspaceDb().select().from(liveContextResults).where(inArray(liveContextResults.id, ids)))
}
