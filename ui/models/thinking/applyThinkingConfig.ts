/*
 * Translates one vendor-neutral thinking effort into the provider options that each vendor's API
 * expects. A table picks a rule by vendor id; the rule gets the model, the effort and what is
 * known of its abilities, and returns a small options object, empty when there is nothing to say.
 * The entry point merges that object into the call parameters under the vendor's key, without
 * changing the parameters it was given. An effort that a rule has no word for is left out, so the
 * model's own default applies.
 */
import type { ThinkingConfig, ThinkingEffort } from '#ui/data/schema/modelInfo.ts'
import type { CallParams } from '../call/request/modelParams.ts'
import type { ReasoningEffort } from './supportedReasoningEfforts.ts'
import { providerOptionsKeyFor } from '../call/request/modelParams.ts'
import { resolveGeminiThinkingLevels } from './geminiThinkingLevels.ts'
import { leastOpenRouterEffort } from './openRouterEfforts.ts'
import { findCatalogueEfforts, resolveSupportedReasoningEfforts } from './supportedReasoningEfforts.ts'

interface ThinkingRequest {
  /** The vendor id, not the id of the provider's record. */
  descriptiveProviderId: string
  thinkingConfig?: ThinkingConfig | null
  params: CallParams
  modelId: string
  /** What the provider's model list says. */
  supportedReasoningEfforts?: readonly string[] | null
  /** Whether an Anthropic model can decide by itself how much to think. */
  supportsAdaptiveThinking?: boolean
}

interface Choice extends Omit<ThinkingRequest, 'params' | 'thinkingConfig'> {
  effort: ThinkingEffort
  display?: ThinkingConfig['thinkingDisplay']
}

type Options = Record<string, unknown>
/**
 * Partial on purpose: a missing effort reads as undefined, which the rules take as "send nothing".
 */
type ByEffort<T> = Partial<Record<ThinkingEffort, T>>

const OPENAI_EFFORTS: ByEffort<ReasoningEffort> = {
  'no-thinking': 'none',
  'minimal-thinking': 'minimal',
  'light-thinking': 'low',
  'moderate-thinking': 'medium',
  'deep-thinking': 'high',
  'very-deep-thinking': 'xhigh',
  'max-thinking': 'max',
}

function openAI({ descriptiveProviderId, modelId, supportedReasoningEfforts, effort }: Choice): Options {
  const supported = resolveSupportedReasoningEfforts(modelId, supportedReasoningEfforts)
  const wanted = OPENAI_EFFORTS[effort]
  // "max" is rare: without a word of the provider it is not sent.
  const isUsable = wanted && (supported ? supported.includes(wanted) : wanted !== 'max')
  // With storage off, OpenAI cannot look up earlier reasoning, so the encrypted form is requested
  // for sending back in later turns. The other vendors that share this rule get only the effort.
  return {
    ...isUsable ? { reasoningEffort: wanted } : {},
    ...descriptiveProviderId === 'openai' ? { reasoningSummary: 'auto', store: false, include: ['reasoning.encrypted_content'] } : {},
  }
}

/** LM Studio refuses efforts that its model list does not name. */
const lmStudio = (choice: Choice): Options => openAI({ ...choice, supportedReasoningEfforts: choice.supportedReasoningEfforts ?? [] })

/** The chat template of the model decides whether it thinks. */
const llamaCpp = ({ effort }: Choice): Options => effort === 'no-thinking' ? { chat_template_kwargs: { enable_thinking: false } } : {}

/**
 * For Gemini, -1 leaves the size of the budget to the model.
 */
const GEMINI_BUDGETS: ByEffort<number> = { 'light-thinking': 1600, 'moderate-thinking': 16000, 'deep-thinking': 24576, 'dynamic-thinking': -1 }
const GEMINI_LEVELS = { 'light-thinking': 'low', 'moderate-thinking': 'medium', 'deep-thinking': 'high' } as const

/**
 * Models with named levels get a level, older ones a token budget. Undefined means that no
 * thinking config is sent at all.
 */
