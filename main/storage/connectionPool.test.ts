/*
 * Tests the pools with real SQLite databases: when they close a connection, let go of it, or
 * notice that the file at a path has changed. Fake timers drive the idle and file checks, while
 * files are renamed or created between calls to play the part of another program.
 */
import { existsSync, mkdtempSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createConnectionPool, createReaderPool, ReplacedError } from './connectionPool.ts'
import { runStatement } from './statements.ts'

it('closes a database that nobody uses, but not within a transaction', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pool = createConnectionPool(() => new DatabaseSync(':memory:'))
  const [idle, used, writing] = ['idle', 'used', 'writing'].map(pool.get)
  writing!.exec('BEGIN')
  // Idle databases are looked for every 5 seconds and closed after more than 10. At 15 seconds,
  // "idle" has rested for 15 and "used" for only 7, while "writing" is spared by its open
  // transaction.
  vi.advanceTimersByTime(8000)
  pool.get('used')
  vi.advanceTimersByTime(8000)
  expect([idle, used, writing].map(db => db!.isOpen)).toEqual([false, true, true])
  expect(pool.get('idle').isOpen).toBe(true)
})

it('lets go of a closed database, also when statements were prepared for it', async () => {
  setFlagsFromString('--expose-gc')
  // The flag only affects contexts made after it was set, so `gc` is fetched from a new one.
  const collectGarbage = runInNewContext('gc') as () => void
  const pool = createConnectionPool(() => new DatabaseSync(':memory:'))
  const opened = ['a', 'b', 'c'].map((path) => {
    runStatement(pool.get(path), { sql: 'SELECT 1' })
    return new WeakRef(pool.get(path))
  })
  pool.closeAll()
  // A target of a WeakRef may live on until the current job ends, so collecting is repeated in
  // later turns.
  await vi.waitFor(() => {
    collectGarbage()
    expect(opened.filter(db => db.deref())).toEqual([])
  })
})

it('notices another file also when it comes while the old one is being opened', () => {
  const path = join(mkdtempSync(join(homedir(), 'pool-')), 'a.db')
  new DatabaseSync(path).close()
  const other = new DatabaseSync(`${path}.other`)
  other.exec('CREATE TABLE theirs (x)')
  other.close()
  // The first opening gets the old file and then moves the other one over it, so only the check
  // right after opening can notice.
  const pool = createConnectionPool((path) => {
    const db = new DatabaseSync(path)
    if (existsSync(`${path}.other`))
      renameSync(`${path}.other`, path)
    return db
  })
  expect(pool.get(path).prepare('SELECT * FROM theirs').all()).toEqual([])
})

it('reads a file that comes where none was found only once whoever writes has left the old one', () => {
  const path = join(mkdtempSync(join(homedir(), 'pool-')), 'a.db')
  const pool = createReaderPool()
  expect(() => pool.get(path)).toThrow('unable to open')
  new DatabaseSync(path).close()
  // The failed attempt has recorded that there was no file, so the new one counts as a replacement
  // until `closeReplaced` forgets that record.
  expect(() => pool.get(path)).toThrow(ReplacedError)
  pool.closeReplaced(path)
  expect(pool.get(path).isOpen).toBe(true)
  pool.closeAll()
})

it('reads the file that lies there now, also when the clock is set back, and makes none in place of one that went', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pool = createConnectionPool(path => new DatabaseSync(path))
  const folder = mkdtempSync(join(homedir(), 'pool-'))
  const [path, other] = ['a.db', 'b.db'].map(name => join(folder, name)) as [string, string]
  for (const file of [path, other])
    pool.get(file).exec(`CREATE TABLE names (name); INSERT INTO names VALUES ('${file}')`)
  pool.close(other)
  renameSync(other, path)
  vi.setSystemTime(Date.now() - 3_600_000)
  // Exactly 1000 ms is enough for the file to be checked again.
  vi.advanceTimersByTime(1000)
  expect(pool.get(path).prepare('SELECT name FROM names').get()).toEqual({ name: other })
  renameSync(path, other)
  // By now the idle connection is closed, and plain SQLite would create an empty database here.
  vi.advanceTimersByTime(60_000)
  expect(() => pool.get(path)).toThrow('no longer there')
})
