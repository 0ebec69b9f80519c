import type { StatementRunner, WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { Migration } from './migrationJournal.ts'
import { sql } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logInfo } from '#ui/core/log/log.ts'
import { collectErrorMessages } from '../database/errorKinds.ts'
import { migrationJournal } from './migrationJournal.ts'
import { seedWorkspaceDatabase } from './seedWorkspaceDatabase.ts'

const BREAKPOINT = '--> statement-breakpoint'
/** What SQLite answers to a change that a repair or a run that broke off has made. */
const APPLIED_ALREADY = ['duplicate column name', 'no such table', 'already exists']

/** Applies what the database has not seen of the journal, and seeds one that was never migrated. */
export async function runWorkspaceMigrations(database: WorkspaceDatabase): Promise<void> {
  const [, [last]] = await database.batch([
    database.run(sql.raw(`CREATE TABLE IF NOT EXISTS "__drizzle_migrations" (
      id SERIAL PRIMARY KEY,
      hash text NOT NULL,
      created_at numeric
    )`)),
    database.values<[id: null, hash: string, createdAt: number]>(
      sql.raw('SELECT id, hash, created_at FROM "__drizzle_migrations" ORDER BY created_at DESC LIMIT 1'),
    ),
  ])
  // A newer program has changed this file. This one would look for texts where they no longer are, and write where the newer one does not look.
  if (last && Number(last[2]) > migrationJournal.at(-1)!.when)
    throw new Error(t('manageData.newerData'))
  const pending = migrationJournal.filter(({ when }) => !last || Number(last[2]) < when)
  if (pending.length === 0) {
    logDebug('All migrations are up to date')
    return
  }

  logInfo('Running migrations...')
  // One commit for all: a new database has over 100 statements, and in the browser's files each commit takes long.
  const failure = await database.transaction(async (transaction) => {
    try {
      for (const statement of pending.flatMap(statementsOf))
        await runUnlessApplied(transaction, statement)
      if (!last)
        await seedWorkspaceDatabase(transaction)
    }
    catch (error) {
      // Statements that ran before the failure stay done, and the next run starts at that entry.
      return { error }
    }
  })
  if (failure)
    throw failure.error
  logDebug('Migrations complete')
}

function statementsOf({ sql, tag, when }: Migration): string[] {
  return [
    ...sql.split(BREAKPOINT).filter(statement => statement.trim()),
    `INSERT INTO "__drizzle_migrations" ("hash", "created_at") VALUES('${tag}', '${when}')`,
  ]
}

async function runUnlessApplied(database: StatementRunner, statement: string): Promise<void> {
  try {
    await database.run(sql.raw(statement))
  }
  catch (error) {
    const text = collectErrorMessages(error)
    if (!APPLIED_ALREADY.some(answer => text.includes(answer)))
      throw error
    logDebug(`Skipping already-applied DDL: ${text}`)
  }
}
