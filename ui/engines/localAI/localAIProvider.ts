/*
 * Ties the engine to its provider in the workspace: one function creates or moves the provider,
 * the others look it up among those the registry has loaded.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { createProviderKeeper } from '../service/keepProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

/**
 * Marks the provider's records and is used to find them again, so changing it would orphan saved
 * ones.
 */
export const LOCAL_AI_VENDOR_ID = 'vornLocal'

export const ensureLocalProviderIfMissing = createProviderKeeper({
  vendorId: LOCAL_AI_VENDOR_ID,
  name: 'Vorn Local AI',
  // No port while the engine is unknown or not installed.
  findPort() {
    const { info } = useLocalAIServiceStore()
    return info?.isInstalled ? info.port : undefined
  },
})

export function findLocalAIProvider(): LanguageModelProvider | undefined {
  return useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders.find(({ metadata }) => metadata.providerId === LOCAL_AI_VENDOR_ID)
}

/**
 * For steps that cannot go on without the provider; throws instead of returning undefined.
 */
export function requireLocalAIProvider(): LanguageModelProvider {
  const provider = findLocalAIProvider()
  if (!provider)
    throw new Error('This workspace has no provider for Local AI')
  return provider
}
