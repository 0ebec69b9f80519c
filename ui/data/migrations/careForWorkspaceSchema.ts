import type { StatementRunner, WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { getTableConfig } from 'drizzle-orm/sqlite-core'
import { logError } from '#ui/core/log/log.ts'
import { schemaBookmarkedEntites, schemaConversationTextChatSplits, schemaConversationTextProjects, schemaConversationTexts, schemaKnowledgeStacks, schemaPersonaFolders } from '../schema/schema.ts'
import { completeTable, readLiveSchema, SELECT_COLUMNS, toLiveSchema } from './liveSchema.ts'
import { patchChatSplitSchema } from './patchChatSplitSchema.ts'
import { activityTriggers, conversationsWithoutActivity, patchConversationSchema } from './patchConversationSchema.ts'
import { patchPersonaSchema, personasWithoutVersion, usersWithoutVersion } from './patchPersonaSchema.ts'
import { runInOrder } from './runInOrder.ts'
import { schemaTables } from './schemaStatements.ts'
import { forgetDeletedTexts, searchRowStatements, searchTriggers, unknownSearchRows } from './searchStatements.ts'

/** What was found for a reply. Prompt, reply and what a shadow persona says of them may name the same row, which is deleted with the last of them. */
const findings = [
  { name: 'rtd', column: 'rtdId', table: 'conversationTextMessageRTD' },
  { name: 'knowledgeStackChunks', column: 'knowledgeStackChunksId', table: 'conversationTextMessageKnowledgeStackChunks' },
]
const findingTriggers = findings.flatMap(({ name, column, table }) => ['conversationTextMessages', 'shadowPersonaOutputs'].map(namedBy =>
  `CREATE TRIGGER ${namedBy}_after_delete_${name} AFTER DELETE ON ${namedBy} WHEN OLD.${column} IS NOT NULL BEGIN
    DELETE FROM ${table} WHERE id = OLD.${column}
      AND NOT EXISTS (SELECT 1 FROM conversationTextMessages WHERE ${column} = OLD.${column})
      AND NOT EXISTS (SELECT 1 FROM shadowPersonaOutputs WHERE ${column} = OLD.${column});
  END`))

/** A bookmark holds the text of what it leads to. */
const bookmarked = {
  conversation: 'conversationTexts',
  conversationTextChatSplit: 'conversationTextChatSplits',
  conversationTextMessage: 'conversationTextMessages',
}
const bookmarkTriggers = Object.values(bookmarked).map(table => `CREATE TRIGGER ${table}_after_delete_bookmarks AFTER DELETE ON ${table} BEGIN
    DELETE FROM bookmarkedEntites WHERE entityId = OLD.id;
  END`)

function namedIds(column: string) {
  return ['conversationTextMessages', 'shadowPersonaOutputs']
    .map(table => `SELECT ${column} FROM ${table} WHERE ${column} IS NOT NULL`)
    .join(' UNION ALL ')
}

/** Deletes what was left behind in a file that had no such triggers until now. */
const forgetLeftTexts = [
  ...findings.map(({ column, table }) => `DELETE FROM ${table} WHERE id NOT IN (${namedIds(column)})`),
  ...Object.entries(bookmarked).map(([entity, table]) =>
    `DELETE FROM bookmarkedEntites WHERE entity = '${entity}' AND entityId NOT IN (SELECT id FROM ${table})`,
  ),
]

/** Rows whose parent may be named by a word instead of an id go with it by trigger, not by reference. */
const cleanUpTriggers = [
  `CREATE TRIGGER toolsToToolsets_after_delete_configs AFTER DELETE ON toolsToToolsets BEGIN
    DELETE FROM toolConfigs WHERE toolsToToolsetsId = OLD.id;
  END`,
  `CREATE TRIGGER conversationTexts_after_delete_shadowPersonas AFTER DELETE ON conversationTexts BEGIN
    DELETE FROM shadowPersonaOutputs WHERE conversationId = OLD.id;
    DELETE FROM shadowPersonaQueue WHERE conversationId = OLD.id;
  END`,
  // Results stay while another reply names them: a corrected reply shares them with the one that it was made from.
  `CREATE TRIGGER conversationTextMessages_after_delete_liveContexts AFTER DELETE ON conversationTextMessages WHEN json_valid(OLD.liveContextResultsIds) BEGIN
    DELETE FROM liveContextResults WHERE id IN (SELECT value FROM json_each(OLD.liveContextResultsIds))
      AND id NOT IN (SELECT value FROM conversationTextMessages, json_each(CASE WHEN json_valid(liveContextResultsIds) THEN liveContextResultsIds END) WHERE chatSplitId = OLD.chatSplitId AND value NOT NULL);
  END`,
  `CREATE TRIGGER shadowPersonaOutputs_after_delete_liveContexts AFTER DELETE ON shadowPersonaOutputs WHEN json_valid(OLD.liveContextResultsIds) BEGIN
    DELETE FROM liveContextResults WHERE id IN (SELECT value FROM json_each(OLD.liveContextResultsIds));
  END`,
]

/** Old builds wrote the word "undefined" where a column was meant to be empty. SQL that looks into the JSON fails at one such row. */
const undefinedTexts = [
  schemaConversationTexts,
  schemaConversationTextChatSplits,
  schemaConversationTextProjects,
  schemaKnowledgeStacks,
  schemaBookmarkedEntites,
  schemaPersonaFolders,
]
  .map((table) => {
    const { name, columns } = getTableConfig(table)
    const names = columns.filter(({ dataType }) => dataType === 'custom').map(column => column.name)
    const found = `WHERE 'undefined' IN (${names.join()})`
    return { rows: `${name} ${found}`, empty: `UPDATE ${name} SET ${names.map(column => `${column} = nullif(${column}, 'undefined')`).join()} ${found}` }
  })

const triggers = [...activityTriggers, ...searchTriggers, ...cleanUpTriggers, ...findingTriggers, ...bookmarkTriggers]
const indexes = schemaTables.flatMap(table => table.indexes)
const rowsInNeed = [conversationsWithoutActivity, personasWithoutVersion, usersWithoutVersion, unknownSearchRows, ...undefinedTexts.map(({ rows }) => rows)]

/** One look at all that the care below would change: nearly every start finds nothing to do. */
async function needsCare(database: WorkspaceDatabase): Promise<boolean> {
  try {
    const [columns, objects, [[hasRowsInNeed] = [1]]] = await database.batch([
      database.values<[string, string]>(sql.raw(SELECT_COLUMNS)),
      database.values<[name: string, text: string | null]>(sql.raw(`SELECT name, sql FROM sqlite_schema WHERE type IN ('index', 'trigger')`)),
      database.values<[number]>(sql.raw(`SELECT ${rowsInNeed.map(rows => `EXISTS (SELECT 1 FROM ${rows})`).join(' OR ')}`)),
    ])
    const live = toLiveSchema(columns)
    const present = new Set(objects.flat())
    return hasRowsInNeed !== 0
      || schemaTables.some(table => table.columns.keys().some(column => !live.get(table.name)?.has(column)))
      || indexes.some(({ name }) => !present.has(name))
      || triggers.some(text => !present.has(text))
  }
  catch {
    // The query may name a table or column that is missing.
    return true
  }
}

/**
 * Gives a file of any build what no migration gives it. Runs after every migration run,
 * changes nothing the second time and removes only what deleted things have left.
 */
export async function careForWorkspaceSchema(database: WorkspaceDatabase): Promise<void> {
  if (!await needsCare(database))
    return
  await database.transaction(async (transaction) => {
    // First, because the patches fill the columns that they add.
    await patchConversationSchema(transaction)
    await patchChatSplitSchema(transaction)
    await patchPersonaSchema(transaction)

    const live = await readLiveSchema(transaction)
    for (const table of schemaTables)
      await completeTable(transaction, live, table, 'Failed to add column')
    await runInOrder(transaction, undefinedTexts.map(({ empty }) => empty))
    await createMissingIndexes(transaction)
    const stored = new Map(await transaction.values<[name: string, text: string]>(sql.raw(`SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'`)))
    await runInOrder(transaction, [
      ...searchRowStatements,
      ...stored.has('after_delete_messages') ? [] : forgetDeletedTexts,
      ...stored.has('conversationTexts_after_delete_bookmarks') ? [] : forgetLeftTexts,
      ...triggers.flatMap((text) => {
        const name = text.split(' ', 3)[2]!
        return stored.get(name) === text ? [] : [`DROP TRIGGER IF EXISTS ${name}`, text]
      }),
    ])
  })
}

async function createMissingIndexes(database: StatementRunner): Promise<void> {
  const names = await database.values<[string]>(sql.raw(`SELECT name FROM sqlite_schema WHERE type = 'index'`))
  const present = new Set(names.map(([name]) => name))
  for (const { name, create } of indexes) {
    if (present.has(name))
      continue
    // Old rows may break a unique index; the file is still good without that index.
    await database.run(sql.raw(create)).catch(error => logError('[db] Failed to create index', name, error))
  }
}
