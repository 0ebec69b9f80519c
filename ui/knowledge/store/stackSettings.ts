import type { KnowledgeStackComposeSettings, KnowledgeStackQuerySettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { StacksState } from './stacksState.ts'
import { isSameModel } from '#ui/chat/split/callSettings.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { clampAdvancedComposeSettings, defaultComposeSettings } from '../records/composeSettings.ts'
import { fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { writeStack } from './writeStack.ts'

/** How new stacks are composed: as the user has last chosen. */
export async function findComposeDefaults(): Promise<KnowledgeStackComposeSettings> {
  return { ...defaultComposeSettings, ...await useSettingsStore().findSettingAsJson<KnowledgeStackComposeSettings>(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, {}) }
}

export async function saveComposeSettingsDefaults(settings: KnowledgeStackComposeSettings): Promise<KnowledgeStackComposeSettings> {
  await useSettingsStore().setSettingAsJson(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, settings)
  return settings
}

/** Stores how a stack is composed and searched. What else is edited of it stays unsaved. */
export function createStackSettings({ applyUpdatedStack, attempt }: StacksState) {
  return {
    saveComposeSettingsDefaults,

    persistQuerySettings: ({ knowledgeStackId, querySettings }: { knowledgeStackId: string, querySettings: KnowledgeStackQuerySettings }) => attempt('Failed to update query settings', async () => {
      const row = await writeStack(knowledgeStackId, { querySettings }, 'Failed to update query settings')
      applyUpdatedStack(row, true)
      return row
    }, true),

    persistComposeSettings: ({ knowledgeStackId, composeSettings }: { knowledgeStackId: string, composeSettings: KnowledgeStackComposeSettings }) => attempt('Failed to update compose settings', async () => {
      const stored = await fetchKnowledgeStackById(knowledgeStackId)
      if (!stored)
        throw new Error('Knowledge stack not found')
      const clamped = { ...composeSettings, advanced: { ...composeSettings.advanced, ...clampAdvancedComposeSettings(composeSettings.advanced) } }
      const { embeddingMappingStatus, embeddingMappingDetails, ...extras } = stored.extras ?? {}
      const row = await writeStack(knowledgeStackId, { composeSettings: clamped, ...!isSameModel(stored.composeSettings?.embeddingModel, clamped.embeddingModel) && { extras } }, 'Failed to update compose settings')
      applyUpdatedStack(row, true)
      await saveComposeSettingsDefaults(clamped).catch((error: Error) => useNotificationLogger().exposeWarn({ message: 'Knowledge Stack compose defaults could not be updated after saving stack settings', metadata: { action: 'persistComposeSettings', knowledgeStackId, error: error.message } }))
      return row
    }, true),
  }
}
