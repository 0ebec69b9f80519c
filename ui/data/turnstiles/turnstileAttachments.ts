import type { SQL } from 'drizzle-orm'
import type { TurnstileRow } from '#ui/data/schema/schema.ts'
import { and, eq, sql } from 'drizzle-orm'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaTurnstiles as turnstiles } from '#ui/data/schema/schema.ts'

const LIST = sql.raw(`'$.partialSelectableAttachments'`)
/** Only prompts have such a list; other steps must not get one. */
const hasList = sql`json_type(step.value, ${LIST}) = 'array'`
const isNamed = (ids: string[]): SQL => sql`coalesce(json_extract(reference.value, '$.id') IN (SELECT value FROM json_each(${JSON.stringify(ids)})), 0)`
const refersTo = (ids: string[]): SQL => sql`EXISTS (SELECT 1 FROM json_each(${turnstiles.entries}) step, json_each(step.value, ${LIST}) reference WHERE ${hasList} AND ${isNamed(ids)})`

/** The steps in their order, without those references. Read and written in one statement. */
function without(ids: string[], entryIndex?: number): SQL {
  const isMeant = entryIndex === undefined ? hasList : sql`${hasList} AND step.key = ${entryIndex}`
  return sql`(SELECT json_group_array(json(entry)) FROM (
    SELECT CASE WHEN ${isMeant} THEN json_set(step.value, ${LIST}, json((
      SELECT json_group_array(json(reference.value)) FROM json_each(step.value, ${LIST}) reference WHERE NOT ${isNamed(ids)}
    ))) ELSE step.value END AS entry FROM json_each(${turnstiles.entries}) step ORDER BY step.key
  ))`
}

export function fetchTurnstilesUsingAttachment(attachmentId: string): Promise<TurnstileRow[]> {
  return getWorkspaceDb().select().from(turnstiles).where(refersTo([attachmentId])).execute()
}

/** From one step, or from all of the turnstile. */
export function removeAttachmentFromTurnstile(id: string, attachmentId: string, entryIndex?: number): Promise<TurnstileRow[]> {
  return getWorkspaceDb().update(turnstiles).set({ entries: without([attachmentId], entryIndex) }).where(and(eq(turnstiles.id, id), refersTo([attachmentId]))).returning().execute()
}

export function removeAttachmentsFromTurnstiles(ids: string[]): Promise<TurnstileRow[]> {
  return getWorkspaceDb().update(turnstiles).set({ entries: without(ids) }).where(refersTo(ids)).returning().execute()
}
