import { z } from 'zod'
import { toDatabaseTimestamp } from '../timestamps.ts'

/** When something was written, as files tell it. What is no time counts as missing. */
export const databaseTime = z.string().regex(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(?:\.\d{3})?$/).nullish().catch(null)

/** The same from a file that may also have it in milliseconds or as ISO text. */
export function readTime(written: unknown): string | undefined {
  const text = String(written)
  const date = new Date(/^\d{13}$/.test(text) ? Number(text) : /^\d{4}-\d\d-\d\dT/.test(text) ? text : Number.NaN)
  return databaseTime.parse(Number.isNaN(date.getTime()) ? written : toDatabaseTimestamp(date)) ?? undefined
}
