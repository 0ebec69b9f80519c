/*
 * Runs the migrations and the schema repair against SQLite databases in memory and compares the
 * result with the tables that the schema declares. Helpers open either an empty database or one
 * that stopped after a given number of journal entries; `update` then migrates first and repairs
 * second. The first group checks which entries run, what is seeded and which rows survive. The
 * second damages or fills a database that is up to date, and checks what the repair and the
 * triggers leave. Each test opens its own databases, so no rows pass between tests.
 */
import { DatabaseSync } from 'node:sqlite'
import { is } from 'drizzle-orm'
import { getTableConfig, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestClient } from '#test/testWorkspaceDb.ts'
import * as schema from '../schema/schema.ts'
import { careForWorkspaceSchema } from './careForWorkspaceSchema.ts'
import { migrationJournal } from './migrationJournal.ts'

/**
 * Expected names come from the schema itself, so a new table is covered without a change here. The
 * filter drops exports that are not tables.
 */
const tables = Object.values<unknown>(schema).filter(value => is(value, SQLiteTable)).map(getTableConfig)

beforeEach(() => {
  for (const level of ['debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
})

/**
 * The names are sorted because a column added later stands last in its table, while a new table
 * has it in schema order. A table that does not exist gives an empty list, not an error.
 */
function columnsOf(db: DatabaseSync) {
  return Object.fromEntries(tables.map(({ name }) => [
    name,
    db.prepare(`SELECT name FROM pragma_table_info('${name}') ORDER BY name`).all().map(column => column.name),
  ]))
}

/**
 * Foreign keys are on, so deleting a conversation also takes its splits and messages; the tests on
 * deleted messages rely on that.
 */
function openDatabase() {
  const db = new DatabaseSync(':memory:')
  db.exec('PRAGMA foreign_keys = ON')
  const client = openTestClient(db)
  const update = async () => {
    await client.runMigration()
    await careForWorkspaceSchema(client.getDatabase())
  }
  return { db, client, update }
}

/** A file as a build of that time left it: only the entries up to one. */
function openOldDatabase(entries: number) {
  // The entries run without the migration runner, so nothing is seeded. Breakpoint markers begin
  // with `--`, which SQL reads as a comment, so an entry can be executed as one text.
  const opened = openDatabase()
  opened.db.exec('CREATE TABLE __drizzle_migrations (id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric)')
  // The runner compares `created_at` with `when` and does not read the hash. With 11 entries it
  // finds the time of the eleventh as the newest and goes on with the twelfth.
  for (const { sql, when } of migrationJournal.slice(0, entries)) {
    opened.db.exec(sql)
    opened.db.exec(`INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ${when})`)
  }
  return opened
}

/** One row in every table that there is, with a value in each column that needs one, or names a row that goes when nobody does. */
function fillTables(db: DatabaseSync) {
  // Tables are filled in schema order, which may put a row before the one it refers to, so the
  // references are not checked meanwhile.
  db.exec('PRAGMA foreign_keys = OFF')
  // An old file has just some of today's tables; the others come with later entries and cannot be
  // filled yet.
  const filled = tables.filter(({ name }) => db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = ?`).get(name))
  for (const { name } of filled) {
    // The two named columns may be null, but a row of found chunks or RTD that no message names
    // would be cleaned up and then look like a lost row. As every id is '1' too, the filled
    // message names both.
    const columns = db.prepare(`SELECT name FROM pragma_table_info('${name}') WHERE "notnull" OR name IN ('rtdId', 'knowledgeStackChunksId')`).all().map(column => column.name)
    db.exec(`INSERT INTO ${name} (${columns.join()}) VALUES (${columns.map(() => `'1'`).join()})`)
  }
  db.exec('PRAGMA foreign_keys = ON')
  return filled.map(({ name }) => name)
}

describe('migrations', () => {
  it('refuse a file that a newer version has changed', async () => {
    const { db, update } = openDatabase()
    await update()
    // This time lies after the last journal entry, 1788860785642, which is how the runner
    // recognises a file from a newer build.
    db.exec(`INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('later', 9999999999999)`)
    await expect(update()).rejects.toThrow('newer version')
  })

  it('make the whole schema and one workspace', async () => {
    const { db, client } = openDatabase()
    await client.runMigration()
    // The repair is left out here on purpose of the check: the journal alone must lead to the
    // declared schema, or the repair would hide an entry that was forgotten.
    expect(columnsOf(db)).toEqual(Object.fromEntries(tables.map(({ name, columns }) => [name, columns.map(column => column.name).sort()])))
    // The runner adds one row per journal entry, so both numbers have to change with each new
    // entry.
    expect(db.prepare('SELECT count(*) AS entries, max(created_at) AS last FROM __drizzle_migrations').get()).toEqual({ entries: 30, last: 1788860785642 })
    expect(db.prepare('SELECT name, slug, isActive FROM workspaces').all()).toEqual([{ name: 'Home', slug: 'default', isActive: 1 }])

    // With no entry pending, the runner returns before it seeds, so a workspace that was deleted
    // does not come back.
    db.exec('DELETE FROM workspaces')
    await client.runMigration()
    expect(db.prepare('SELECT * FROM workspaces').all()).toEqual([])
  })

  it('bring a file that stopped at any entry up to date without losing a row', async () => {
    const { db: current, update } = openDatabase()
    await update()
    // Starts at 1, because without any entry the file would count as new, and stops one short of
    // the journal, so at least one entry is pending in each round.
    for (let entries = 1; entries < migrationJournal.length; entries++) {
      const old = openOldDatabase(entries)
      const filled = fillTables(old.db)
      await old.update()
      // The tag of the last applied entry is the failure message, so a failing round tells where
      // its file had stopped.
      expect(columnsOf(old.db), migrationJournal[entries - 1]!.tag).toEqual(columnsOf(current))
      // Checks that a table still has a row, not that its values are unchanged.
      const empty = filled.filter(name => !old.db.prepare(`SELECT 1 FROM ${name}`).get())
      expect(empty, migrationJournal[entries - 1]!.tag).toEqual([])
    }
  })

  // A list that already names the module stays as it is, and another gets it at the end. An
  // expected undefined means that the row itself is gone, since a stored null would come back as
  // null.
  it.each([
    ['["codeCollapse","x"]', '["codeCollapse","x"]'],
    ['["x"]', '["x","codeCollapse"]'],
    ['', undefined],
  ])('add the code module to the stored list %j', async (stored, expected) => {
    // The setting is written after eleven entries, so the later ones meet it as data of an older
    // build.
    const { db, update } = openOldDatabase(11)
    db.prepare(`INSERT INTO settings (id, key, value) VALUES ('1', 'message.renderingModules', ?)`).run(stored)
    await update()
    expect(db.prepare(`SELECT value FROM settings WHERE key = 'message.renderingModules'`).get()?.value).toBe(expected)
  })
})

describe('care for the schema', () => {
  it('repairs a file that lost tables and columns, and changes nothing the second time', async () => {
    const { db, client, update } = openDatabase()
    await update()
    const whole = columnsOf(db)
    // The index goes first because SQLite refuses to drop a column that an index uses. Persona 'p'
    // has no version and 'q' has versions 1 and 3, which are the two cases the backfill tells
    // apart. The new trigger keeps the known name but has another body, so a check by name alone
    // would miss it.
    db.exec(`
      DROP TABLE personaFolders;
      DROP TABLE notifications;
      DROP INDEX conversationTexts_lastActivityAt_idx;
      ALTER TABLE conversationTexts DROP COLUMN lastActivityAt;
      ALTER TABLE conversationTextChatSplits DROP COLUMN crewInfo;
      INSERT INTO conversationTexts (id, title, createdAt) VALUES ('c', 'Old', '2020-01-01 00:00:00');
      INSERT INTO personas (id, name, systemPrompt) VALUES ('p', 'Ada', '{}'), ('q', 'Bob', '{}');
      INSERT INTO personaVersions (id, personaId, versionNumber, name, systemPrompt) VALUES ('q1', 'q', 1, 'Bob', '{}'), ('q3', 'q', 3, 'Bob', '{}');
      ALTER TABLE userPersonas DROP COLUMN avatarIconName;
      INSERT INTO userPersonas (id, name) VALUES ('me', 'Mara');
      DROP TRIGGER after_update_messages;
      CREATE TRIGGER after_update_messages AFTER UPDATE ON conversationTextMessages BEGIN SELECT 1; END;
    `)
    // Just the repair runs: the journal is complete, so the migration would find nothing to do.
    await careForWorkspaceSchema(client.getDatabase())
    expect(columnsOf(db)).toEqual(whole)
    // The conversation has no messages, so the backfill falls back to its `createdAt`.
    expect(db.prepare('SELECT lastActivityAt FROM conversationTexts').get()).toEqual({ lastActivityAt: '2020-01-01 00:00:00' })
    // 'p' gets a first version under its own id and points to it. 'q' keeps null, which stands for
    // its newest version, here 3.
    expect(db.prepare('SELECT id, activeVersionId FROM personas ORDER BY id').all()).toEqual([{ id: 'p', activeVersionId: 'p' }, { id: 'q', activeVersionId: null }])
    expect(db.prepare('SELECT name FROM personaFolders').all()).toEqual([{ name: 'Misc' }])
    expect(db.prepare('SELECT versionNumber, name FROM userPersonaVersions').all()).toEqual([{ versionNumber: 1, name: 'Mara' }])

    expect(db.prepare(`SELECT sql FROM sqlite_schema WHERE name = 'after_update_messages'`).get()!.sql).toContain('UPDATE search')

    // A second run over a whole file must not even open a transaction. The spy sees this because
    // it sits on the object that is passed to the repair.
    const transaction = vi.spyOn(client.getDatabase(), 'transaction')
    await careForWorkspaceSchema(client.getDatabase())
    expect(transaction).not.toHaveBeenCalled()
  })

  it('keeps the search text and the times of messages', async () => {
    const { db, update } = openDatabase()
    await update()
    db.exec(`
      INSERT INTO conversationTexts (id, title) VALUES ('c', 'Greek');
      INSERT INTO conversationTextChatSplits (id, conversationId) VALUES ('s', 'c');
    `)
    // The fixed time in 2020 makes it visible below that an update has moved it.
    const insert = db.prepare(`INSERT INTO conversationTextMessages (id, chatSplitId, role, content, extras, updatedAt) VALUES (?, 's', 'user', ?, ?, '2020-01-01 00:00:00')`)
    // Of an array, just the parts of type 'text' are searchable, joined by a space: 'alpha gamma'
    // without 'beta'.
    insert.run('m1', JSON.stringify([{ type: 'text', text: 'alpha' }, { type: 'reasoning', text: 'beta' }, { type: 'text', text: 'gamma' }]), null)
    // With null content the trigger turns to the agent's events and joins the outputs, skipping
    // the tool event: 'ab cd'.
    const turnEvents = [{ type: 'assistant_output', content: 'ab' }, { type: 'tool' }, { type: 'assistant_output', content: 'cd' }]
    insert.run('m2', null, JSON.stringify({ agentModeData: { messageType: 'agent', turnEvents } }))
    const texts = () => db.prepare('SELECT content FROM search ORDER BY entityId').all().map(row => row.content)
    expect(texts()).toEqual(['alpha gamma', 'ab cd'])

    // Here the content is an object, the other form the trigger reads. The statement leaves
    // `updatedAt` alone, so one trigger sets it to the current time, and that change fires the one
    // that passes it on to the conversation.
    db.exec(`UPDATE conversationTextMessages SET content = '{"text":"delta"}' WHERE id = 'm1'`)
    expect(texts()).toEqual(['delta', 'ab cd'])
    const { updatedAt } = db.prepare(`SELECT updatedAt FROM conversationTextMessages WHERE id = 'm1'`).get()!
    // Times are stored as text with the year first, so comparing strings compares times; any time
    // from 2026 on is greater than '2026'.
    expect(String(updatedAt) > '2026').toBe(true)
    expect(db.prepare('SELECT lastActivityAt FROM conversationTexts').get()).toEqual({ lastActivityAt: updatedAt })
  })

  it('forgets the texts of deleted messages, also those that an older build has left', async () => {
    const { db, client, update } = openDatabase()
    await update()
    // Conversation, split and message share one id, so a single id finds the text and the
    // bookmarks of all three.
    const add = (id: string) => db.exec(`
      INSERT INTO conversationTexts (id, title) VALUES ('${id}', 'Greek');
      INSERT INTO conversationTextChatSplits (id, conversationId) VALUES ('${id}', '${id}');
      INSERT INTO conversationTextMessages (id, chatSplitId, role, content) VALUES ('${id}', '${id}', 'user', '{"text":"${id}"}');
    `)
    ;['kept', 'deleted', 'left'].forEach(add)
    const texts = () => db.prepare('SELECT content FROM search').all().map(row => row.content)
    for (const entity of ['conversation', 'conversationTextChatSplit', 'conversationTextMessage'])
      db.exec(`INSERT INTO bookmarkedEntites (id, entity, entityId, content) SELECT hex(randomblob(8)), '${entity}', id, id FROM conversationTexts`)
    const bookmarks = () => db.prepare('SELECT DISTINCT content FROM bookmarkedEntites').all().map(row => row.content)
    // Removes the split and message through their foreign keys, and the delete triggers fire for
    // those rows as well.
    db.exec(`DELETE FROM conversationTexts WHERE id = 'deleted'`)
    expect([texts(), bookmarks()]).toEqual([['kept', 'left'], ['kept', 'left']])
    // Without the triggers, deleting 'left' leaves its text and bookmarks behind, as in a file of
    // an older build. The update then reaches the one message that remains, so chunk 'kept' is
    // named and chunk 'left' is not.
    db.exec(`
      DROP TRIGGER after_delete_messages;
      DROP TRIGGER conversationTexts_after_delete_bookmarks; DROP TRIGGER conversationTextChatSplits_after_delete_bookmarks; DROP TRIGGER conversationTextMessages_after_delete_bookmarks;
      DELETE FROM conversationTexts WHERE id = 'left';
      INSERT INTO conversationTextMessageKnowledgeStackChunks (id) VALUES ('left'), ('kept');
      UPDATE conversationTextMessages SET knowledgeStackChunksId = 'kept';
    `)
    // Proves that the leftovers exist, or the check after the repair would pass without any
    // cleaning.
    expect(bookmarks()).toEqual(['kept', 'left'])
    await careForWorkspaceSchema(client.getDatabase())
    expect([texts(), bookmarks()]).toEqual([['kept'], ['kept']])
    expect(db.prepare('SELECT id FROM conversationTextMessageKnowledgeStackChunks').all()).toEqual([{ id: 'kept' }])
  })

  it('lets what was found for a reply go with the last that names it', async () => {
    const { db, update } = openDatabase()
    await update()
    // The messages and outputs below name a split, a conversation and a persona that do not exist.
    db.exec('PRAGMA foreign_keys = OFF')
    for (const [table, column] of [['conversationTextMessageRTD', 'rtdId'], ['conversationTextMessageKnowledgeStackChunks', 'knowledgeStackChunksId']] as const) {
      // 'shared' is named by two messages and by output 'o2', 'ofAnalysis' by output 'o' alone.
      // The second round can use the same ids because the first ends with these tables empty.
      db.exec(`
        INSERT INTO ${table} (id) VALUES ('shared'), ('ofAnalysis');
        INSERT INTO conversationTextMessages (id, chatSplitId, role, ${column}) VALUES ('prompt', 's', 'user', 'shared'), ('reply', 's', 'assistant', 'shared');
        INSERT INTO shadowPersonaOutputs (id, conversationId, shadowPersonaId, version, ${column}) VALUES ('o', 'c', 'p', 1, 'ofAnalysis'), ('o2', 'c', 'p', 1, 'shared');
      `)
      const left = () => db.prepare(`SELECT id FROM ${table} ORDER BY id`).all().map(({ id }) => id)
      db.exec(`DELETE FROM conversationTextMessages`)
      // No message is left, but 'o2' still names 'shared', so it has to stay until the outputs go
      // too.
      expect(left()).toEqual(['ofAnalysis', 'shared'])
      db.exec(`DELETE FROM shadowPersonaOutputs`)
      expect(left()).toEqual([])
    }
  })

  it('lets what live contexts fetched go with what it was fetched for', async () => {
    const { db, update } = openDatabase()
    await update()
    db.exec('PRAGMA foreign_keys = OFF')
    // These ids stand in a JSON list, not in a column of their own. 'corrected' names the same
    // result as 'reply', and 'damaged' holds invalid JSON that must not make a delete fail.
    db.exec(`
      INSERT INTO liveContextResults (id) VALUES ('ofMessage'), ('ofAnalysis'), ('other');
      INSERT INTO conversationTextMessages (id, chatSplitId, role, liveContextResultsIds) VALUES ('reply', 's', 'assistant', '["ofMessage"]'), ('corrected', 's', 'assistant', '["ofMessage"]'), ('damaged', 's', 'assistant', '[');
      INSERT INTO shadowPersonaOutputs (id, conversationId, shadowPersonaId, version, liveContextResultsIds) VALUES ('o', 'c', 'p', 1, '["ofAnalysis"]');
      DELETE FROM conversationTextMessages WHERE id = 'reply'; DELETE FROM shadowPersonaOutputs;
    `)
    const left = () => db.prepare('SELECT id FROM liveContextResults ORDER BY id').all().map(({ id }) => id)
    // 'ofMessage' survives the deletion of 'reply' because 'corrected' names it. 'other' was named
    // by no deleted row, so no delete touches it.
    expect(left()).toEqual(['ofMessage', 'other'])
    db.exec('DELETE FROM conversationTextMessages')
    expect(left()).toEqual(['other'])
  })

  it('makes rows readable that hold the word "undefined"', async () => {
    const { db, client, update } = openDatabase()
    await update()
    // The title holds the same word but is plain text that a user may have typed, so it must
    // survive, while in `extras` the word is not valid JSON.
    db.exec(`INSERT INTO conversationTexts (id, title, chatSplitsOrder, extras) VALUES ('c', 'undefined', '["s"]', 'undefined')`)
    db.exec(`
      INSERT INTO knowledgeStacks (id, title, extras) VALUES ('k', '', 'undefined');
      INSERT INTO bookmarkedEntites (id, entity, entityId, content, extras) VALUES ('b', 'conversation', 'c', '', 'undefined');
      INSERT INTO personaFolders (id, name, extras) VALUES ('f', '', 'undefined');
    `)
    await careForWorkspaceSchema(client.getDatabase())
    expect(db.prepare('SELECT title, chatSplitsOrder, extras FROM conversationTexts').get()).toEqual({ title: 'undefined', chatSplitsOrder: '["s"]', extras: null })
    for (const table of ['knowledgeStacks', 'bookmarkedEntites', 'personaFolders'])
      expect(db.prepare(`SELECT 1 FROM ${table} WHERE extras = 'undefined'`).all(), table).toEqual([])
  })
})
