import type { StatementRunner, WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { getTableConfig } from 'drizzle-orm/sqlite-core'
import { logError } from '#ui/core/log/log.ts'
import { schemaConversationTextChatSplits, schemaConversationTextProjects, schemaConversationTexts } from '../schema/schema.ts'
import { completeTable, readLiveSchema } from './liveSchema.ts'
import { patchChatSplitSchema } from './patchChatSplitSchema.ts'
import { patchConversationSchema } from './patchConversationSchema.ts'
import { patchPersonaSchema } from './patchPersonaSchema.ts'
import { runInOrder } from './runInOrder.ts'
import { schemaTables } from './schemaStatements.ts'
import { forgetDeletedTexts, searchStatements } from './searchStatements.ts'

/** Rows whose parent may be named by a word instead of an id go with it by trigger, not by reference. */
const cleanUpTriggers = [
  `CREATE TRIGGER IF NOT EXISTS toolsToToolsets_after_delete_configs AFTER DELETE ON toolsToToolsets BEGIN
    DELETE FROM toolConfigs WHERE toolsToToolsetsId = OLD.id;
  END`,
  `CREATE TRIGGER IF NOT EXISTS conversationTexts_after_delete_shadowPersonas AFTER DELETE ON conversationTexts BEGIN
    DELETE FROM shadowPersonaOutputs WHERE conversationId = OLD.id;
    DELETE FROM shadowPersonaQueue WHERE conversationId = OLD.id;
  END`,
  // Prompt and reply name the same web search, which goes with the last of them.
  `CREATE TRIGGER IF NOT EXISTS conversationTextMessages_after_delete_rtd AFTER DELETE ON conversationTextMessages WHEN OLD.rtdId IS NOT NULL BEGIN
    DELETE FROM conversationTextMessageRTD WHERE id = OLD.rtdId
      AND NOT EXISTS (SELECT 1 FROM conversationTextMessages WHERE rtdId = OLD.rtdId)
      AND NOT EXISTS (SELECT 1 FROM shadowPersonaOutputs WHERE rtdId = OLD.rtdId);
  END`,
  `CREATE TRIGGER IF NOT EXISTS conversationTextMessages_after_delete_liveContexts AFTER DELETE ON conversationTextMessages WHEN json_valid(OLD.liveContextResultsIds) BEGIN
    DELETE FROM liveContextResults WHERE id IN (SELECT value FROM json_each(OLD.liveContextResultsIds));
  END`,
  `CREATE TRIGGER IF NOT EXISTS shadowPersonaOutputs_after_delete_liveContexts AFTER DELETE ON shadowPersonaOutputs WHEN json_valid(OLD.liveContextResultsIds) BEGIN
    DELETE FROM liveContextResults WHERE id IN (SELECT value FROM json_each(OLD.liveContextResultsIds));
  END`,
]

/** Old builds wrote the word "undefined" where a column was meant to be empty. SQL that looks into the JSON fails at one such row. */
const emptyUndefinedTexts = [schemaConversationTexts, schemaConversationTextChatSplits, schemaConversationTextProjects].map((table) => {
  const { name, columns } = getTableConfig(table)
  const names = columns.filter(({ dataType }) => dataType === 'custom').map(column => column.name)
  return `UPDATE ${name} SET ${names.map(column => `${column} = nullif(${column}, 'undefined')`).join()} WHERE 'undefined' IN (${names.join()})`
})

/**
 * Gives a file of any build what no migration gives it. Runs after every migration run,
 * changes nothing the second time and never removes anything.
 */
export function careForWorkspaceSchema(database: WorkspaceDatabase): Promise<void> {
  return database.transaction(async (transaction) => {
    // First, because the patches fill the columns that they add.
    await patchConversationSchema(transaction)
    await patchChatSplitSchema(transaction)
    await patchPersonaSchema(transaction)

    const live = await readLiveSchema(transaction)
    for (const table of schemaTables)
      await completeTable(transaction, live, table, 'Failed to add column')
    await runInOrder(transaction, emptyUndefinedTexts)
    await createMissingIndexes(transaction)
    const [forgetsDeleted] = await transaction.values(sql.raw(`SELECT 1 FROM sqlite_schema WHERE name = 'after_delete_messages'`))
    await runInOrder(transaction, [...searchStatements, ...forgetsDeleted ? [] : forgetDeletedTexts, ...cleanUpTriggers])
  })
}

async function createMissingIndexes(database: StatementRunner): Promise<void> {
  const names = await database.values<[string]>(sql.raw(`SELECT name FROM sqlite_schema WHERE type = 'index'`))
  const present = new Set(names.map(([name]) => name))
  for (const { name, create } of schemaTables.flatMap(table => table.indexes)) {
    if (present.has(name))
      continue
    // Old rows may break a unique rule; the file is still good without it.
    await database.run(sql.raw(create)).catch(error => logError('[db] Failed to create index', name, error))
  }
}
