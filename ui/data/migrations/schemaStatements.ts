/*
 * Derives SQL statements from the Drizzle schema, so that a repair creates what the schema
 * declares and no second definition has to be kept in step. Each table is described once, when the
 * module loads, with its full CREATE, a form of each column for ALTER TABLE, and its indexes. The
 * two column forms differ because SQLite accepts less when it adds a column to a table with rows.
 */
import type { Index, SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { is, SQL } from 'drizzle-orm'
import { getTableConfig, SQLiteSyncDialect, SQLiteTable } from 'drizzle-orm/sqlite-core'
import * as schema from '../schema/schema.ts'

/** The statements that make one table of the schema, for files that lack it or a part of it. */
export interface TableStatements {
  name: string
  create: string
  /** Column definitions by name, in a form that also a table with rows takes. */
  columns: Map<string, string>
  indexes: { name: string, create: string }[]
}

const dialect = new SQLiteSyncDialect()
const quote = (name: string): string => `"${name}"`

export const schemaTables: readonly TableStatements[] = Object.values<unknown>(schema)
  .filter(value => is(value, SQLiteTable))
  .map(describeTable)

/**
 * The name must be one of the schema's; for another the result is undefined despite its type.
 */
export function statementsOfTable(name: string): TableStatements {
  return schemaTables.find(table => table.name === name)!
}

function describeTable(table: SQLiteTable): TableStatements {
  const { name, columns, indexes, foreignKeys, primaryKeys } = getTableConfig(table)
  // Takes the first column of each foreign key, so it describes keys of one column. They are
  // looked up by column name because the reference is written into the column's definition.
  const references = new Map(foreignKeys.map((key) => {
    const { columns: [column], foreignColumns: [target], foreignTable } = key.reference()
    return [column!.name, ` REFERENCES ${quote(getTableConfig(foreignTable).name)}(${quote(target!.name)}) ON DELETE ${key.onDelete ?? 'no action'}`]
  }))
  // Keys over several columns are declared on the table, not on a column, and so follow the
  // columns in the CREATE.
  const linkKey = primaryKeys.map(key => `PRIMARY KEY (${key.columns.map(column => quote(column.name)).join(', ')})`)
  const definitions = columns.map(column => defineColumn(column, references.get(column.name)))
  return {
    name,
    create: `CREATE TABLE IF NOT EXISTS ${quote(name)} (${[...definitions, ...linkKey].join(', ')})`,
    columns: new Map(columns.map(column => [column.name, defineAddedColumn(column, references.get(column.name))])),
    indexes: indexes.map(index => describeIndex(name, index)),
  }
}

function defineColumn(column: SQLiteColumn, reference = ''): string {
  // Compares with undefined, so that defaults such as 0 or false are still written.
  const rules = [column.primary && 'PRIMARY KEY', column.notNull && 'NOT NULL', column.default !== undefined && `DEFAULT ${defaultOf(column)}`]
  return [quote(column.name), column.getSQLType(), ...rules.filter(Boolean)].join(' ') + reference
}

/** SQLite adds a column to a table with rows only when it may be null or has a constant default. */
function defineAddedColumn(column: SQLiteColumn, reference = ''): string {
  // Otherwise NOT NULL and the default are left out, so an added column may take null where a
  // newly created table forbids it. A column with a reference is among these, as SQLite wants its
  // default to be null while foreign keys are on.
  const hasConstantDefault = column.default !== undefined && !is(column.default, SQL)
  return hasConstantDefault && !reference ? defineColumn(column) : `${quote(column.name)} ${column.getSQLType()}${reference}`
}

function defaultOf(column: SQLiteColumn): string {
  if (is(column.default, SQL))
    return dialect.sqlToQuery(column.default.inlineParams()).sql
  // Converts to what the database stores, so a boolean kept as an integer becomes 1 or 0. Text is
  // quoted with its quotes doubled: it's becomes 'it''s'.
  const value = column.mapToDriverValue(column.default)
  return typeof value === 'number' ? String(value) : `'${String(value).replaceAll('\'', '\'\'')}'`
}

/**
 * Expects plain columns; an index on an expression would have no name to quote.
 */
function describeIndex(table: string, { config }: Index) {
  const columns = config.columns.map(column => quote((column as SQLiteColumn).name)).join(', ')
  return {
    name: config.name,
    create: `CREATE ${config.unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${quote(config.name)} ON ${quote(table)} (${columns})`,
  }
}
