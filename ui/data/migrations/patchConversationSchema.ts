/*
 * Adds the time columns that conversations and messages of older files lack, and fills them from
 * times already stored. Live columns are read once, then message times are completed before the
 * conversation times that derive from them. A last pass fills conversations whose activity is
 * still null though the column exists. A failed fill is logged and does not stop the steps after
 * it. The exported triggers keep these times current on later writes.
 */
import type { StatementRunner } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { addColumn, readLiveSchema } from './liveSchema.ts'

const FAILED_COLUMN = 'Failed to add column'

/**
 * Table and condition in one, to be put after FROM.
 */
export const conversationsWithoutActivity = 'conversationTexts WHERE lastActivityAt IS NULL'

/**
 * Has no WHERE of its own, so it fills the whole table as it stands, or some rows when a condition
 * is appended. Messages of 10:00 and 12:00 give 12:00; without messages `createdAt` is taken.
 */
const FILL_LAST_ACTIVITY = `
  UPDATE conversationTexts SET lastActivityAt = coalesce((
    SELECT max(message.updatedAt)
    FROM conversationTextMessages message
    JOIN conversationTextChatSplits split ON split.id = message.chatSplitId
    WHERE split.conversationId = conversationTexts.id
  ), createdAt)`

/**
 * NEW exists just inside a trigger, here one on messages.
 */
const conversationOfMessage = `(SELECT conversationId FROM conversationTextChatSplits WHERE id = NEW.chatSplitId)`

/** Every write moves a message's time, and its conversation follows. */
export const activityTriggers: readonly string[] = [
  `CREATE TRIGGER conversationTextMessages_after_insert_lastActivity AFTER INSERT ON conversationTextMessages FOR EACH ROW BEGIN
    UPDATE conversationTexts SET lastActivityAt = coalesce(NEW.updatedAt, CURRENT_TIMESTAMP) WHERE id = ${conversationOfMessage};
  END`,
  `CREATE TRIGGER conversationTextMessages_after_update_touch_timestamp AFTER UPDATE ON conversationTextMessages FOR EACH ROW WHEN OLD.updatedAt = NEW.updatedAt BEGIN
    UPDATE conversationTextMessages SET updatedAt = CURRENT_TIMESTAMP WHERE id = NEW.id;
  END`,
  `CREATE TRIGGER conversationTextMessages_after_update_lastActivity AFTER UPDATE ON conversationTextMessages FOR EACH ROW WHEN NEW.updatedAt != OLD.updatedAt BEGIN
    UPDATE conversationTexts SET lastActivityAt = NEW.updatedAt WHERE id = ${conversationOfMessage};
  END`,
]

/** Gives the conversations of any build their times. */
export async function patchConversationSchema(database: StatementRunner): Promise<void> {
  const live = await readLiveSchema(database)
  const run = (statement: string) => database.run(sql.raw(statement))
  const fill = (statement: string, failureMessage: string) => run(statement).catch(error => logError(failureMessage, error))

  const conversationColumns = live.get('conversationTexts')
  if (!conversationColumns?.has('archivedAt'))
    await addColumn(database, 'conversationTexts', 'archivedAt TEXT', FAILED_COLUMN)
  // Has to come before `lastActivityAt`, whose fill reads the messages' `updatedAt` and would fail
  // without that column.
  if (!live.get('conversationTextMessages')?.has('updatedAt')) {
    await addColumn(database, 'conversationTextMessages', 'updatedAt TEXT', FAILED_COLUMN)
    await fill('UPDATE conversationTextMessages SET updatedAt = createdAt', 'Failed to backfill updatedAt')
  }
  if (!conversationColumns?.has('lastActivityAt')) {
    await addColumn(database, 'conversationTexts', 'lastActivityAt TEXT', FAILED_COLUMN)
    await fill(FILL_LAST_ACTIVITY, 'Failed to backfill lastActivityAt')
  }

  await fillLegacyRows(database)
}

async function fillLegacyRows(database: StatementRunner): Promise<void> {
  try {
    // The defaults turn an empty answer into 0, which ends the pass without a write.
    const [[count] = [0]] = await database.values<[number]>(sql.raw(`SELECT count(*) FROM ${conversationsWithoutActivity}`))
    if (!count)
      return
    logDebug('[db] Backfilling lastActivityAt for legacy rows', { count })
    await database.run(sql.raw(`${FILL_LAST_ACTIVITY} WHERE lastActivityAt IS NULL`))
  }
  catch (error) {
    logError('Failed to backfill lastActivityAt for legacy rows', error)
  }
}
