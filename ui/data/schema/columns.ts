import type { SQLiteTextJsonBuilderInitial } from 'drizzle-orm/sqlite-core'
import type { ColorIcon } from './selections.ts'
import { sql } from 'drizzle-orm'
import { customType, integer, text } from 'drizzle-orm/sqlite-core'
import { generateId } from '#ui/core/generateId.ts'
import { parseWorkspaceJsonColumn } from '../database/parseWorkspaceJsonColumn.ts'

/** The columns that most tables share. */
export const id = () => text().primaryKey().$defaultFn(generateId)
/** Old files hold texts such as "undefined"; one of them must not hide the whole table. */
function jsonText(unreadable: () => unknown) {
  return customType<{ data: unknown, driverData: string }>({
    dataType: () => 'text',
    toDriver: value => JSON.stringify(value),
    fromDriver: value => (value === 'undefined' ? null : parseWorkspaceJsonColumn(value)) ?? unreadable(),
  })()
}

/** Structured values, kept as JSON text. A column that always has one needs another in place of what cannot be read. */
export const json = <T>(unreadable: () => T | null = () => null) => (jsonText(unreadable) as unknown as SQLiteTextJsonBuilderInitial<''>).$type<T>()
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
