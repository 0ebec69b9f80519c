import type { SqliteRemoteDatabase } from 'drizzle-orm/sqlite-proxy'
import type { DatabaseBackend } from './databaseBackend.ts'
import { SQLitePreparedQuery } from 'drizzle-orm/sqlite-core'
import { drizzle } from 'drizzle-orm/sqlite-proxy'
import * as schema from '../schema/schema.ts'

/** The typed query builder over one workspace's database. */
export type WorkspaceDatabase = SqliteRemoteDatabase<typeof schema>

/** What runs raw statements: the database or a transaction on it. */
export type StatementRunner = Pick<WorkspaceDatabase, 'run' | 'values'>

/**
 * The builder would wrap every failure into one whose message quotes the statement with all its values.
 * Such messages are shown and logged, and the values may be keys and what the user wrote.
 */
Object.assign(SQLitePreparedQuery.prototype, {
  queryWithCache: (_sql: string, _params: unknown[], query: () => Promise<unknown>) => query(),
})

/** Builds queries over whatever runs the statements. */
export function createWorkspaceDatabase({ query, batch }: Pick<DatabaseBackend, 'query' | 'batch'>): WorkspaceDatabase {
  return drizzle(
    async (sql, params, method) => await query({ sql, params, method }) as { rows: unknown[] },
    async (statements) => {
      const results = await batch(statements)
      // The builder expects the one row itself, as outside of a batch.
      return results.map((result, at) => (statements[at]!.method === 'get' ? { rows: result.rows?.[0] } : result) as { rows: unknown[] })
    },
    { schema },
  )
}
