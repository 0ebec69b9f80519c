import type { StatementRunner } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'

/** For statements whose answers nobody needs: all are sent at once, and run one after another. */
export async function runInOrder(database: StatementRunner, statements: readonly string[]): Promise<void> {
  await Promise.all(statements.map(statement => database.run(sql.raw(statement))))
}
