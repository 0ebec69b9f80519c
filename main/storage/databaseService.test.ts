/*
 * Runs the database service against real SQLite files in fresh folders and checks what the main
 * file holds without its write-ahead log. Two tests use fake timers to move the service's clock,
 * and copy the file alone, so a change still in the log would be missing from the copy. The last
 * provokes a full database to check the error text.
 */
import { copyFileSync, mkdtempSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createService } from './databaseService.ts'

it('leaves a whole file when nobody uses it any more, though another connection still reads it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const path = join(mkdtempSync(join(homedir(), 'service-')), 'a.db')
  const service = createService({ log: console } as never)
  await service.query(path, 1, { sql: 'CREATE TABLE names (name)', method: 'run' })
  const reader = new DatabaseSync(path, { readOnly: true })
  // The finished read leaves the connection open without a transaction, so it does not block the
  // checkpoint, yet closing the service's connection is not the last close, at which SQLite would
  // fold in the log itself.
  reader.prepare('SELECT * FROM names').all()
  await service.query(path, 1, { sql: `INSERT INTO names VALUES ('last')`, method: 'run' })
  vi.advanceTimersByTime(20_000)
  copyFileSync(path, `${path}.copy`)
  expect(new DatabaseSync(`${path}.copy`).prepare('SELECT name FROM names').all()).toEqual([{ name: 'last' }])
  reader.close()
})

it('keeps what only the log held when another program replaces the file', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const path = join(mkdtempSync(join(homedir(), 'service-')), 'a.db')
  const notifyToWindow = vi.fn()
  const service = createService({ log: console, notifyToWindow } as never)
  const run = async (sql: string) => (await service.query(path, 1, { sql, method: 'all' })).result
  await run('CREATE TABLE names (name)')
  await run(`INSERT INTO names VALUES ('synced')`)
  await service.close(path)
  // Copies only the main file and renames it over the path: same content, new inode, and nothing
  // from the log.
  const replace = () => {
    copyFileSync(path, `${path}.other`)
    renameSync(`${path}.other`, path)
    vi.advanceTimersByTime(1000)
  }
  await run('SELECT name FROM names')
  replace()
  await run('SELECT name FROM names')
  // The log held no changes at the first replacement, so there was nothing to keep.
  expect(notifyToWindow).not.toHaveBeenCalled()

  await run(`INSERT INTO names VALUES ('last')`)
  replace()
  // The row 'last' was only in the log, so the new file lacks it and the kept copy has both.
  expect(await run('SELECT name FROM names')).toEqual({ rows: [['synced']] })
  const [[, { copy }]] = notifyToWindow.mock.calls as [[string, { copy: string }]]
  expect(new DatabaseSync(copy).prepare('SELECT name FROM names').all()).toEqual([{ name: 'synced' }, { name: 'last' }])
})

it('says in words that can be translated when the disk is full', async () => {
  const service = createService({ log: console } as never)
  const path = join(mkdtempSync(join(homedir(), 'service-')), 'a.db')
  const run = (sql: string) => service.query(path, 1, { sql, method: 'run' })
  await run('CREATE TABLE names (name)')
  // The limit belongs to the connection, so the insert must run on the same one. The schema and
  // the table fill both pages, and 100000 bytes need more.
  await run('PRAGMA max_page_count = 2')
  await expect(run('INSERT INTO names VALUES (zeroblob(100000))')).rejects.toThrow(/^The disk is full$/)
})
