import type { ModelPrice, ModelPrices } from '../usage/useModelPrices.ts'

interface IndexedPrice { entry: ModelPrice, position: number }
export type ModelPriceIndex = Map<string, IndexedPrice>

/** The model's id without its vendor, its date or version, and the variant of a route. */
function baseIdOf(modelId: string): string {
  return modelId.toLowerCase().split('/').at(-1)!.replace(/:[a-z][\w-]*$/, '').replace(/-(?:\d{8}|\d{4}-\d{2}-\d{2}|latest|preview)$/, '')
}

/** The first entry of a base id stands for all of its variants. */
export function indexModelPrices(prices: ModelPrices): ModelPriceIndex {
  const index: ModelPriceIndex = new Map()
  Object.entries(prices).forEach(([key, entry], position) => {
    const base = baseIdOf(key)
    if (!index.has(base))
      index.set(base, { entry, position })
  })
  return index
}

const own = (prices: ModelPrices, key: string) => Object.hasOwn(prices, key) ? prices[key] : undefined

export function findModelPriceEntry(modelId: string, prices: ModelPrices | undefined, index: ModelPriceIndex): ModelPrice | null {
  if (!prices)
    return null
  const id = modelId.toLowerCase()
  const exact = own(prices, modelId) ?? own(prices, id) ?? index.get(baseIdOf(id))?.entry
  if (exact)
    return exact
  const shorter = [...id.matchAll(/-/g)].map(({ index: end }) => index.get(id.slice(0, end))).filter(candidate => candidate !== undefined)
  return shorter.sort((one, other) => one.position - other.position)[0]?.entry ?? null
}
