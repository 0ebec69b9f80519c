/*
 * Reads which tables and columns a database has and adds what is missing. Catalog rows are folded
 * into a map, and completeTable compares that map with a table's expected statements, then creates
 * the table or adds the absent columns one by one. The map is a snapshot and is not updated after
 * a change.
 */
import type { StatementRunner } from '../database/workspaceDatabase.ts'
import type { TableStatements } from './schemaStatements.ts'
import { sql } from 'drizzle-orm'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { collectErrorMessages } from '../database/errorKinds.ts'

/** The tables that a file really has, each with its columns. */
export type LiveSchema = ReadonlyMap<string, ReadonlySet<string>>

export const SELECT_COLUMNS = `SELECT m.name, p.name FROM sqlite_schema m, pragma_table_info(m.name) p WHERE m.type = 'table'`

export const readLiveSchema = async (database: StatementRunner): Promise<LiveSchema> => toLiveSchema(await database.values(sql.raw(SELECT_COLUMNS)))

/**
 * Rows may come in any order: ['tags','id'] and ['tags','name'] both land in one set under 'tags'.
 */
export function toLiveSchema(rows: [table: string, column: string][]): LiveSchema {
  const tables = new Map<string, Set<string>>()
  for (const [table, column] of rows)
    tables.set(table, (tables.get(table) ?? new Set()).add(column))
  return tables
}

/** Adds a column; one that is there already, or whose table is missing, is no failure. Never throws. */
export async function addColumn(database: StatementRunner, table: string, definition: string, failureMessage: string): Promise<void> {
  try {
    // Table and definition go in as raw SQL, because identifiers cannot be bound as parameters, so
    // they must come from the program's own schema.
    await database.run(sql.raw(`ALTER TABLE ${table} ADD COLUMN ${definition}`))
  }
  catch (error) {
    const text = collectErrorMessages(error)
    // The harmless cases are recognised by SQLite's error wording; other failures are logged as
    // errors.
    if (text.includes('duplicate column name'))
      logDebug(`[db] Column already exists, skipping: ${table} ${definition}`)
    else if (text.includes('no such table'))
      logDebug(`[db] Table missing while patching schema, skipping: ${table}`)
    else
      logError(failureMessage, table, definition, error)
  }
}

/** Makes the table, or the columns that it lacks. */
export async function completeTable(database: StatementRunner, live: LiveSchema, table: TableStatements, failureMessage: string): Promise<void> {
  const present = live.get(table.name)
  if (!present) {
    // Unlike a failed column, a failed create rejects and reaches the caller.
    await database.run(sql.raw(table.create))
    return
  }
  for (const [column, definition] of table.columns) {
    // Names are compared case-sensitively, while SQLite ignores case; a mismatch leads to a
    // duplicate error that addColumn skips.
    if (!present.has(column))
      await addColumn(database, table.name, definition, failureMessage)
  }
}
