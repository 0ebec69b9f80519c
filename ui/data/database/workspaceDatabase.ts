import type { SqliteRemoteDatabase } from 'drizzle-orm/sqlite-proxy'
import type { DatabaseBackend } from './databaseBackend.ts'
import { drizzle } from 'drizzle-orm/sqlite-proxy'
import * as schema from '../schema/schema.ts'

/** The typed query builder over one workspace's database. */
export type WorkspaceDatabase = SqliteRemoteDatabase<typeof schema>

/** What runs raw statements: the database or a transaction on it. */
export type StatementRunner = Pick<WorkspaceDatabase, 'run' | 'values'>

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
