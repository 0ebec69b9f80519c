import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ModelPrice, ModelPrices } from '../usage/useModelPrices.ts'
import type { ModelPriceIndex } from './findModelPriceEntry.ts'
import { useModelPrices } from '../usage/useModelPrices.ts'
import { findModelPriceEntry, indexModelPrices } from './findModelPriceEntry.ts'
import { effortsOf, findCataloguePurpose } from './modelCatalogue.ts'

let indexed: { prices: ModelPrices, index: ModelPriceIndex } | undefined

/** The prices hold thousands of models; their index is built once. */
function indexOf(prices: ModelPrices | undefined): ModelPriceIndex {
  if (!prices)
    return new Map()
  if (indexed?.prices !== prices)
    indexed = { prices, index: indexModelPrices(prices) }
  return indexed.index
}

function addFromPrices(purpose: ModelPurposes, price: ModelPrice | null): void {
  if (price?.mode === 'image_generation')
    purpose.image = true
  if (price?.mode === 'embedding')
    Object.assign(purpose, { embedding: true, streaming: false })
  if (price?.mode === 'chat') {
    if (!purpose.text && !purpose.image && !purpose.embedding)
      purpose.text = true
    purpose.streaming ??= true
  }
  if (price?.supports_vision)
    purpose.vision = true
  if (price?.supports_function_calling || price?.supports_tool_use)
    purpose.tools = true
  if (price?.supports_reasoning)
    purpose.thinking = true
}

const NAME_PATTERNS: [RegExp, ModelPurposes][] = [
  [/embed/, { embedding: true, streaming: false }],
  [/image|dall|diffusion|sdxl|midjourney/, { image: true }],
  [/vision|multimodal|visual/, { vision: true }],
  [/code|coding/, { coding: true }],
  [/tool|function|agents?/, { tools: true }],
  [/stream|turbo/, { streaming: true }],
  [/think|(?<!non-)reason|o1|o3|reflection|deep-think/, { thinking: true }],
]

/** Completes what the models are for by all that is known of them; nothing is taken away but streaming of embeddings. */
export function inferModelPurposes(models: ProviderModelEntry[], vendorId: string): ProviderModelEntry[] {
  const prices = useModelPrices().getData()
  const index = indexOf(prices)
  return models.map((model) => {
    const purpose: ModelPurposes = { ...model.purpose }
    const efforts = effortsOf(vendorId, model)
    Object.assign(purpose, findCataloguePurpose(vendorId, model.id))
    addFromPrices(purpose, findModelPriceEntry(model.id, prices, index))
    const name = `${model.id} ${model.label}`.toLowerCase()
    for (const [pattern, found] of NAME_PATTERNS) {
      if (pattern.test(name))
        Object.assign(purpose, found)
    }
    if (efforts?.length)
      purpose.thinking = true
    // What only makes pictures or videos cannot be talked to, whatever its price or name suggests.
    if ((model.purpose?.image || model.purpose?.video) && !model.purpose.text)
      Object.assign(purpose, { text: false, vision: model.purpose.vision ?? false })
    // A "no" of the user or the vendor counts more than the guess.
    if (model.purpose?.streaming === false)
      purpose.streaming = false
    if (!Object.values(purpose).includes(true))
      Object.assign(purpose, { text: true, streaming: true })
    return { ...model, purpose, ...efforts ? { supportedReasoningEfforts: efforts } : {} }
  })
}
