/*
 * Stores the compose and query settings of a stack at once, apart from the rest of the editor's
 * form. Compose settings take a longer way: they are clamped, written in one change with whatever
 * depends on the embedding model, and then kept as the defaults that findComposeDefaults gives to
 * new stacks. The stack counts for more than the defaults, so when only the latter fail the user
 * gets a warning and the call still succeeds.
 */
import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackComposeSettings, KnowledgeStackQuerySettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { StacksState } from './stacksState.ts'
import { isSameModel } from '#ui/chat/split/callSettings.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { clampAdvancedComposeSettings, DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, defaultComposeSettings } from '../records/composeSettings.ts'
import { changeKnowledgeStack, stillThere } from '../records/knowledgeStacks.ts'
import { writeStack } from './writeStack.ts'

/** How new stacks are composed: as the user has last chosen. */
export async function findComposeDefaults(): Promise<KnowledgeStackComposeSettings> {
  // The stored choice lies over the built-in defaults, so a setting it lacks is filled in. The
  // merge is shallow: a stored 'advanced' replaces the default one as a whole.
  return {
    ...defaultComposeSettings,
    ...await useSettingsStore().findSettingAsJson<KnowledgeStackComposeSettings>(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, {}),
  }
}

function saveComposeSettingsDefaults(settings: KnowledgeStackComposeSettings): Promise<Result<unknown>> {
  return useSettingsStore().setSettingAsJson(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, settings)
}

/** Keeps the vectors when the same model is chosen from another provider, because theirs was deleted or never was here. */
function vectorsFor(
  { vectorInfo, composeSettings }: KnowledgeStackRow,
  chosen: KnowledgeStackComposeSettings['embeddingModel'],
): Pick<KnowledgeStackRow, 'vectorInfo'> | undefined {
  // What the vectors were made with counts first. The settings of the stack step in only for a
  // field that vectorInfo does not have.
  const { embeddingModel = composeSettings?.embeddingModel?.id, embeddingProviderId = composeSettings?.embeddingModel?.providerId } = vectorInfo ?? {}
  // The default provider counts as known even when the list of saved ones does not have it.
  const known = new Set([DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, ...useLanguageModelsRegistryStore().savedLanguageModelsProviders.map(({ id }) => id)])
  // Three things must hold: the same model id, a chosen provider that is known, and a former one
  // that is not. With vectors of model 'm' from a deleted provider 'a', choosing 'm' from the
  // saved provider 'b' only changes the provider id to 'b'. If 'a' still existed, the result would
  // be undefined and vectorInfo would not be written.
  const isSuccessor = embeddingModel === chosen?.id && known.has(chosen?.providerId ?? '') && !known.has(embeddingProviderId ?? '')
  return vectorInfo && isSuccessor ? { vectorInfo: { ...vectorInfo, embeddingModel, embeddingProviderId: chosen!.providerId } } : undefined
}

/** Stores how a stack is composed and searched. What else is edited of it stays unsaved. */
export function createStackSettings({ applyUpdatedStack, attempt }: StacksState) {
  return {
    saveComposeSettingsDefaults,

    persistQuerySettings: ({ knowledgeStackId, querySettings }: { knowledgeStackId: string, querySettings: KnowledgeStackQuerySettings }) =>
      attempt(async () => {
        const row = await writeStack(knowledgeStackId, { querySettings })
        applyUpdatedStack(row, true)
        return row
      }, true),

    persistComposeSettings: ({ knowledgeStackId, composeSettings }: { knowledgeStackId: string, composeSettings: KnowledgeStackComposeSettings }) =>
      attempt(async () => {
        // The clamped values lie over the given ones, so advanced settings that the clamping does
        // not return are kept.
        const clamped = { ...composeSettings, advanced: { ...composeSettings.advanced, ...clampAdvancedComposeSettings(composeSettings.advanced) } }
        const row = stillThere(
          await changeKnowledgeStack(knowledgeStackId, (stored) => {
            // The two mapping fields describe the former embedding model, so they are dropped when
            // another one is chosen. With the same model, extras are not part of the change at
            // all. Reading the stored row here, and not the form, keeps the other extras as they
            // are now.
            const { embeddingMappingStatus, embeddingMappingDetails, ...extras } = stored.extras ?? {}
            return {
              composeSettings: clamped,
              ...vectorsFor(stored, clamped.embeddingModel),
              ...!isSameModel(stored.composeSettings?.embeddingModel, clamped.embeddingModel) && { extras },
            }
          }),
        )
        applyUpdatedStack(row, true)
        // Runs after the stack is stored and shown, so a failure here cannot undo that.
        const kept = await saveComposeSettingsDefaults(clamped)
        if (kept.isErr) {
          void useNotificationLogger().exposeWarn({
            message: t('knowledgeStack.messages.defaultsNotSaved'),
            metadata: { action: 'persistComposeSettings', knowledgeStackId, error: kept.error.message },
          })
        }
        return row
      }, true),
  }
}
