/*
 * Turns the catalogue of models and the price list into entries that can be compared on scales
 * from 0 to 100. A first pass reads strengths and capabilities and drops remote models without a
 * price; a second one scales limits and costs against the largest values among those that remain.
 * The scaled numbers therefore belong to one list only: adding a dearer model raises the cost
 * scores of the others.
 */
import type { ModelStrengths } from '#registries/modelStrengths.ts'
import type { ModelPrice, ModelPrices } from '#ui/models/usage/useModelPrices.ts'
import type { Measure } from './strengths.ts'
import { modelStrengths, STRENGTHS } from '#registries/modelStrengths.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { findOllamaModelDetailsFromRegistry } from '#ui/models/discovery/modelCatalogue.ts'
import { priceKeyOf } from '#ui/models/usage/useTokenCost.ts'
import { readMatchmakerPrices } from './matchmakerPrices.ts'
import { MEASURES } from './strengths.ts'

export interface MatchmakerModel {
  /** The model's name, which also identifies it. */
  model: string
  provider: string
  type: 'local' | 'remote'
  /** From 0 to 100. */
  strengths: Record<string, number>
  capabilities: string[]
  /** None for local models; what is not known is left out. */
  extras: Partial<Record<Measure, { actual: number, normalized: number }>>
}

const PRICE_FIELDS: Record<Measure, string> = {
  mit: 'max_input_tokens',
  mot: 'max_output_tokens',
  ics: 'input_cost_per_token',
  ocs: 'output_cost_per_token',
}

const CAPABILITIES: [flag: string, label: string][] = [
  ['supports_function_calling', 'Function Calling'],
  ['supports_tool_choice', 'Tools Calling'],
  ['supports_prompt_caching', 'Prompt Caching'],
  ['supports_vision', 'Vision'],
  ['supports_response_schema', 'Response Schema'],
  ['supports_system_messages', 'System Messages'],
  ['supports_audio_input', 'Audio Input'],
  ['supports_audio_output', 'Audio Output'],
]

/**
 * Matches numbers to strengths by position alone, so reordering `STRENGTHS` without the catalogue
 * would shift every value to another strength.
 */
const readStrengths = (numbers: string) => Object.fromEntries(numbers.split(' ').map((value, index) => [STRENGTHS[index]!, Number(value)]))

function localCapabilities(name: string): string[] {
  // A model without a known purpose is still listed with 'Text'.
  const { purpose = {} } = findOllamaModelDetailsFromRegistry(name)
  return [...purpose.tools ? ['Function Calling'] : [], ...purpose.vision ? ['Vision'] : [], 'Text']
}

/**
 * Only a true boolean counts; a missing flag or the text 'true' adds no label.
 */
const remoteCapabilities = (price: ModelPrice): string[] => ['Text', ...CAPABILITIES.filter(([flag]) => price[flag] === true).map(([, label]) => label)]

/** Nothing for what the prices do not tell, or not as a number. */
function readMeasure(price: ModelPrice | undefined, measure: Measure): number | undefined {
  const value = price?.[PRICE_FIELDS[measure]]
  // Keeps 0, which is a real price, and drops negative numbers and NaN, for which the comparison
  // is false.
  return typeof value === 'number' && value >= 0 ? value : undefined
}

/** The largest input and output count 100, and so does a model that costs nothing. */
function normalize(measure: Measure, actual: number, maximum: number): number {
  // A maximum of 0 means that nobody has more than 0, and dividing would give NaN. Costs are
  // turned round: 1 against a maximum of 4 is 25, thus a score of 75.
  const share = maximum > 0 ? actual / maximum * 100 : 0
  return measure === 'ics' || measure === 'ocs' ? 100 - share : share
}

/** The models that can be compared now. A remote one needs an entry in the prices. */
export function buildMatchmakerModelList(prices: ModelPrices = readMatchmakerPrices(), catalogue: ModelStrengths[] = modelStrengths): MatchmakerModel[] {
  const found = catalogue.flatMap(({ model, provider, strengths, remote, local }): (Omit<MatchmakerModel, 'extras'> & { price?: ModelPrice })[] => {
    const common = { model, provider, strengths: readStrengths(strengths) }
    // Whatever has no remote part counts as local and gets no price, which later leaves its extras
    // empty.
    if (!remote)
      return [{ ...common, type: 'local', capabilities: localCapabilities(local) }]
    const price = prices[priceKeyOf(remote.vendorId, remote.id)]
    if (!price)
      logWarn(`No priceAndContextWindow found for model ${model}`)
    // An empty array makes `flatMap` skip the model, so it also has no part in the maxima.
    return price ? [{ ...common, type: 'remote', capabilities: remoteCapabilities(price), price }] : []
  })
  // The leading 0 covers an empty list, for which `Math.max` would give -Infinity.
  const maximumOf = (measure: Measure) => Math.max(0, ...found.map(({ price }) => readMeasure(price, measure) ?? 0))
  const maxima = MEASURES.map(measure => [measure, maximumOf(measure)] as const)
  // Taking `price` out here keeps the raw price entry from reaching the result.
  return found.map(({ price, ...model }) => ({
    ...model,
    extras: Object.fromEntries(maxima.flatMap(([measure, maximum]) => {
      const actual = readMeasure(price, measure)
      return actual === undefined ? [] : [[measure, { actual, normalized: normalize(measure, actual, maximum) }]]
    })),
  }))
}
