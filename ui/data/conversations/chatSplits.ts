/*
 * Reads and writes the chat splits of conversations, alone or together with their messages. Saving
 * checks the input, inserts it and, on two known kinds of error, repairs the table or falls back
 * to storing split by split. Saves and updates then announce the conversations concerned, so that
 * listeners see their current rows. Many functions return a `Result`, inside which a thrown error
 * becomes an error value; the column selections and the attachment search return plain promises
 * that reject instead.
 */
import type { ConversationTextChatSplitRow, ConversationTextMessageRow, ConversationTextRow } from '../schema/schema.ts'
import { asc, eq, getTableColumns, inArray, sql } from 'drizzle-orm'
import { logError, logInfo, logNotice, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { isIdConflictError, isMissingColumnError } from '../database/errorKinds.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { patchChatSplitSchema } from '../migrations/patchChatSplitSchema.ts'
import { chatSplitInsert, chatSplitUpdate } from '../schema/rowSchemas.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '../schema/schema.ts'
import { announceConversation, reported } from './conversationTexts.ts'

export type NewChatSplit = typeof schemaConversationTextChatSplits.$inferInsert

/** Sorts splits as they stand side by side; splits that `order` does not name come last. */
export function inSplitOrder<T extends { id: string }>(splits: readonly T[], order: readonly string[] | null): T[] {
  const places = order ?? []
  // With the order `b, a`, the splits `a, c, b` get the places 1, 2, 0 and come out as `b, a, c`.
  // The sort is stable, so unnamed splits keep their incoming order, as do all splits when the
  // order is null.
  const placeOf = ({ id }: T) => places.includes(id) ? places.indexOf(id) : places.length
  return splits.toSorted((a, b) => placeOf(a) - placeOf(b))
}

const byId = (id: string) => getWorkspaceDb().query.schemaConversationTextChatSplits.findFirst({ where: eq(schemaConversationTextChatSplits.id, id) })
const insert = (splits: NewChatSplit[]) => getWorkspaceDb().insert(schemaConversationTextChatSplits).values(splits).returning()

async function announceConversationsOf(splits: Pick<NewChatSplit, 'conversationId'>[]): Promise<void> {
  // Several splits of one conversation lead to a single announcement.
  const ids = [...new Set(splits.map(({ conversationId }) => conversationId))]
  const conversations = await getWorkspaceDb().select().from(schemaConversationTexts).where(inArray(schemaConversationTexts.id, ids))
  // Walks the ids, not the rows found, so that a conversation which is no longer stored is still
  // announced, by its bare id.
  for (const id of ids)
    announceConversation(conversations.find(conversation => conversation.id === id) ?? { id })
}

/** Stores splits one by one. A split whose id is taken stays as it is stored. */
async function saveKeepingStored(splits: NewChatSplit[]): Promise<ConversationTextChatSplitRow[]> {
  const rows: ConversationTextChatSplitRow[] = []
  // One after the other on purpose: if the input names an id twice, the second split finds the
  // first already stored. The result follows the input and mixes stored rows with new ones.
  for (const split of splits) {
    const stored = split.id ? await byId(split.id) : undefined
    if (stored)
      logWarn('[conversation] Refusing to overwrite existing split on ID conflict', split.id)
    rows.push(...stored ? [stored] : await insert([split]))
  }
  return rows
}

export async function saveConversationTextChatSplit(input: NewChatSplit[]): Promise<Result<ConversationTextChatSplitRow[]>> {
  logInfo('saveConversationTextChatSplit...')
  // Only the verdict of the check is used; what gets written is `input` itself.
  const checked = chatSplitInsert.array().safeParse(input)
  if (!checked.success) {
    logError('Failed to validate conversation text chat split', checked.error)
    return Result.err(checked.error)
  }
  // Must come before the insert, because drizzle refuses an empty list of values.
  if (input.length === 0)
    return Result.ok([])

  // A single statement, so one taken id makes the whole insert fail and nothing of it is stored.
  // The fallback below can therefore start again from the full input.
  let saved = await Result.from(() => insert(input))
  // The repair is tried once. It comes before the check for taken ids because the repeated insert
  // may run into such a conflict in turn.
  if (saved.isErr && isMissingColumnError(saved.error)) {
    await patchChatSplitSchema(getWorkspaceDb())
    saved = await Result.from(() => insert(input))
  }
  if (saved.isErr && isIdConflictError(saved.error))
    saved = await Result.from(() => saveKeepingStored(input))
  if (saved.isErr)
    return saved
  if (saved.value.length === 0)
    return Result.err(reported('Failed to save conversation text chat splits'))
  // Not awaited: listeners must not hold up the writer.
  void Result.from(() => announceConversationsOf(input))
  return saved
}

/** `extras` are laid over the stored ones, key by key. */
export function updateConversationTextChatSplit(id: string, attributes: Partial<NewChatSplit>): Promise<Result<ConversationTextChatSplitRow>> {
  return Result.from(async () => {
    logInfo('updateConversationTextChatSplit...', id)
    const checked = chatSplitUpdate.safeParse(attributes)
    if (!checked.success) {
      logError('Failed to validate conversation text chat split', checked.error)
      throw checked.error
    }
    // `extras` are taken out of the plain values, which would replace the stored object as a
    // whole.
    const { extras, ...values } = attributes
    // Without new extras the column is set to itself. That keeps the update valid even when no
    // attributes are given, since drizzle rejects an empty set of changes. Null counts as no
    // extras here and does not clear the stored ones.
    const changes = { ...values, extras: extras ? mergeExtras(schemaConversationTextChatSplits.extras, extras) : sql`extras` }
    const [row] = await getWorkspaceDb().update(schemaConversationTextChatSplits).set(changes).where(eq(schemaConversationTextChatSplits.id, id)).returning()
    if (!row) {
      // Mostly the split was deleted while something was still being written for it.
      logNotice('Failed to find chat split to update')
      throw new Error(`Failed to find chat split id: ${id}`)
    }
    // Unlike after saving, the caller waits for the announcement.
    await announceConversationsOf([row])
    return row
  })
}

export const fetchConversationTextChatSplitById = (id: string): Promise<Result<ConversationTextChatSplitRow | undefined>> => Result.from(() => byId(id))

/**
 * The id decides between messages created at the same moment, so repeated reads give the same
 * order.
 */
const messagesInOrder = [asc(schemaConversationTextMessages.createdAt), asc(schemaConversationTextMessages.id)]

export function findConversationTextChatSplitWithMessagesById(
  id: string,
): Promise<Result<ConversationTextChatSplitRow & { messages: ConversationTextMessageRow[] } | undefined>> {
  return Result.from(async () => {
    // Both reads start together. For an unknown id the messages are simply empty, and the missing
    // split makes the whole result undefined.
    const [split, messages] = await Promise.all([
      byId(id),
      getWorkspaceDb().select().from(schemaConversationTextMessages).where(eq(schemaConversationTextMessages.chatSplitId, id)).orderBy(...messagesInOrder),
    ])
    return split && { ...split, messages }
  })
}

/** The conversation with its splits in the order in which they stand side by side. */
export function fetchConversationTextWithChatSplits(id: string): Promise<Result<ConversationTextRow & { chatSplits: ConversationTextChatSplitRow[] }>> {
  return Result.from(async () => {
    // The splits arrive oldest first, and the stable sort below keeps that order among those the
    // conversation does not name.
    const [conversation, splits] = await Promise.all([
      getWorkspaceDb().query.schemaConversationTexts.findFirst({ where: eq(schemaConversationTexts.id, id) }),
      getWorkspaceDb().select().from(schemaConversationTextChatSplits).where(eq(schemaConversationTextChatSplits.conversationId, id)).orderBy(
        asc(schemaConversationTextChatSplits.createdAt),
      ),
    ])
    if (!conversation)
      throw new Error('Conversation not found')
    return { ...conversation, chatSplits: inSplitOrder(splits, conversation.chatSplitsOrder) }
  })
}

/** Two flat queries: nested ones pack all messages into one text that is parsed twice. */
export async function fetchChatSplitsWithMessagesByConversationId(conversationId: string) {
  const { id, modelInfo, systemPrompt, createdAt } = schemaConversationTextChatSplits
  // `updatedAt` is named only to leave it out of the selected columns.
  const { updatedAt, ...messageColumns } = getTableColumns(schemaConversationTextMessages)
  const splits = await getWorkspaceDb().select({ id, modelInfo, systemPrompt, createdAt }).from(schemaConversationTextChatSplits).where(
    eq(schemaConversationTextChatSplits.conversationId, conversationId),
  )
  const messages = await getWorkspaceDb()
    .select(messageColumns)
    .from(schemaConversationTextMessages)
    .where(inArray(schemaConversationTextMessages.chatSplitId, splits.map(split => split.id)))
    .orderBy(...messagesInOrder)
  // Grouping keeps the order of the query within each split. A split without messages has no group
  // and gets an empty list below.
  const bySplit = Map.groupBy(messages, ({ chatSplitId }) => chatSplitId)
  return splits.map(split => ({ ...split, messages: bySplit.get(split.id) ?? [] }))
}

export async function fetchChatSplitsOfConversation<K extends keyof ConversationTextChatSplitRow>(
  conversationId: string,
  columns: readonly K[],
): Promise<Pick<ConversationTextChatSplitRow, K>[]> {
  const table = getTableColumns(schemaConversationTextChatSplits)
  // Building the selection from a list loses the column types, which is why the result is cast
  // back to the keys asked for.
  const selection = Object.fromEntries(columns.map(column => [column, table[column]]))
  return getWorkspaceDb().select(selection).from(schemaConversationTextChatSplits).where(
    eq(schemaConversationTextChatSplits.conversationId, conversationId),
  ) as unknown as Promise<Pick<ConversationTextChatSplitRow, K>[]>
}

/**
 * Ids that are not stored cause no error; the result holds just the rows that were deleted.
 */
export function deleteConversationTextChatSplits(ids: string[]): Promise<Result<ConversationTextChatSplitRow[]>> {
  return Result.from(() =>
    deleting('split', getWorkspaceDb().delete(schemaConversationTextChatSplits).where(inArray(schemaConversationTextChatSplits.id, ids)).returning()),
  )
}

/** Every split that has chosen the attachment, with what is needed to name it. */
export function findChatSplitsUsingAttachment(attachmentId: string) {
  // The left join keeps a split even if its conversation is not found; title, order and type are
  // then null.
  return getWorkspaceDb()
    .select({
      ...getTableColumns(schemaConversationTextChatSplits),
      conversationTitle: schemaConversationTexts.title,
      conversationSplits: schemaConversationTexts.chatSplitsOrder,
      conversationType: schemaConversationTexts.type,
    })
    .from(schemaConversationTextChatSplits)
    .leftJoin(schemaConversationTexts, eq(schemaConversationTexts.id, schemaConversationTextChatSplits.conversationId))
    .where(sql`EXISTS (SELECT 1 FROM json_each(${schemaConversationTextChatSplits.attachments}) WHERE json_extract(value, '$.id') = ${attachmentId})`)
}
