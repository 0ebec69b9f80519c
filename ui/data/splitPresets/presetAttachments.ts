/*
 * Finds, removes and collects the attachments that split presets refer to. Finding and removing
 * run as single statements on the JSON column `templates`, with conditions from
 * `referencesInElements`; collecting works on presets already in memory and also looks into their
 * turnstile entries.
 */
import type { SplitPresetRow, SplitPresetTemplate } from '../schema/splitPresets.ts'
import { and, eq } from 'drizzle-orm'
import { referencesInElements } from '../attachments/referencesInElements.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaSplitPresets as presets } from '../schema/schema.ts'
import { attachmentIdsOfEntries } from '../turnstiles/turnstileAttachments.ts'

/**
 * Both cover `selectableAttachments` alone, not the attachments of turnstile entries.
 */
const { refersTo, without } = referencesInElements(presets.templates, 'selectableAttachments')

export function findSplitPresetsByAttachment(attachmentId: string): Promise<SplitPresetRow[]> {
  return getWorkspaceDb().select().from(presets).where(refersTo([attachmentId])).execute()
}

/** `position` counts from zero. */
export function removeAttachmentFromSplitPresetTemplate(presetId: string, attachmentId: string, position: number): Promise<SplitPresetRow[]> {
  // The other templates of the preset keep the attachment. The answer is empty when the preset is
  // gone or does not refer to it.
  return getWorkspaceDb()
    .update(presets)
    .set({ templates: without([attachmentId], position) })
    .where(and(eq(presets.id, presetId), refersTo([attachmentId])))
    .returning()
    .execute()
}

/** Answers the presets that had them. */
export function removeAttachmentsFromAllSplitPresets(attachmentIds: string[]): Promise<SplitPresetRow[]> {
  return getWorkspaceDb().update(presets).set({ templates: without(attachmentIds) }).where(refersTo(attachmentIds)).returning().execute()
}

type WithTemplates = Pick<SplitPresetRow, 'templates'>

function idsInTurnstiles(templates: readonly SplitPresetTemplate[]) {
  return templates.flatMap(({ turnstileEntries }) => attachmentIdsOfEntries(turnstileEntries ?? []))
}

/** The attachments of the splits, and of the steps that wait in them. */
export function collectSplitPresetAttachmentIds(list: readonly WithTemplates[]): string[] {
  // An id that is used in several places comes several times.
  return list.flatMap(({ templates }) => {
    const ofSplits = templates.flatMap(({ selectableAttachments }) => selectableAttachments ?? [])
    return [...ofSplits.map(({ id }) => id), ...idsInTurnstiles(templates)]
  })
}
