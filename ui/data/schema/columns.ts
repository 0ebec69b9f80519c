import type { ColorIcon } from './selections.ts'
import { sql } from 'drizzle-orm'
import { integer, text } from 'drizzle-orm/sqlite-core'
import { generateId } from '#ui/core/generateId.ts'

/** The columns that most tables share. */
export const id = () => text().primaryKey().$defaultFn(generateId)
/** Structured values, kept as JSON text. */
export const json = <T>() => text({ mode: 'json' }).$type<T>()
export const boolean = () => integer({ mode: 'boolean' })
/** "2026-01-31 12:00:00" in UTC, so that times compare as text. */
export const time = () => text()
export const createdAt = () => text().notNull().default(sql`CURRENT_TIMESTAMP`)

/** "2026-01-31T12:00:00.000Z", for the tables whose times other parts of the program write in that form. */
export const isoTime = () => text()
export const isoNow = () => text().notNull().$defaultFn(() => new Date().toISOString())

/** A folder of a library. */
export function folderColumns() {
  return {
    id: id(),
    name: text().notNull(),
    colorIcon: json<ColorIcon>(),
    isExpanded: boolean().notNull().default(true),
    extras: json<Record<string, unknown>>(),
    createdAt: createdAt(),
  }
}
