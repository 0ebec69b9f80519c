/*
 * Holds the prices fetched for models in one module-wide state, which each caller of
 * useModelPrices shares. load fills it once and lets simultaneous callers wait for the same
 * promise; refresh asks for a newer document and replaces the data if there is one. Both send the
 * document through parsePrices, so only entries that fit the schema get in. A failed load rejects
 * and may be repeated, whereas a failed refresh gives false and keeps what was there.
 */
import { reactive, readonly } from 'vue'
import { z } from 'zod'
import { hasAddress } from '#shared/addresses.ts'
import { logInfo, logWarn } from '#ui/core/log/log.ts'
import { loadRemoteAsset, refreshRemoteAsset } from '#ui/data/readyMade/remoteAssets.ts'
import { PRICES_ASSET } from '../modelConstants.ts'
import { loadPriceLists } from './priceLists.ts'

/**
 * Fields not named here are kept, and each named one may be missing. One of the wrong type makes
 * its whole entry fail.
 */
const modelPrice = z.looseObject({
  input_cost_per_token: z.number().optional(),
  output_cost_per_token: z.number().optional(),
  output_cost_per_image_token: z.number().optional(),
  cache_read_input_token_cost: z.number().optional(),
  cache_creation_input_token_cost: z.number().optional(),
  mode: z.string().optional(),
  supports_vision: z.boolean().optional(),
  supports_function_calling: z.boolean().optional(),
  supports_tool_use: z.boolean().optional(),
  supports_reasoning: z.boolean().optional(),
})

export type ModelPrice = z.infer<typeof modelPrice>
/** By model id, often with the vendor before it. */
export type ModelPrices = Record<string, ModelPrice>

interface PricesState { data: ModelPrices | undefined, isLoaded: boolean, isLoading: boolean, error: unknown }

const state = reactive<PricesState>({ data: undefined, isLoaded: false, isLoading: false, error: undefined })
let loading: Promise<ModelPrices> | undefined
let wasRefreshed = false

/** One entry that cannot be read leaves the others usable. */
function parsePrices(document: unknown): ModelPrices {
  // The document as a whole must be an object; otherwise this throws, and the caller's catch deals
  // with it.
  const entries = Object.entries(z.record(z.string(), z.unknown()).parse(document))
  return Object.fromEntries(entries.flatMap(([key, value]) => {
    const { data } = modelPrice.safeParse(value)
    return data ? [[key, data]] : []
  }))
}

async function loadPrices(): Promise<ModelPrices> {
  state.isLoading = true
  state.error = undefined
  try {
    // Comes before the fetch, so that costs can be calculated from the lists even when the fetch
    // fails.
    await loadPriceLists()
    // Without a place for newer prices, those that the program brought along are all there are.
    const { data, source } = hasAddress('assets') ? await loadRemoteAsset({ name: PRICES_ASSET }) : { data: {}, source: 'bundled' }
    state.data = parsePrices(data)
    state.isLoaded = true
    logInfo(`Loaded model prices data from ${source}`)
    return state.data
  }
  catch (error) {
    state.error = error
    logWarn('Failed to load model prices data:', error)
    throw error
  }
  finally {
    state.isLoading = false
    // Cleared after failure too, so the next load tries again instead of getting the rejected
    // promise. The await above makes sure that load has stored the promise before this runs.
    loading = undefined
  }
}

async function load(): Promise<ModelPrices> {
  return state.isLoaded && state.data ? state.data : loading ??= loadPrices()
}

async function refresh(): Promise<boolean> {
  if (wasRefreshed || !hasAddress('assets'))
    return false
  // Set before the first await, so a second call during the refresh returns false at once, as do
  // calls after a failure.
  wasRefreshed = true
  try {
    const document = await refreshRemoteAsset({ name: PRICES_ASSET })
    if (!document)
      return false
    // Parsed before it is assigned: if parsing throws, the old prices stay.
    state.data = parsePrices(document)
    state.isLoaded = true
    logInfo('Model prices data refreshed with updates')
    return true
  }
  catch (error) {
    logWarn('Failed to refresh model prices data:', error)
    return false
  }
}

/** What models cost and can do, shared by everyone who asks. */
export function useModelPrices() {
  return {
    state: readonly(state),
    load,
    refresh,
    getData: () => state.data,
    // null covers both prices not loaded yet and a model they do not list.
    getModelPrice: (key: string): ModelPrice | null => state.data && Object.hasOwn(state.data, key) ? state.data[key]! : null,
  }
}
