import type { DatabaseSync } from 'node:sqlite'
import type { Caller } from '../shell/channelRegistry.ts'
import { setTimeout as sleep } from 'node:timers/promises'

/** A transaction whose page says nothing for this long was left behind by a reload. */
const ABANDONED_AFTER_MS = 2000

interface TransactionTurnsOptions {
  log: { warn: (...args: unknown[]) => void }
}

/**
 * Pages share one connection a database. While one has a transaction open, the others wait; otherwise
 * their writes would end in it, and be lost with it when its page was reloaded before the commit.
 */
export function createTransactionTurns({ log }: TransactionTurnsOptions) {
  const owners = new WeakMap<DatabaseSync, { caller: Caller, lastStatementAt: number }>()

  const isTakenFrom = (db: DatabaseSync, caller: Caller) => db.isOpen && db.isTransaction && owners.get(db)?.caller !== caller

  async function waitForOwner(db: DatabaseSync, caller: Caller): Promise<void> {
    while (isTakenFrom(db, caller)) {
      if (Date.now() - (owners.get(db)?.lastStatementAt ?? 0) > ABANDONED_AFTER_MS) {
        log.warn('Rolled back a transaction that its page has left open')
        db.exec('ROLLBACK')
        return
      }
      await sleep(20)
    }
  }

  /** Runs the work on the page's turn; at once when no other page has a transaction open. */
  return function inTurn<T>(caller: Caller, open: () => DatabaseSync, work: (db: DatabaseSync) => T): T | Promise<T> {
    const run = (db: DatabaseSync) => {
      try {
        return work(db)
      }
      finally {
        if (db.isTransaction)
          owners.set(db, { caller, lastStatementAt: Date.now() })
      }
    }
    const db = open()
    // Opened again after the wait: the file may have been moved meanwhile.
    return isTakenFrom(db, caller) ? waitForOwner(db, caller).then(() => inTurn(caller, open, work)) : run(db)
  }
}
