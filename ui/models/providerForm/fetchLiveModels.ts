import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ModelListRequest } from '../discovery/modelListRequest.ts'
import { textIn } from '../discovery/listedModel.ts'
import { findOllamaModelDetailsFromRegistry } from '../discovery/modelCatalogue.ts'
import { fetchOllamaModels } from '../discovery/ollamaModels.ts'

/** What a server of the Ollama family has at this moment; the form shows it as proof that the address is right. */
export async function fetchLiveModels({ endpoint, token }: ModelListRequest): Promise<ProviderModelEntry[]> {
  const { models } = (await fetchOllamaModels(endpoint, token)).unwrap()
  return models.flatMap((model) => {
    const id = textIn(model, 'model', 'name')
    if (!id)
      return []
    const { label, purpose } = findOllamaModelDetailsFromRegistry(id)
    return [{ id, label, purpose }]
  })
}
