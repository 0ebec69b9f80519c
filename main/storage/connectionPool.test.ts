import { DatabaseSync } from 'node:sqlite'
import { expect, it, vi } from 'vitest'
import { createConnectionPool } from './connectionPool.ts'

it('closes a database that nobody uses, but not within a transaction', () => {
  vi.useFakeTimers()
  const pool = createConnectionPool(() => new DatabaseSync(':memory:'))
  const [idle, used, writing] = ['idle', 'used', 'writing'].map(pool.get)
  writing!.exec('BEGIN')
  vi.advanceTimersByTime(8000)
  pool.get('used')
  vi.advanceTimersByTime(8000)
  expect([idle, used, writing].map(db => db!.isOpen)).toEqual([false, true, true])
  expect(pool.get('idle').isOpen).toBe(true)
  vi.useRealTimers()
})
