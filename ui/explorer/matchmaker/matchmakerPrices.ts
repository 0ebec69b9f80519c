import type { RemoteModel } from '#registries/modelStrengths.ts'
import type { ModelPrice, ModelPrices } from '#ui/models/usage/useModelPrices.ts'
import { modelStrengths } from '#registries/modelStrengths.ts'
import { findCatalogueModel } from '#ui/models/discovery/modelCatalogue.ts'
import { arePriceListsLoaded, findListPrice } from '#ui/models/usage/priceLists.ts'
import { useModelPrices } from '#ui/models/usage/useModelPrices.ts'
import { priceKeyOf } from '#ui/models/usage/useTokenCost.ts'

/** What the program brought along about a model, told as the prices data tell it. */
function readOwnFacts({ vendorId, id, maxOutputTokens }: RemoteModel): ModelPrice {
  const model = findCatalogueModel(vendorId, id)
  const price = findListPrice(vendorId, id)
  const purposes = model?.purpose.split(' ') ?? []
  return {
    max_input_tokens: model?.maxContextSize,
    max_output_tokens: maxOutputTokens ?? model?.maxOutputTokens,
    input_cost_per_token: price?.input,
    output_cost_per_token: price?.output,
    supports_function_calling: purposes.includes('tools'),
    supports_prompt_caching: price?.cacheRead !== undefined,
    supports_vision: purposes.includes('vision'),
  }
}

let ownFacts: ModelPrices | undefined

/** All that is known now of the models with strengths. Newer prices count before those that the program brought along. */
export function readMatchmakerPrices(): ModelPrices {
  if (!arePriceListsLoaded())
    return {}
  ownFacts ??= Object.fromEntries(modelStrengths.flatMap(({ remote }) => remote ? [[priceKeyOf(remote.vendorId, remote.id), readOwnFacts(remote)]] : []))
  const { getModelPrice } = useModelPrices()
  return Object.fromEntries(Object.entries(ownFacts).map(([key, facts]) => [key, { ...facts, ...getModelPrice(key) }]))
}
