import type { SplitPresetRow, WorkspaceRow } from '../schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { fetchAttachmentsByIds } from '../attachments/attachments.ts'
import { saveToWorkspaces } from '../exchange/saveToWorkspaces.ts'
import { schemaSplitPresets } from '../schema/schema.ts'
import { withTickedAttachments } from './presetArchives.ts'
import { collectSplitPresetAttachmentIds } from './presetAttachments.ts'
import { withoutLibrary } from './presetTemplates.ts'

/** Copies a preset with its files. A workspace that has a preset of the same name keeps its own. Answers how many have got it. */
export function copyPresetToWorkspaces(preset: SplitPresetRow, targets: readonly Pick<WorkspaceRow, 'slug'>[]): Promise<Result<number>> {
  return Result.from(async () => {
    const travelling = await withTickedAttachments([preset])
    const attachments = (await fetchAttachmentsByIds(collectSplitPresetAttachmentIds(travelling))).unwrap()
    // Leaves out the id: a workspace that got the preset before would keep that copy, even when the preset has another name by now.
    const rows = travelling.map(({ name, type, templates }) => ({ name, type, templates: templates.map(withoutLibrary) }))
    return (await saveToWorkspaces(targets.map(({ slug }) => slug), schemaSplitPresets, rows, { sameIn: ['name'], attachments })).unwrap().length
  })
}
