import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { isCloseBy } from '#ui/models/providers/isCloseBy.ts'
import { isZivuCliProxyProvider } from '#ui/models/providers/providerKinds.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** Whether what a model is told stays on this machine or in its own network. */
export function staysCloseBy(model: ModelInfo | null | undefined): boolean {
  const provider = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ id }) => id === model?.providerId)
  return provider !== undefined && isCloseBy(provider) && !isZivuCliProxyProvider(provider.providerId)
}