function geminiThinking({ modelId, effort }: Choice): Options | undefined {
  const levels = resolveGeminiThinkingLevels(modelId)
  if (levels) {
    const { supportedThinkingLevels, minimumSupportedThinkingLevel: minimum } = levels
    if (effort === 'no-thinking')
      return minimum && { thinkingLevel: minimum }
    // A level the model lacks is dropped, not rounded. For gemini-3-pro-preview, which has low and
    // high, "moderate-thinking" maps to medium and so only asks for the thoughts, while
    // "deep-thinking" sends high.
    const level = effort === 'minimal-thinking' ? minimum : GEMINI_LEVELS[effort as keyof typeof GEMINI_LEVELS]
    return { includeThoughts: true, ...level && supportedThinkingLevels.includes(level) ? { thinkingLevel: level } : {} }
  }
  const isPro = modelId.includes('2.5-pro')
  if (effort === 'default-thinking' || (effort === 'no-thinking' && isPro))
    return { includeThoughts: true }
  // Only 2.5-flash-lite can stop thinking: under the other names newer models answer by now.
  if (effort === 'no-thinking')
    return modelId.includes('2.5-flash-lite') ? { thinkingBudget: 0 } : { thinkingLevel: 'low' }
  // The pro model has a higher ceiling: "deep-thinking" gives it 32768 tokens and other budget
  // models 24576. An effort without a budget, such as "max-thinking", ends as undefined.
  const budget = isPro && effort === 'deep-thinking' ? 32768 : GEMINI_BUDGETS[effort]
  return budget === undefined ? undefined : { includeThoughts: true, thinkingBudget: budget }
}

function gemini(choice: Choice): Options {
  const thinkingConfig = geminiThinking(choice)
  return thinkingConfig ? { thinkingConfig } : {}
}

const ADAPTIVE_EFFORTS: ByEffort<string> = {
  'minimal-thinking': 'low',
  'light-thinking': 'low',
  'moderate-thinking': 'medium',
  'deep-thinking': 'high',
  'very-deep-thinking': 'xhigh',
  'max-thinking': 'max',
}
const ANTHROPIC_BUDGETS: ByEffort<number> = { 'light-thinking': 1600, 'moderate-thinking': 16000, 'deep-thinking': 32000 }

/**
 * Yields undefined for an effort without a budget, so callers can test the result before adding
 * it.
 */
const budgetOf = (budgets: ByEffort<number>, effort: ThinkingEffort) => budgets[effort] && { type: 'enabled', budgetTokens: budgets[effort] }

/** For each of Anthropic's families, the x of the version 5.x from which on thinking cannot be switched off. */
const ALWAYS_THINKING_SINCE: Record<string, number> = { fable: 0, opus: 5 }
const OTHERS_SINCE = 6

export function alwaysThinks(modelId: string): boolean {
  // The minor version may have at most two digits, so a date is not mistaken for one:
  // "claude-opus-4-20250514" gives major 4 and minor 0. Names with the number before the family,
  // such as "claude-3-7-sonnet", do not match at all; major is then undefined, becomes NaN, and
  // both comparisons are false.
  const [, family = '', major, minor = 0] = /claude-([a-z]+)-(\d+)(?:[.-](\d{1,2}))?(?!\d)/.exec(modelId) ?? []
  // "claude-opus-5-5" reaches its family's 5 and gives true, while "claude-sonnet-5-5" stays below
  // the general 6 and gives false. The ?? matters because the 0 for one family is a real
  // threshold.
  return Number(major) > 5 || (Number(major) === 5 && Number(minor) >= (ALWAYS_THINKING_SINCE[family] ?? OTHERS_SINCE))
}

function anthropic({ modelId, effort, display, supportsAdaptiveThinking }: Choice): Options {
  // A model that cannot stop thinking gets the lowest effort in place of "disabled".
  if (effort === 'no-thinking')
    return alwaysThinks(modelId) ? { effort: 'low' } : { thinking: { type: 'disabled' } }
  // Unknown support is treated like no support, and the effort becomes a fixed token budget:
  // "deep-thinking" sends 32000, "max-thinking" has no entry and sends nothing.
  if (!supportsAdaptiveThinking) {
    const thinking = budgetOf(ANTHROPIC_BUDGETS, effort)
    return thinking ? { thinking } : {}
  }
  if (effort === 'default-thinking')
    return display ? { thinking: { type: 'adaptive', display } } : {}
  // Adaptive thinking takes no budget. The effort goes beside the thinking object, so
  // "max-thinking" gives type "adaptive" and effort "max".
  return {
    thinking: { type: 'adaptive', ...display ? { display } : {} },
    ...ADAPTIVE_EFFORTS[effort] ? { effort: ADAPTIVE_EFFORTS[effort] } : {},
  }
}

const BEDROCK_BUDGETS: ByEffort<number> = { 'light-thinking': 1600, 'moderate-thinking': 32000, 'deep-thinking': 64000 }

function bedrock({ modelId, effort }: Choice): Options {
  // Models other than Claude 3.7 get no reasoning config from this rule, whatever the effort.
  if (!modelId.includes('claude-3-7'))
    return {}
  const reasoningConfig = effort === 'no-thinking' ? { type: 'disabled' } : budgetOf(BEDROCK_BUDGETS, effort)
  return reasoningConfig ? { reasoningConfig } : {}
}

