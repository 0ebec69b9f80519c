import type { PriceLine, PriceStep } from '#registries/modelPrices.ts'

/** US dollars for a token. */
export interface TokenPrice { input: number, output: number, cacheRead?: number, cacheWrite?: number, picture?: number }

/** The price lists that count for a vendor: the first that knows the model is taken. */
const LISTS: Record<string, string[]> = {
  openai: ['openai'],
  azure: ['azure', 'openai', 'anthropic', 'deepseek', 'x-ai'],
  anthropic: ['anthropic'],
  googleGenerative: ['google'],
  amazonBedrock: ['aws'],
  openRouter: ['openrouter'],
  deepseek: ['deepseek'],
  groq: ['groq'],
  xai: ['x-ai'],
}

let lists: Record<string, Record<string, PriceLine>> | undefined

/** Loaded late: the lists are large, and not needed before the first reply. */
export async function loadPriceLists(): Promise<void> {
  lists ??= (await import('#registries/modelPrices.ts')).modelPrices
}

export const arePriceListsLoaded = (): boolean => lists !== undefined

function findLine(list: Record<string, PriceLine>, modelId: string): PriceLine | undefined {
  return Object.hasOwn(list, modelId)
    ? list[modelId]
    : Object.values(list).find(([pattern]) => typeof pattern === 'string' && new RegExp(pattern, 'i').test(modelId))
}

const isStep = (part: PriceLine[number]): part is PriceStep => typeof part === 'object' && part !== null

/** The prices that count at a given time for a prompt of this length. */
function amountsOf(line: PriceLine, promptTokens: number, at: Date): PriceLine {
  const [day = '', time = ''] = at.toISOString().split('T')
  const step = line.filter(isStep).findLast(({ from = '', between: [start, end] = ['', '~'], above = 0 }) =>
    from <= day && start <= time && time < end && promptTokens >= above,
  )
  return step?.amounts ?? line.filter(part => !isStep(part) && typeof part !== 'string')
}

/** What a vendor takes for a model; nothing when that is not known. */
export function findListPrice(vendorId: string, modelId: string, promptTokens = 0, at = new Date()): TokenPrice | undefined {
  const line = LISTS[vendorId]?.map(name => findLine(lists?.[name] ?? {}, modelId)).find(found => found !== undefined)
  if (!line)
    return undefined
  const [input, output, cacheRead, cacheWrite, picture] = amountsOf(line, promptTokens, at).map(price => price === null ? undefined : Number(price) / 1e6)
  return { input: input ?? 0, output: output ?? 0, cacheRead, cacheWrite, picture }
}
