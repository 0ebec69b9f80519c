/*
 * Runs the workspace client against real SQLite databases in memory. Each test gets a new migrated
 * database with an empty settings table, reached in two ways: through the client, whose behaviour
 * is tested, and through the raw file, which shows what is really stored. The tests cover query
 * results and errors, how transactions and holds keep other statements waiting, and the export,
 * replacement and copying of data.
 */
import type { WorkspaceDatabaseClient } from './workspaceDatabaseClient.ts'
import { DatabaseSync } from 'node:sqlite'
import { eq, sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestClient } from '#test/testWorkspaceDb.ts'
import { runWorkspaceMigrations } from '../migrations/runWorkspaceMigrations.ts'
import { schemaCrewPersonas, schemaCrews, schemaLiveContexts, schemaPersonas, schemaSettings } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { copyTableBetweenDatabases } from './copyTableBetweenDatabases.ts'
import { holdDatabase } from './databaseLocation.ts'

let client: WorkspaceDatabaseClient
let file: DatabaseSync

beforeEach(async () => {
  // Besides keeping the output quiet, these spies are what the tests on warnings look at.
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  file = new DatabaseSync(':memory:')
  client = openTestClient(file)
  await client.runMigration()
  // Rows that the migration may have written would disturb the exact key lists expected below.
  await client.getDatabase().delete(schemaSettings)
})

/**
 * The value repeats the key, so a row can be expected from its key alone.
 */
const setting = (key: string) => ({ key, value: key })
/**
 * Reads past the client and its gate, and sorts, so the order of insertion does not matter.
 */
const keys = () => file.prepare('SELECT key FROM settings ORDER BY key').all().map(row => row.key)

describe('queries', () => {
  it('read one row, no row and nested rows, alone and in a batch', async () => {
    const db = client.getDatabase()
    const colorIcon = { icon: 'tabler:users', color: 'red' }
    const [[crew], [persona]] = await db.batch([db.insert(schemaCrews).values({ name: 'Trio', colorIcon }).returning(), db.insert(schemaPersonas).values({ name: 'Ada', systemPrompt: { text: '' } }).returning()])
    await db.insert(schemaCrewPersonas).values({ id: 'member', crewId: crew!.id, personaId: persona!.id })
    const find = (id: string) => db.query.schemaCrews.findFirst({ where: eq(schemaCrews.id, id), with: { personas: { columns: { id: true } } } })
    const expected = { name: 'Trio', colorIcon, personas: [{ id: 'member' }] }
    expect(await find(crew!.id)).toMatchObject(expected)
    expect(await find('none')).toBeUndefined()
    // In a batch, createWorkspaceDatabase has to unwrap the single row of a findFirst itself; the
    // missing one must come out as undefined here too, not as an empty row.
    const [found, none, all] = await db.batch([find(crew!.id), find('none'), db.select().from(schemaCrews)])
    expect(found).toMatchObject(expected)
    expect(none).toBeUndefined()
    expect(all).toHaveLength(1)
  })

  it('give lists a value that they can show where a text is damaged', async () => {
    const db = client.getDatabase()
    await db.insert(schemaLiveContexts).values({ name: 'Weather', type: 'url', payload: { url: 'https://weather.example' } })
    // Raw SQL gets around the builder's JSON encoding and leaves a text that breaks off in the
    // middle. Reading must then give a payload with an empty url instead of failing.
    await db.run(sql`UPDATE liveContexts SET payload = '{"url":'`)
    expect(await db.select().from(schemaLiveContexts)).toMatchObject([{ payload: { url: '' }, colorIcon: null }])
  })

  it('say why they failed, and not with which values', async () => {
    const row = { id: 'taken', key: 'apiKey', value: 'sk-secret' }
    await client.getDatabase().insert(schemaSettings).values(row)
    // The same row again breaks the unique key. The message must name the column but not the
    // value, which is why workspaceDatabase.ts replaces the builder's queryWithCache.
    const error = await client.getDatabase().insert(schemaSettings).values(row).catch(error => error as Error)
    expect(String(error)).toContain('UNIQUE constraint failed: settings.key')
    expect(String(error)).not.toContain('sk-secret')
  })
})