const OPEN_ROUTER_REASONING: ByEffort<Options> = {
  'no-thinking': { enabled: false },
  'exclude-thinking': { exclude: true },
  'light-thinking': { effort: 'low' },
  'moderate-thinking': { effort: 'medium' },
  'deep-thinking': { effort: 'high' },
}

function openRouter({ modelId, effort, supportedReasoningEfforts }: Choice): Options {
  // Some models cannot go without reasoning. For those, "no-thinking" asks for the least effort
  // they accept instead of switching reasoning off.
  const least = effort === 'no-thinking' && leastOpenRouterEffort(modelId, supportedReasoningEfforts)
  if (least)
    return { reasoning: { effort: least } }
  const reasoning = OPEN_ROUTER_REASONING[effort]
  // Copied so that callers never hold the object from the shared table.
  return reasoning ? { reasoning: { ...reasoning } } : {}
}

const DEEPSEEK_EFFORTS: ByEffort<string> = {
  'minimal-thinking': 'low',
  'light-thinking': 'low',
  'moderate-thinking': 'high',
  'deep-thinking': 'high',
  'very-deep-thinking': 'max',
  'max-thinking': 'max',
}

function deepSeek({ effort, supportedReasoningEfforts }: Choice): Options {
  if (effort === 'no-thinking' || effort === 'exclude-thinking')
    return { thinking: { type: 'disabled' } }
  const reasoningEffort = DEEPSEEK_EFFORTS[effort]
  // If the provider names its efforts and the mapped one is not among them, nothing is sent, not
  // even the switch that enables thinking.
  if (!reasoningEffort || (supportedReasoningEfforts && !supportedReasoningEfforts.includes(reasoningEffort)))
    return {}
  return { thinking: { type: 'enabled' }, reasoningEffort }
}

const GROQ_GPT_OSS_EFFORTS: ByEffort<string> = {
  'minimal-thinking': 'low',
  'light-thinking': 'low',
  'moderate-thinking': 'medium',
  'deep-thinking': 'high',
  'very-deep-thinking': 'high',
  'max-thinking': 'high',
}

function groq({ modelId, effort }: Choice): Options {
  if (effort === 'default-thinking')
    return {}
  // Qwen 3 is only switched on or off here: "light-thinking" and "deep-thinking" both send
  // "default".
  if (/qwen-?3/i.test(modelId))
    return { reasoningEffort: effort === 'no-thinking' ? 'none' : 'default' }
  const reasoningEffort = /gpt-oss/i.test(modelId) && GROQ_GPT_OSS_EFFORTS[effort]
  return reasoningEffort ? { reasoningEffort } : {}
}

function xai({ modelId, effort }: Choice): Options {
  // The effort is sent only if the catalogue lists it for this model. One without an OpenAI word
  // is undefined and matches nothing.
  const reasoningEffort = findCatalogueEfforts('xai', modelId).find(known => known === OPENAI_EFFORTS[effort])
  return reasoningEffort ? { reasoningEffort } : {}
}

const ollama = ({ effort }: Choice): Options => effort === 'no-thinking' ? { think: false } : {}

const RULES: Record<string, (choice: Choice) => Options> = {
  openai: openAI,
  azure: openAI,
  openaiCompatible: openAI,
  zivuCliProxy: openAI,
  vornHalyx: openAI,
  lmStudio,
  llamacpp: llamaCpp,
  googleGenerative: gemini,
  anthropic,
  vornLocal: ollama,
  ollamaRemote: ollama,
  vornRemote: ollama,
  vornPelloreProxy: ollama,
  amazonBedrock: bedrock,
  openRouter,
  deepseek: deepSeek,
  groq,
  xai,
}

/** The parameters with the user's one choice of thinking in the words of the vendor. */
export function applyThinkingConfig({ thinkingConfig, params, ...model }: ThinkingRequest): CallParams {
  const vendorId = model.descriptiveProviderId
  // Ids that begin with "zivuCliProxy-" share one rule, but the full id is still used below to
  // find the options key.
  const rule = RULES[vendorId.startsWith('zivuCliProxy-') ? 'zivuCliProxy' : vendorId]
  if (!rule)
    return params
  const options = rule({ ...model, effort: thinkingConfig?.thinkingEffort ?? 'default-thinking', display: thinkingConfig?.thinkingDisplay })
  if (Object.keys(options).length === 0)
    return { ...params }
  const key = providerOptionsKeyFor(vendorId)
  // Options already set for this vendor stay unless the rule sets the same name. With { user: 'a',
  // reasoningEffort: 'low' } and a rule that returns "high", user is kept and the effort becomes
  // "high". Entries of other vendors are untouched.
  return { ...params, providerOptions: { ...params.providerOptions, [key]: { ...params.providerOptions?.[key], ...options } } }
}
