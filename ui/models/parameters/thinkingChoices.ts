import type { ThinkingEffort } from '#ui/data/schema/modelInfo.ts'
import type { ReasoningEffort } from '../thinking/supportedReasoningEfforts.ts'
import { isOllamaCompatibleProvider, isZivuCliProxyProvider } from '../providers/providerKinds.ts'
import { alwaysThinks } from '../thinking/applyThinkingConfig.ts'
import { resolveGeminiThinkingLevels } from '../thinking/geminiThinkingLevels.ts'
import { findCatalogueEfforts, resolveSupportedReasoningEfforts } from '../thinking/supportedReasoningEfforts.ts'

interface ThinkingModel {
  vendorId: string
  modelId: string
  /** What the provider says about the model. */
  advertisedEfforts?: string[]
  /** The model decides by itself how much to think. */
  isAdaptive?: boolean
}

const BY_EFFORT: Record<ReasoningEffort, ThinkingEffort> = {
  none: 'no-thinking',
  minimal: 'minimal-thinking',
  low: 'light-thinking',
  medium: 'moderate-thinking',
  high: 'deep-thinking',
  xhigh: 'very-deep-thinking',
  max: 'max-thinking',
}
/**
 * groqChoices returns this very array, so callers must not change it; thinkingChoices spreads it
 * into a new one.
 */
const GRADES: ThinkingEffort[] = ['light-thinking', 'moderate-thinking', 'deep-thinking']

function openAIChoices({ vendorId, modelId, advertisedEfforts }: ThinkingModel): ThinkingEffort[] {
  const efforts = resolveSupportedReasoningEfforts(modelId, advertisedEfforts)
  // An empty list also counts as an answer and gives no efforts. Only when there is no list do the
  // vendor's usual grades below apply.
  if (efforts)
    return efforts.map(effort => BY_EFFORT[effort])
  return vendorId === 'openai' ? ['no-thinking', 'minimal-thinking', ...GRADES, 'very-deep-thinking'] : ['no-thinking', ...GRADES]
}

function geminiChoices({ modelId }: ThinkingModel): ThinkingEffort[] {
  // Models with named levels offer just those, from weakest to strongest; the others get the
  // grades and a dynamic choice.
  const levels = resolveGeminiThinkingLevels(modelId)
  if (levels)
    return (['minimal', 'low', 'medium', 'high'] as const).filter(level => levels.supportedThinkingLevels.includes(level)).map(level => BY_EFFORT[level])
  // 2.5-pro is not offered the choice of no thinking, whereas gemini-2.5-flash is.
  return [...(modelId.includes('2.5-pro') ? [] : ['no-thinking'] as const), ...GRADES, 'dynamic-thinking']
}

function groqChoices({ modelId }: ThinkingModel): ThinkingEffort[] {
  if (/gpt-oss/i.test(modelId))
    return GRADES
  return /qwen-?3/i.test(modelId) ? ['no-thinking'] : []
}

/**
 * Only a list that names efforts but not "none" shows that thinking cannot be turned off: ['high',
 * 'low'] gives true, an empty or missing list false.
 */
function mustThink({ vendorId, advertisedEfforts }: ThinkingModel) {
  return vendorId === 'openRouter' && Boolean(advertisedEfforts?.length) && !advertisedEfforts!.includes('none')
}

/** The efforts that reach the model of a vendor; "default" stands at the end unless said otherwise. */
export function thinkingChoices(model: ThinkingModel): ThinkingEffort[] {
  const { vendorId, modelId, advertisedEfforts, isAdaptive } = model
  if (vendorId === 'openRouter')
    return [...mustThink(model) ? [] : ['no-thinking'] as const, ...GRADES, 'default-thinking', 'exclude-thinking']
  if (vendorId === 'llamacpp')
    return ['default-thinking', 'no-thinking']

  /** For other vendors there is no choice. */
  let choices: ThinkingEffort[] = []
  if (['openai', 'azure', 'openaiCompatible', 'vornHalyx'].includes(vendorId) || isZivuCliProxyProvider(vendorId)) {
    choices = openAIChoices(model)
  }
  // LM Studio refuses efforts that its model list does not name.
  else if (vendorId === 'lmStudio') {
    // A missing list becomes an empty one, so that openAIChoices does not treat it as unknown and
    // offer its usual grades.
    choices = openAIChoices({ ...model, advertisedEfforts: advertisedEfforts ?? [] })
  }
  else if (isOllamaCompatibleProvider(vendorId)) {
    // gpt-oss thinks whatever it is told.
    choices = /gpt-oss/i.test(modelId) ? [] : ['no-thinking']
  }
  else if (vendorId === 'amazonBedrock') {
    choices = modelId.includes('claude-3-7') ? ['no-thinking', ...GRADES] : []
  }
  else if (vendorId === 'googleGenerative') {
    choices = geminiChoices(model)
  }
  else if (vendorId === 'anthropic') {
    choices = [...(alwaysThinks(modelId) ? [] : ['no-thinking'] as const), ...GRADES, ...(isAdaptive ? ['very-deep-thinking'] as const : [])]
  }
  else if (vendorId === 'deepseek') {
    // The filter keeps the provider's order and drops names outside these three. The fallback
    // serves only a missing list, so an empty one leaves just no-thinking and the default.
    const efforts = (advertisedEfforts ?? ['low', 'high', 'max']).filter(effort => ['low', 'high', 'max'].includes(effort))
    choices = ['no-thinking', ...efforts.map(effort => BY_EFFORT[effort as ReasoningEffort])]
  }
  else if (vendorId === 'groq') {
    choices = groqChoices(model)
  }
  else if (vendorId === 'xai') {
    choices = findCatalogueEfforts(vendorId, modelId).map(effort => BY_EFFORT[effort])
  }
  return [...choices, 'default-thinking']
}

/** What stands in for an effort that the model does not offer. */
export function replaceThinkingEffort(effort: ThinkingEffort | undefined, choices: ThinkingEffort[], model: ThinkingModel): ThinkingEffort {
  // Does not look whether the effort is among the choices, so call it only for one that is
  // missing: deep-thinking would come back as the default even where it is offered.
  const { vendorId, modelId } = model
  if (effort === 'no-thinking' && mustThink(model))
    return 'light-thinking'
  // The last choice serves lists without a default; the list must not be empty, or there would be
  // nothing to return.
  const fallback = choices.includes('default-thinking') ? 'default-thinking' : choices.at(-1)!
  const least = vendorId === 'googleGenerative' && (effort === 'no-thinking' || effort === 'minimal-thinking')
    ? resolveGeminiThinkingLevels(modelId)?.minimumSupportedThinkingLevel
    : undefined
  // The lowest level is used only if the list offers it. For gemini-3.1-pro that level is low, so
  // no-thinking becomes light-thinking.
  return least && choices.includes(BY_EFFORT[least]) ? BY_EFFORT[least] : fallback
}
