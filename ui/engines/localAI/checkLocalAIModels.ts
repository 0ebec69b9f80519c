import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { ensureLocalProviderIfMissing, LOCAL_AI_VENDOR_ID } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

/** Called when the engine has moved or its models have changed, so that chats find them. */
export async function checkLocalAIModels(): Promise<void> {
  const registry = useLanguageModelsRegistryStore()
  await useLocalAIServiceStore().refresh()
  await ensureLocalProviderIfMissing()
  await registry.loadLanguageModels(true)
  const record = registry.savedLanguageModelsProviders.find(({ providerId }) => providerId === LOCAL_AI_VENDOR_ID)
  // Waits for this engine alone: other servers may take their time.
  if (record)
    await registry.ensureInferenceProvidersReady(record.id)
}
