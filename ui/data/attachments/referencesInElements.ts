import type { SQL } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { sql } from 'drizzle-orm'

/** For columns that hold a list of things, some of which have a list of attachments under that name. The others must not get one. */
export function referencesInElements(column: SQLiteColumn, listName: string) {
  const list = sql.raw(`'$.${listName}'`)
  const hasList = sql`json_type(element.value, ${list}) = 'array'`
  const isNamed = (ids: readonly string[]): SQL =>
    sql`coalesce(json_extract(reference.value, '$.id') IN (SELECT value FROM json_each(${JSON.stringify(ids)})), 0)`

  return {
    refersTo: (ids: readonly string[]): SQL =>
      sql`EXISTS (SELECT 1 FROM json_each(${column}) element, json_each(element.value, ${list}) reference WHERE ${hasList} AND ${isNamed(ids)})`,
    /** The elements in their order, without those references in one of them or in all. Read and written in one statement. */
    without(ids: readonly string[], index?: number): SQL {
      const isMeant = index === undefined ? hasList : sql`${hasList} AND element.key = ${index}`
      return sql`(SELECT json_group_array(json(changed)) FROM (
        SELECT CASE WHEN ${isMeant} THEN json_set(element.value, ${list}, json((
          SELECT json_group_array(json(reference.value)) FROM json_each(element.value, ${list}) reference WHERE NOT ${isNamed(ids)}
        ))) ELSE element.value END AS changed FROM json_each(${column}) element ORDER BY element.key
      ))`
    },
  }
}
