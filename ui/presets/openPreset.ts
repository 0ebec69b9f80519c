/*
 * Turns a stored preset into splits that can be opened, and afterwards points the shadow persona
 * at them. Both steps read the preset through the same helper, which leaves out references to
 * items that no longer exist. The splits must be opened between the two, and in the order in which
 * they were returned, since old and new ones are matched by position.
 */
import type { ChatSplit } from '#ui/chat/session/chatSplit.ts'
import type { PresetSplit } from '#ui/chat/session/sessionAdditions.ts'
import type { NamedParts } from '#ui/data/splitPresets/missingParts.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { findMissingParts, withoutParts } from '#ui/data/splitPresets/missingParts.ts'
import { normalizeSplitPresetTemplates } from '#ui/data/splitPresets/presetTemplates.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'
import { toPresetSplit } from './splitTemplates.ts'

/**
 * The number of ids picks the plural form: a part with two ids is named once, with the count 2.
 */
export function describeParts(parts: NamedParts): string {
  return formatList(Object.entries(parts).map(([part, ids]) => t(`splitPreset.parts.${part}`, {}, ids.length)))
}

/** The preset's splits without deleted items, and which items those are. */
async function findTemplates(presetId: string) {
  const store = useSplitPresetsStore()
  await store.ensureLoaded()
  const preset = store.findSplitPreset(presetId)
  if (!preset)
    return undefined
  const templates = normalizeSplitPresetTemplates(preset.templates)
  const missing = await findMissingParts(templates)
  return { templates: templates.map(template => withoutParts(template, missing)), missing }
}

/** Tells which items were deleted, and opens the rest. */
export async function findPresetSplits(presetId: string): Promise<PresetSplit[] | undefined> {
  // A preset that is gone gives an error and undefined. Missing items give just a warning, and the
  // splits are opened without them.
  const found = await findTemplates(presetId)
  if (!found)
    tellError(t('splitPreset.gone'))
  else if (Object.keys(found.missing).length > 0)
    useAppToast().add({ severity: 'warn', summary: t('splitPreset.partsGone'), detail: describeParts(found.missing), life: 8000 })
  return found?.templates.map(toPresetSplit)
}

/** The shadow persona watches the new splits in place of those that the preset was made from. */
export async function takeOverShadowPersona(presetId: string, splits: readonly ChatSplit[]): Promise<void> {
  const { templates = [] } = await findTemplates(presetId) ?? {}
  // The settings are taken from the first template that has them.
  const settings = templates.find(template => template.conversationShadowPersonaSettings)?.conversationShadowPersonaSettings
  const { activeConversation } = useActiveTextConversationSession()
  // Another conversation may have been opened meanwhile.
  if (!settings || activeConversation.id !== splits[0]?.conversationId)
    return
  const { shadowPersonaId, isActive, isSidebarOpen, monitoredSplits } = settings
  // With templates made from `a` and `b` and new splits `x` and `y`, the map is a to x and b to y.
  // A monitored `b` becomes `y`; an id without a counterpart is left out.
  const newIds = new Map(templates.map(({ sourceSplitId }, index) => [sourceSplitId, splits[index]?.id]))
  activeConversation.shadowPersonaSettings = { shadowPersonaId, isActive, isSidebarOpen, monitoredSplits: monitoredSplits.flatMap(id => newIds.get(id) ?? []) }
}
