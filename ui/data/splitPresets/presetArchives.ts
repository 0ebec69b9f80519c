/*
 * Packs split presets with their attached files into a zip archive, and makes new presets from
 * such an archive. On the way out, references that should not travel are dropped first, so the
 * files are collected from what is left. On the way in, the payload is cleaned, validated and put
 * before the user's `ask` before any file is restored; then the attachment ids are rewritten,
 * names are made unique and all rows are inserted together.
 */
import type { ItemsArchive } from '../attachments/itemArchives.ts'
import type { AskAboutVariables } from '../environments/foreignVariables.ts'
import type { KnownProviders } from '../exchange/withoutForeignModels.ts'
import type { AttachmentRow, WorkspaceRow } from '../schema/schema.ts'
import type { AttachmentReference } from '../schema/selections.ts'
import type { SplitPresetRow, SplitPresetTemplate } from '../schema/splitPresets.ts'
import type { TurnstileEntry } from '../schema/turnstileEntries.ts'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchAttachmentsByIds } from '../attachments/attachments.ts'
import { exportZippedItemsFile, importZippedItemsFile, NewerArchiveError } from '../attachments/itemArchives.ts'
import { admitItems, describeUseByModel } from '../environments/foreignVariables.ts'
import { withoutForeignModels } from '../exchange/withoutForeignModels.ts'
import { withoutForeignPlaces } from '../exchange/withoutForeignPlaces.ts'
import { makeUniqueName } from '../tools/uniqueName.ts'
import { renameAttachmentsOfEntries } from '../turnstiles/turnstileAttachments.ts'
import { collectSplitPresetAttachmentIds } from './presetAttachments.ts'
import { insertSplitPresets, listSplitPresets, splitPresetRecord } from './splitPresets.ts'

/** Presets travel with their attached files. */
export const SPLIT_PRESETS_ARCHIVE = 'vorn.split.presets.zip'
const FOLDER = 'vorn.split.presets'
const PAYLOAD = 'splitPresets.json'
/**
 * Raise it when older code could no longer read the payload: the import refuses a number above its
 * own.
 */
const VERSION = 1

/**
 * An archive without a version counts as version 1. Attachments are loose objects, so that their
 * other fields reach the restoring step.
 */
const payload = z.object({
  version: z.number().default(VERSION),
  presets: splitPresetRecord.array(),
  attachments: z.looseObject({ id: z.string(), fileId: z.string() }).array().optional(),
})

/** Leaves out attachments that were deleted since or that only another workspace has, and those that were sent in the preset's chat once and are no longer ticked. */
export async function withTickedAttachments(presets: readonly SplitPresetRow[]): Promise<SplitPresetRow[]> {
  // A failed lookup throws here; callers wrap this in `Result.from`.
  const known = new Set((await fetchAttachmentsByIds(collectSplitPresetAttachmentIds(presets))).unwrap().map(({ id }) => id))
  // A reference without `isSelected` counts as ticked; only an explicit false leaves it behind.
  const isTravelling = ({ id, isSelected }: AttachmentReference) => known.has(id) && isSelected !== false
  // Some kinds of entry have no attachments field, hence the check with `in`.
  const packed = (entry: TurnstileEntry): TurnstileEntry => 'partialSelectableAttachments' in entry && entry.partialSelectableAttachments
    ? { ...entry, partialSelectableAttachments: entry.partialSelectableAttachments.filter(isTravelling) }
    : entry
  // Spreading an absent field adds nothing, so templates without attachments or entries do not
  // gain empty ones.
  return presets.map(preset => ({
    ...preset,
    templates: preset.templates.map(template => ({
      ...template,
      ...template.selectableAttachments && { selectableAttachments: template.selectableAttachments.filter(isTravelling) },
      ...template.turnstileEntries && { turnstileEntries: template.turnstileEntries.map(packed) },
    })),
  }))
}

export function exportSplitPresets(presets: readonly SplitPresetRow[], { slug }: Pick<WorkspaceRow, 'slug'>): Promise<Result<ItemsArchive>> {
  return Result.from(async () => {
    const travelling = (await withTickedAttachments(presets)).map(preset => ({
      ...preset,
      // What was typed for a turnstile's prompts, such as a name, is not for others.
      templates: preset.templates.map(template => ({ ...template, turnstileUserInputVariables: undefined })),
    }))
    // The ids come from `travelling`, not from `presets`: otherwise files would be packed that no
    // exported template refers to.
    return exportZippedItemsFile({
      folder: FOLDER,
      payloadFileName: PAYLOAD,
      attachmentIds: collectSplitPresetAttachmentIds(travelling),
      workspaceSlug: slug,
      // An undefined `attachments` vanishes when the payload is written as JSON, so presets
      // without files carry no such key.
      buildPayload: attachments => ({ version: VERSION, presets: travelling, attachments: attachments.length > 0 ? attachments : undefined }),
    })
  })
}

/** Each becomes a new preset; one whose name is taken gets a name of its own. */
export function importSplitPresetsArchive(
  archive: Blob,
  workspace: Pick<WorkspaceRow, 'slug'>,
  ask: AskAboutVariables,
  providers: KnownProviders,
): Promise<Result<SplitPresetRow[]>> {
  return importZippedItemsFile(archive, workspace, PAYLOAD, (text, restoreAttachments) => Result.from(async () => {
    // Foreign places and models are taken out of the raw JSON, so the schema judges what is left
    // of it.
    const read = payload.safeParse(withoutForeignModels(withoutForeignPlaces(tryParseJson(text)), providers))
    if (!read.success) {
      logError('Failed to validate imported presets', read.error)
      throw new Error('Failed to validate imported presets')
    }
    if (read.data.version > VERSION)
      throw new NewerArchiveError('The archive was made by a newer version')
    // Comes before the files are restored, because the attachment ids are collected from the
    // presets as admitted.
    const presets = await admitItems(read.data.presets as Pick<SplitPresetRow, 'name' | 'type' | 'templates'>[], describeUseByModel, ask)
    // Maps the ids in the archive to those the attachments have here.
    const ids = await restoreAttachments({
      attachments: read.data.attachments as AttachmentRow[] | undefined,
      attachmentIds: collectSplitPresetAttachmentIds(presets),
    })
    // Splits and their waiting entries must be rewritten with the same map, or one of them would
    // still point to the archive's ids. An id that is not in the map stays as it is.
    const here = (template: SplitPresetTemplate): SplitPresetTemplate => ({
      ...template,
      ...template.selectableAttachments
      && { selectableAttachments: template.selectableAttachments.map(reference => ({ ...reference, id: ids.get(reference.id) ?? reference.id })) },
      ...template.turnstileEntries && { turnstileEntries: renameAttachmentsOfEntries(template.turnstileEntries, ids) },
    })

    const taken = new Set((await listSplitPresets()).unwrap().map(({ name }) => name))
    // Each chosen name is added to `taken` at once, so two presets of one name within the archive
    // also differ: of two called "A" the first stays "A", the second becomes "A-" with the time in
    // milliseconds.
    const rows = presets.map(({ name, type, templates }) => {
      const free = taken.has(name) ? makeUniqueName(`${name}-${Date.now()}`, taken) : name
      taken.add(free)
      return { name: free, type, templates: templates.map(here) }
    })
    logInfo('Inserting imported presets...')
    // Drizzle throws when it is given no rows to insert.
    return rows.length > 0 ? insertSplitPresets(rows) : []
  }))
}