describe('transactions', () => {
  const insert = (key: string) => client.getDatabase().insert(schemaSettings).values(setting(key))

  // Both ways to open a transaction go through the same test. The client's runs a prepared insert
  // through its own query function, the builder's inserts on tx.
  it.each([
    ['the client\'s', async (work: (save: (key: string) => Promise<unknown>) => Promise<void>) =>
      client.transaction(({ query }) => work(key => query(insert(key))))],
    ['the query builder\'s', async (work: (save: (key: string) => Promise<unknown>) => Promise<void>) =>
      client.getDatabase().transaction(tx => work(async key => tx.insert(schemaSettings).values(setting(key))))],
  ])('roll back alone: %s', async (_, transaction) => {
    // The pause leaves the transaction open while the second one and the outside insert are asked
    // for. If either slipped into it, its row would vanish with the rollback; only "lost" may be
    // missing.
    const failing = transaction(async (save) => {
      await save('lost')
      await new Promise(resolve => setTimeout(resolve, 5))
      throw new Error('changed my mind')
    })
    const second = transaction(async save => void await save('second'))
    const outside = insert('outside')
    await expect(failing).rejects.toThrow('changed my mind')
    await Promise.all([second, outside])
    expect(keys()).toEqual(['outside', 'second'])
  })

  it('keep the callback\'s error when the database has rolled back by itself', async () => {
    await expect(client.transaction(async ({ sql }) => {
      // The transaction is already over when the callback throws, so a further rollback has
      // nothing to undo. Whatever that causes must not hide the callback's own error.
      await sql('rollback')
      throw new Error('the real reason')
    })).rejects.toThrow('the real reason')
  })

  it('name the mistake when they wait for a statement that waits for them', async () => {
    vi.useFakeTimers()
    let giveUp = () => {}
    // The insert goes through the client, so it waits for the transaction, which in turn waits for
    // the insert. The second promise in the race is the way out.
    const stuck = client.transaction(async () => Promise.race([insert('late'), new Promise<void>(resolve => giveUp = resolve)]))
    // Matches LONG_HOLD_MS of the gate. The fake clock must be in place before the transaction
    // starts, or the gate would set a real timer. The callback also runs by now, so giveUp holds
    // the real resolve.
    await vi.advanceTimersByTimeAsync(10_000)
    vi.useRealTimers()
    giveUp()
    await stuck
    expect(console.warn).toHaveBeenCalledWith(expect.stringContaining('use only what it gives you'))
  })

  it('wait while the file is moved', async () => {
    let isMoved = false
    const move = holdDatabase(client.dbName, async () => {
      await new Promise(resolve => setTimeout(resolve, 5))
      isMoved = true
    })
    // Asked for during the hold, so it can only finish after the work has set isMoved.
    await insert('late')
    expect(isMoved).toBe(true)
    await move
  })
})

describe('whole files', () => {
  it('come back as they were, and a source that is none changes nothing', async () => {
    const keysNow = async () => (await client.getDatabase().select().from(schemaSettings)).map(({ key }) => key)
    await client.getDatabase().insert(schemaSettings).values(setting('kept'))
    const copy = await client.getDatabaseFile()
    // The migrations passed along make the emptied database usable again, so the next line can
    // query it.
    await client.deleteDatabaseFile(runWorkspaceMigrations)
    expect(await keysNow()).not.toContain('kept')
    await client.overwriteDatabaseFile(copy, runWorkspaceMigrations)
    expect(await keysNow()).toEqual(['kept'])
    // A string is no supported source. The refusal has to come before the present data is touched,
    // as the unchanged keys show.
    await expect(client.overwriteDatabaseFile('text' as never)).rejects.toThrow('Unsupported')
    expect(await keysNow()).toEqual(['kept'])
  })

  it('take over a table, cleared first where its rows would collide', async () => {
    // Only "a" and "b" are ordinary settings. The other four belong to one workspace or to the
    // device, or override a prompt, and copyTableBetweenDatabases deletes them from the
    // destination in the same batch.
    await client.getDatabase().insert(schemaSettings).values([setting('a'), setting('b'), ...[SETTINGS_KEYS.ONBOARDING.SEEDED_ITEMS, SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD, SETTINGS_KEYS.UNFINISHED_WORKSPACE, 'customPrompts.title'].map(setting)])
    const target = new DatabaseSync(':memory:')
    const targetClient = openTestClient(target)
    await targetClient.runMigration()
    await copyTableBetweenDatabases(client, targetClient, 'settings', true)
    expect(target.prepare('SELECT key, value FROM settings ORDER BY key').all()).toEqual([setting('a'), setting('b')])
    // The quotes in the name test the escaping. An unknown table has no columns, so the copy ends
    // with a warning, not an error.
    await copyTableBetweenDatabases(client, targetClient, 'no "such" table', false)
    expect(console.warn).toHaveBeenCalledWith(expect.stringContaining('no columns were found'))
  })
})
