import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { firstChosen } from '#ui/chat/split/findChosenModel.ts'
import { isCloseBy } from '#ui/models/providers/isCloseBy.ts'
import { isZivuCliProxyProvider } from '#ui/models/providers/providerKinds.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** How far away goes what a model is told: nowhere, when it runs on this machine or in its own network. Where a deleted provider was, nobody can tell any more. */
export function distanceOf(model: ModelInfo | null | undefined): number {
  if (!firstChosen(model))
    return 3
  const provider = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ id }) => id === model!.providerId)
  if (!provider)
    return 1
  return isCloseBy(provider) && !isZivuCliProxyProvider(provider.providerId) ? 0 : 2
}
