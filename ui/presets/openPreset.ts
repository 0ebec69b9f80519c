import type { ChatSplit } from '#ui/chat/session/chatSplit.ts'
import type { PresetSplit } from '#ui/chat/session/sessionAdditions.ts'
import type { NamedParts } from '#ui/data/splitPresets/missingParts.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { findMissingParts, withoutParts } from '#ui/data/splitPresets/missingParts.ts'
import { normalizeSplitPresetTemplates } from '#ui/data/splitPresets/presetTemplates.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'
import { toPresetSplit } from './splitTemplates.ts'

async function findTemplates(presetId: string) {
  const store = useSplitPresetsStore()
  await store.ensureLoaded()
  const preset = store.findSplitPreset(presetId)
  return preset && normalizeSplitPresetTemplates(preset.templates)
}

export const describeParts = (parts: NamedParts): string => Object.entries(parts).map(([part, ids]) => t(`splitPreset.parts.${part}`, {}, ids.length)).join(', ')

/** What is gone is told; the rest opens. */
export async function findPresetSplits(presetId: string): Promise<PresetSplit[] | undefined> {
  const templates = await findTemplates(presetId)
  if (!templates) {
    useAppToast().add({ severity: 'error', summary: t('error'), detail: t('splitPreset.gone'), life: 5000 })
    return undefined
  }
  const missing = await findMissingParts(templates)
  if (Object.keys(missing).length > 0)
    useAppToast().add({ severity: 'warn', summary: t('splitPreset.partsGone'), detail: describeParts(missing), life: 8000 })
  return templates.map(template => toPresetSplit(withoutParts(template, missing)))
}

/** The shadow persona watches the new splits in place of those that the preset was made from. */
export async function takeOverShadowPersona(presetId: string, splits: readonly ChatSplit[]): Promise<void> {
  const templates = await findTemplates(presetId) ?? []
  const settings = templates.find(template => template.conversationShadowPersonaSettings)?.conversationShadowPersonaSettings
  const { activeConversation } = useActiveTextConversationSession()
  // Another conversation may have been opened meanwhile.
  if (!settings || activeConversation.id !== splits[0]?.conversationId)
    return
  const { shadowPersonaId, isActive, isSidebarOpen, monitoredSplits } = settings
  const newIds = new Map(templates.map(({ sourceSplitId }, index) => [sourceSplitId, splits[index]?.id]))
  activeConversation.shadowPersonaSettings = { shadowPersonaId, isActive, isSidebarOpen, monitoredSplits: monitoredSplits.flatMap(id => newIds.get(id) ?? []) }
}
