import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ModelListRequest, ModelsFetchFn } from '../discovery/modelListRequest.ts'
import type { ProviderDefinition } from '../providers/providerDefinitions.ts'
import { textIn, textsIn } from '../discovery/listedModel.ts'
import { fetchMlxRemoteModels } from '../discovery/listProviderModels.ts'
import { findOllamaModelDetailsFromRegistry } from '../discovery/modelCatalogue.ts'
import { fetchOllamaModels } from '../discovery/ollamaModels.ts'

async function fetchOllamaServerModels({ endpoint, token }: ModelListRequest): Promise<ProviderModelEntry[]> {
  const { models } = (await fetchOllamaModels(endpoint, token)).unwrap()
  return models.flatMap((model) => {
    const id = textIn(model, 'model', 'name')
    if (!id)
      return []
    const { label, purpose } = findOllamaModelDetailsFromRegistry(id, textsIn(model.capabilities))
    return [{ id, label, purpose }]
  })
}

/** What a server of the user's own has at this moment, by its type; the form shows it as proof that the address is right. */
export const liveModelsFetchFns: Record<NonNullable<ProviderDefinition['type']>, ModelsFetchFn> = {
  ollamaCompatible: fetchOllamaServerModels,
  mlxCompatible: fetchMlxRemoteModels,
}
