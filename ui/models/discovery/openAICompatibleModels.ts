/*
 * Fetches the model list of a server that speaks OpenAI's protocol and turns the items of its
 * `data` array into entries. The answer goes through one reader, which takes the purpose from what
 * an item declares, adds what its endpoint families imply, and looks at the id only when both give
 * nothing. An item that lacks the required family is left out, but a single item without a usable
 * id makes the whole list fail.
 */
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { isRecord } from '#shared/isRecord.ts'
import { isEmbeddingName } from '#shared/models/isEmbeddingName.ts'
import { logError } from '#ui/core/log/log.ts'
import { contextSizeFromModelMetadata, labelOf, purposesIn, recordIn, textIn, textsIn } from './listedModel.ts'
import { bearer, invalidModelsResponse, requestJson, resolveListAddress } from './modelListRequest.ts'

const CHAT_FAMILIES = ['openai.chat_completions', 'openai.responses', 'anthropic.messages']

function purposeOf(id: string, model: ListedModel, families: string[]): ModelPurposes {
  // The first of the three places that declares anything wins; they are not merged. The spread
  // makes a copy, so the changes below stay out of the declared record, and gives an empty object
  // when no place has one.
  const declared = [model.purpose, recordIn(model, 'metadata').purpose, recordIn(recordIn(model, 'vorn_model'), 'metadata').purpose].map(purposesIn)
  const purpose = { ...declared.find(candidate => Object.keys(candidate).length > 0) }
  const isChat = CHAT_FAMILIES.some(family => families.includes(family))
  if (isChat) {
    purpose.text = true
    // A declared `streaming: false` survives here, whereas `text` is set whatever was declared.
    purpose.streaming ??= true
  }
  if (families.includes('openai.images'))
    purpose.image = true
  if (families.includes('openai.embeddings')) {
    purpose.embedding = true
    if (!isChat)
      purpose.streaming = false
  }
  if (Object.keys(purpose).length > 0)
    return purpose
  // Many servers do not say what a model is for.
  return isEmbeddingName(id) ? { embedding: true, streaming: false } : { text: true, streaming: true }
}

function readOpenAICompatibleModels(answer: unknown, requiredEndpointFamily?: string): ProviderModelEntry[] {
  const { data } = isRecord(answer) ? answer : {}
  if (!Array.isArray(data))
    throw invalidModelsResponse('Models response did not contain a data array.')
  return data.flatMap((value) => {
    const model = isRecord(value) ? value : {}
    // `model` steps in only when `id` is null or missing.
    const id = textIn({ id: model.id ?? model.model }, 'id')
    if (!id)
      throw invalidModelsResponse('Models response contained an invalid model ID.')
    const families = textsIn(recordIn(model, 'vorn_model').endpointFamilies)
    if (requiredEndpointFamily && !families.includes(requiredEndpointFamily))
      return []
    const maxContextSize = contextSizeFromModelMetadata(model)
    return [{
      id,
      label: labelOf(model, ['display_name', 'title', 'name'], id),
      purpose: purposeOf(id, model, families),
      ...maxContextSize ? { maxContextSize } : {},
    }]
  })
}

/** The models of any server that speaks OpenAI's protocol. */
export async function fetchOpenAICompatibleModels(
  { endpoint, token, headers, modelsFetchPath = 'models', requiredEndpointFamily, ...request }: ModelListRequest,
): Promise<ProviderModelEntry[]> {
  try {
    const answer = await requestJson(resolveListAddress(endpoint, modelsFetchPath), { ...request, headers: { ...bearer(token), ...headers } })
    return readOpenAICompatibleModels(answer, requiredEndpointFamily)
  }
  catch (error) {
    // Failures of the request and of the reader both end here, and the caller still gets the same
    // error.
    logError('Error fetching models from OpenAI compatible endpoint', error)
    throw error
  }
}
