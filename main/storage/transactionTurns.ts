import type { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'

/** A page that says nothing for this long within a transaction is taken for frozen. */
const ABANDONED_AFTER_MS = 10_000

interface TransactionTurnsOptions {
  log: { warn: (...args: unknown[]) => void }
}

/**
 * Pages share one connection a database. While one has a transaction open, the others wait; otherwise
 * their writes would end in it, and be lost with it when its page was reloaded before the commit.
 */
export function createTransactionTurns({ log }: TransactionTurnsOptions) {
  const owners = new WeakMap<DatabaseSync, { page: number, lastStatementAt: number }>()

  const isOpenFor = (db: DatabaseSync, page: number) => db.isOpen && db.isTransaction && owners.get(db)?.page === page
  const isTakenFrom = (db: DatabaseSync, page: number) => db.isOpen && db.isTransaction && owners.get(db)?.page !== page

  function rollBack(db: DatabaseSync): void {
    log.warn('Rolled back a transaction that its page has left open')
    db.exec('ROLLBACK')
  }

  async function waitForOwner(db: DatabaseSync, page: number): Promise<void> {
    while (isTakenFrom(db, page)) {
      if (performance.now() - (owners.get(db)?.lastStatementAt ?? 0) > ABANDONED_AFTER_MS)
        return rollBack(db)
      await sleep(20)
    }
  }

  /**
   * Runs the work on the page's turn; at once when no other page has a transaction open. What continues
   * a transaction fails when that is gone: the rest alone would be stored as half of it.
   */
  function take<T>(page: number, isContinued: boolean, open: () => DatabaseSync, work: (db: DatabaseSync) => T): T | Promise<T> {
    const db = open()
    if (isContinued && !isOpenFor(db, page))
      throw new Error('The transaction was rolled back: its page had paused or lost its connection')
    // After the wait the database is opened again: its file may have been closed meanwhile.
    if (isTakenFrom(db, page))
      return waitForOwner(db, page).then(() => take(page, isContinued, open, work))
    try {
      return work(db)
    }
    finally {
      if (db.isTransaction)
        owners.set(db, { page, lastStatementAt: performance.now() })
    }
  }

  /** For a page that was closed or loaded anew. */
  function leave(page: number, databases: DatabaseSync[]): void {
    databases.filter(db => isOpenFor(db, page)).forEach(rollBack)
  }

  return { take, leave }
}
