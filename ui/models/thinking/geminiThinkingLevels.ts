import { findCatalogueEfforts } from './supportedReasoningEfforts.ts'

const LEVELS: string[] = ['minimal', 'low', 'medium', 'high']
type GeminiThinkingLevel = 'minimal' | 'low' | 'medium' | 'high'

interface GeminiThinkingLevels {
  supportedThinkingLevels: GeminiThinkingLevel[]
  minimumSupportedThinkingLevel?: GeminiThinkingLevel
}

/** The first family that matches counts; a family that is only out as a preview needs that word in the name. */
const FAMILIES: { names: string[], previewOnly?: string[], levels: GeminiThinkingLevel[] }[] = [
  { names: ['gemini-3.1-flash-lite-image'], levels: ['minimal', 'high'] },
  {
    names: ['gemini-3.1-flash-lite', 'gemini-3.5-flash-lite', 'gemini-3.5-flash', 'gemini-3.6-flash'],
    previewOnly: ['gemini-3-flash'],
    levels: ['minimal', 'low', 'medium', 'high'],
  },
  { names: ['gemini-3.1-pro', 'gemini-3.7-flash', 'gemini-3.8-flash'], levels: ['low', 'medium', 'high'] },
  { names: [], previewOnly: ['gemini-3-pro'], levels: ['low', 'high'] },
]

const belongsTo = (name: string, family: string) => name === family || name.startsWith(`${family}-`)

/** The thinking levels of a model from generation 3 on; nothing for older ones, which think by budget. */
export function resolveGeminiThinkingLevels(modelId: string): GeminiThinkingLevels | undefined {
  const name = modelId.toLowerCase().split('/').at(-1)!
  const generation = Number(/^gemini-(\d+)(?:[.-]|$)/.exec(name)?.[1])
  if (!(generation >= 3))
    return undefined
  const family = generation === 3 && FAMILIES.find(({ names, previewOnly = [] }) =>
    names.some(known => belongsTo(name, known)) || (name.includes('preview') && previewOnly.some(known => belongsTo(name, known))))
  const levels = family
    ? family.levels
    : findCatalogueEfforts('googleGenerative', name).filter((effort): effort is GeminiThinkingLevel => LEVELS.includes(effort))
  return { supportedThinkingLevels: [...levels], ...levels[0] ? { minimumSupportedThinkingLevel: levels[0] } : {} }
}
