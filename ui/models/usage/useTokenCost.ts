import type { TokenUsage } from '#ui/data/schema/messageRecords.ts'
import type { TokenPrice } from './priceLists.ts'
import { logInfo, logNotice, logWarn } from '#ui/core/log/log.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'
import { arePriceListsLoaded, findListPrice } from './priceLists.ts'
import { useModelPrices } from './useModelPrices.ts'

/** What stands before a vendor's models in the prices. */
const PRICE_KEY_PREFIXES: Record<string, string> = {
  openRouter: 'openrouter/',
  googleGenerative: 'gemini/',
  azure: 'azure/',
  groq: 'groq/',
  xai: 'xai/',
  deepseek: 'deepseek/',
}

/** Under which name the prices list a vendor's model. */
export const priceKeyOf = (vendorId: string, modelId: string): string => `${PRICE_KEY_PREFIXES[vendorId] ?? ''}${modelId}`

interface TokenCostRequest extends Omit<TokenUsage, 'totalTokens'> {
  /** The vendor's id. */
  providerType: string
  modelId: string
  /** Vendors may answer with a dated version of the model that was asked for. */
  modelIdInResponse?: string
  /** When the model was asked, if not now. */
  at?: Date
}

/** All 0 means that the cost is not known, and none is shown. */
export interface TokenCost { inputCostInUSD: number, outputCostInUSD: number, totalCostInUSD: number }

const FREE: TokenCost = { inputCostInUSD: 0, outputCostInUSD: 0, totalCostInUSD: 0 }

export function useTokenCost() {
  const prices = useModelPrices()

  /** Newer prices count before those that the program brought along. */
  function findPrice(providerType: string, modelId: string | undefined, promptTokens: number, at?: Date): TokenPrice | undefined {
    if (!modelId)
      return undefined
    const current = prices.getModelPrice(priceKeyOf(providerType, modelId))
    return current
      ? {
          input: current.input_cost_per_token ?? 0,
          output: current.output_cost_per_token ?? 0,
          cacheRead: current.cache_read_input_token_cost,
          cacheWrite: current.cache_creation_input_token_cost,
          picture: current.output_cost_per_image_token,
        }
      : findListPrice(providerType, modelId, promptTokens, at)
  }

  function calculateCostFromTokens({ providerType, modelId, modelIdInResponse, at, ...usage }: TokenCostRequest): TokenCost {
    const { promptTokens, completionTokens, cacheReadInputTokens = 0, cacheCreationInputTokens = 0, keptForHourTokens = 0, pictureTokens = 0 } = usage
    if (isOllamaCompatibleProvider(providerType)) {
      logNotice(`Ignoring token cost calculation for provider ${providerType}. Provider not supported.`)
      return { ...FREE }
    }
    if (!prices.getData() && !arePriceListsLoaded()) {
      logWarn('Model prices data not loaded yet, cannot calculate cost')
      return { ...FREE }
    }
    logInfo(`Calculating token cost for model ${modelId} from ${providerType}`)
    // The prices do not list every dated version that a vendor answers with.
    const price = (providerType === 'openRouter' ? undefined : findPrice(providerType, modelIdInResponse, promptTokens, at))
      ?? findPrice(providerType, modelId, promptTokens, at)
    if (!price?.input || !price.output)
      return { ...FREE }
    const { input, output, cacheRead = input, cacheWrite = input, picture = output } = price
    const newTokens = Math.max(0, promptTokens - cacheReadInputTokens - cacheCreationInputTokens)
    const inputCostInUSD = newTokens * input + cacheReadInputTokens * cacheRead + (cacheCreationInputTokens - keptForHourTokens) * cacheWrite
      + keptForHourTokens * 2 * input
    const outputCostInUSD = (completionTokens - pictureTokens) * output + pictureTokens * picture
    return { inputCostInUSD, outputCostInUSD, totalCostInUSD: inputCostInUSD + outputCostInUSD }
  }

  return { calculateCostFromTokens }
}
