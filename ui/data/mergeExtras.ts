import type { SQL } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { sql } from 'drizzle-orm'

/**
 * The stored record with the given entries laid over it, key by key.
 * One statement does it: of two writers at the same time neither undoes the other.
 */
export function mergeExtras(column: SQLiteColumn, entries: object): SQL {
  const path = (key: string) => `$.${JSON.stringify(key)}`
  return Object.entries(entries).reduce<SQL>((record, [key, value]) => value === undefined
    ? sql`json_remove(${record}, ${path(key)})`
    : sql`json_set(${record}, ${path(key)}, json(${JSON.stringify(value)}))`, sql`coalesce(nullif(${column}, 'null'), '{}')`)
}
