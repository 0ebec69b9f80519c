/*
 * Provides a service whose state is one list, begun with the first item from the settings, and
 * whose functions each bring about one situation: an answer, an event, a failure, a long wait or a
 * crash. The list lives as long as one run of the service, so its length, logged at the stop,
 * tells how much that run has received.
 */
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import { readFile } from 'node:fs/promises'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { threadId } from 'node:worker_threads'

export interface TestFunctions {
  'test:list': () => unknown[]
  'test:add': (item: unknown) => number
  'test:slow': () => Promise<string>
  'test:read': (path: string, times: number) => Promise<string[]>
  'test:break': () => void
  /** A statement that never ends. */
  'test:count': () => void
}

export function createService({ settings, log, notifyToWindow }: ThreadSurroundings<{ first: string }>): ThreadService<TestFunctions> {
  const items: unknown[] = [settings.first]
  return {
    'test:list': () => items,
    'test:add': (item) => {
      if (item === undefined)
        throw new Error('There is nothing to add')
      // The event goes out before the item is added, and a refused item causes none.
      notifyToWindow('linkNotOpened', { address: String(item) })
      // The answer is the list's new length, so the first add returns 2.
      return items.push(item)
    },
    'test:slow': () => sleep(10_000, 'late'),
    'test:read': (path, times) => Promise.all(Array.from({ length: times }, () => readFile(path, 'utf8'))),
    'test:break': () => void setImmediate(() => {
      // Thrown from a later turn of the event loop, the error belongs to no call. It is uncaught
      // and ends the thread, while the call itself has already returned.
      throw new Error('broken')
    }),
    'test:count': () => new DatabaseSync(':memory:').exec('WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n) SELECT count(*) FROM n'),
    'stop': () => log.info('Thread %d ends with %d items', threadId > 0 ? 1 : 0, items.length),
  }
}
