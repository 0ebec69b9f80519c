import { logInfo, logNotice, logWarn } from '#ui/core/log/log.ts'
import { useModelPrices } from '../assets/useModelPrices.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'

/** What stands before a vendor's models in the prices. */
const PRICE_KEY_PREFIXES: Record<string, string> = {
  openRouter: 'openrouter/',
  googleGenerative: 'gemini/',
  azure: 'azure/',
  groq: 'groq/',
  xai: 'xai/',
  deepseek: 'deepseek/',
}

interface TokenCostRequest {
  /** The vendor's id. */
  providerType: string
  modelId: string
  /** Vendors may answer with a dated version of the model that was asked for. */
  modelIdInResponse?: string
  promptTokens: number
  completionTokens: number
}

export interface TokenCost { inputCostInUSD: number, outputCostInUSD: number, totalCostInUSD: number }

const FREE: TokenCost = { inputCostInUSD: 0, outputCostInUSD: 0, totalCostInUSD: 0 }

export function useTokenCost() {
  const prices = useModelPrices()

  function calculateCostFromTokens({ providerType, modelId, modelIdInResponse, promptTokens, completionTokens }: TokenCostRequest): TokenCost {
    if (isOllamaCompatibleProvider(providerType)) {
      logNotice(`Ignoring token cost calculation for provider ${providerType}. Provider not supported.`)
      return { ...FREE }
    }
    if (!prices.getData()) {
      logWarn('Model prices data not loaded yet, cannot calculate cost')
      return { ...FREE }
    }
    logInfo(`Calculating token cost for model ${modelId} from ${providerType}`)
    const priceOf = (id: string | undefined) => id ? prices.getModelPrice(`${PRICE_KEY_PREFIXES[providerType] ?? ''}${id}`) : null
    // The prices do not list every dated version that a vendor answers with.
    const price = (providerType === 'openRouter' ? null : priceOf(modelIdInResponse)) ?? priceOf(modelId)
    if (!price?.input_cost_per_token || !price.output_cost_per_token)
      return { ...FREE }
    const inputCostInUSD = promptTokens * price.input_cost_per_token
    const outputCostInUSD = completionTokens * price.output_cost_per_token
    return { inputCostInUSD, outputCostInUSD, totalCostInUSD: inputCostInUSD + outputCostInUSD }
  }

  return { calculateCostFromTokens, ensureModelPricesLoaded: prices.ensureLoaded }
}
