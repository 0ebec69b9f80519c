import { modelCatalogue } from '#registries/modelCatalogue.ts'

/** How much a model may think, as vendors and model lists call it, from least to most. */
export const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const

export type ReasoningEffort = typeof REASONING_EFFORTS[number]

const effortsIn = (text: string) => REASONING_EFFORTS.filter(effort => text.split(' ').includes(effort))

/** By model name; a version or date may follow the name. */
const EFFORTS_BY_MODEL: Record<string, ReasoningEffort[]> = {
  ...Object.fromEntries(modelCatalogue.openai!.flatMap(({ id, efforts }) => efforts ? [[id, effortsIn(efforts)]] : [])),
  'gpt-oss': ['low', 'medium', 'high'],
}

const LONGEST_FIRST = Object.keys(EFFORTS_BY_MODEL).sort((one, other) => other.length - one.length)

/** "-2025-08-07", "-20b", "-latest", "-preview": the same model; any other suffix may be a model of its own. */
const VERSION_SUFFIX = /^-(?:\d[\w.-]*|latest|preview)$/

const lastSegmentOf = (modelId: string) => modelId.trim().toLowerCase().split('/').at(-1)!

/** The efforts that a model takes; nothing when that is not known. What its provider says counts before what we know. */
export function resolveSupportedReasoningEfforts(modelId: string, advertised?: readonly string[] | null): ReasoningEffort[] | undefined {
  if (advertised) {
    const named = new Set(advertised.map(effort => effort.trim().toLowerCase()))
    return REASONING_EFFORTS.filter(effort => named.has(effort))
  }
  const name = lastSegmentOf(modelId)
  const known = LONGEST_FIRST.find(key => name === key || (name.startsWith(key) && VERSION_SUFFIX.test(name.slice(key.length))))
  return known ? [...EFFORTS_BY_MODEL[known]!] : undefined
}

/** The efforts that a vendor's own catalogue names for one of its models. */
export function findCatalogueEfforts(vendorId: string, modelId: string): ReasoningEffort[] {
  const name = lastSegmentOf(modelId)
  return effortsIn(modelCatalogue[vendorId]?.find(({ id }) => id === name)?.efforts ?? '')
}
