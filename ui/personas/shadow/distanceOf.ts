import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { firstChosen } from '#ui/chat/split/findChosenModel.ts'
import { runsCloseBy } from '#ui/models/providers/isCloseBy.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** How far prompts to a model travel: least to one on this machine or in its network. For a deleted provider this is unknown. */
export function distanceOf(model: ModelInfo | null | undefined): number {
  if (!firstChosen(model))
    return 3
  const provider = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ id }) => id === model!.providerId)
  if (!provider)
    return 1
  return runsCloseBy(provider) ? 0 : 2
}
