/*
 * Finds and changes the attachment references inside the steps of turnstiles. The functions on
 * entries work in memory and serve export and import. The others work on stored rows with
 * conditions and expressions built from the `entries` column, so that a change takes a single
 * update without reading the rows first.
 */
import type { TurnstileRow } from '../schema/schema.ts'
import type { TurnstileEntry, TurnstileMessageEntry } from '../schema/turnstileEntries.ts'
import { and, eq } from 'drizzle-orm'
import { referencesInElements } from '../attachments/referencesInElements.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaTurnstiles as turnstiles } from '../schema/schema.ts'

/** Only prompts to a model refer to attachments. */
const isTurnstileMessageEntry = (entry: TurnstileEntry): entry is TurnstileMessageEntry => !entry.isMeta && !entry.personaId

/**
 * A list that is null or missing gives nothing. An id used in two steps appears twice.
 */
const referencesOf = (entries: readonly TurnstileEntry[]) => entries.filter(isTurnstileMessageEntry).flatMap(entry => entry.partialSelectableAttachments ?? [])

export const attachmentIdsOfEntries = (entries: readonly TurnstileEntry[]): string[] => referencesOf(entries).map(({ id }) => id)

/** Without files that the user has taken out of a step. */
export function tickedIdsOfEntries(entries: readonly TurnstileEntry[]): string[] {
  // Only an explicit false counts as taken out; a reference without the flag is kept.
  return referencesOf(entries).flatMap(({ id, isSelected }) => isSelected === false ? [] : [id])
}

/** The entries with other ids in place of those that the map knows. */
export function renameAttachmentsOfEntries(entries: readonly TurnstileEntry[], ids: ReadonlyMap<string, string>): TurnstileEntry[] {
  // Builds new objects and leaves the given entries alone. With a map of `a` to `b`, references to
  // `a` and `c` become `b` and `c`.
  return entries.map(entry =>
    isTurnstileMessageEntry(entry) && entry.partialSelectableAttachments
      ? {
          ...entry,
          partialSelectableAttachments: entry.partialSelectableAttachments.map(reference => ({ ...reference, id: ids.get(reference.id) ?? reference.id })),
        }
      : entry,
  )
}

const { refersTo, without } = referencesInElements(turnstiles.entries, 'partialSelectableAttachments')

export function fetchTurnstilesUsingAttachment(attachmentId: string): Promise<TurnstileRow[]> {
  return getWorkspaceDb().select().from(turnstiles).where(refersTo([attachmentId])).execute()
}

/** Removes an attachment from one step. */
export function removeAttachmentFromTurnstile(id: string, attachmentId: string, entryIndex: number): Promise<TurnstileRow[]> {
  // `entryIndex` counts all steps, meta steps included. The condition looks at the whole
  // turnstile, so a row is also returned when another step holds the reference. An empty result
  // means that the turnstile is gone or doesn't refer to the attachment.
  return getWorkspaceDb()
    .update(turnstiles)
    .set({ entries: without([attachmentId], entryIndex) })
    .where(and(eq(turnstiles.id, id), refersTo([attachmentId])))
    .returning()
    .execute()
}

/**
 * Without an index the ids are taken out of all steps. Turnstiles that refer to none of them are
 * neither written nor returned.
 */
export function removeAttachmentsFromTurnstiles(ids: string[]): Promise<TurnstileRow[]> {
  return getWorkspaceDb().update(turnstiles).set({ entries: without(ids) }).where(refersTo(ids)).returning().execute()
}
