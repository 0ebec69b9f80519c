import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'

/** The parameters of one call; the vendor's own options lie under their key in `providerOptions`. */
export interface CallParams extends Record<string, unknown> {
  providerOptions?: Record<string, Record<string, unknown>>
}

/** Other spellings that people and other programs use, as they come in pasted JSON. */
const OTHER_NAMES: Record<string, string> = {
  maxTokens: 'maxOutputTokens',
  max_tokens: 'maxOutputTokens',
  max_completion_tokens: 'maxOutputTokens',
  max_output_tokens: 'maxOutputTokens',
  top_p: 'topP',
  top_k: 'topK',
  presence_penalty: 'presencePenalty',
  frequency_penalty: 'frequencyPenalty',
  num_ctx: 'numCtx',
  stop: 'stopSequences',
}

const NUMBERS = new Set([
  'maxOutputTokens',
  'temperature',
  'topP',
  'topK',
  'presencePenalty',
  'frequencyPenalty',
  'seed',
  'numCtx',
  'thinkingBudget',
  'maxRetries',
])
const WHOLE_NUMBERS = new Set(['maxOutputTokens', 'topK', 'seed', 'numCtx', 'maxRetries'])

function normalizeValue(name: string, value: unknown): unknown {
  if (value === null || value === '')
    return undefined
  if (name === 'stopSequences') {
    const stops = [value].flat().filter(stop => typeof stop === 'string' && stop !== '')
    return stops.length > 0 ? stops : undefined
  }
  if (!NUMBERS.has(name))
    return value
  const number = Number(value)
  if (!Number.isFinite(number) || (name === 'maxOutputTokens' && number < 1))
    return undefined
  return WHOLE_NUMBERS.has(name) ? Math.round(number) : number
}

/** The parameters of a call under the client library's names, without those that have no usable value. */
export function normalizeModelParams(params: Record<string, unknown> = {}): Record<string, unknown> {
  const normalized: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(params)) {
    const name = OTHER_NAMES[key] ?? key
    const usable = normalizeValue(name, value)
    // Our own name wins over other spellings.
    if (usable !== undefined && (name === key || !(name in params)))
      normalized[name] = usable
  }
  return normalized
}

/** For answers that replace the text that the model reads: these must fail rather than rest on a part of it. */
export function readingAll(modelInfo: ModelInfo): ModelInfo {
  return {
    ...modelInfo,
    advancedModelParams: { ...modelInfo.advancedModelParams, truncationStrategy: 'none' },
  }
}

/** Saved provider options are a record, its JSON text, or nothing. */
export function parseProviderOptions(saved: unknown): Record<string, unknown> | undefined {
  if (typeof saved === 'string') {
    try {
      return parseProviderOptions(JSON.parse(saved))
    }
    catch {
      return undefined
    }
  }
  return typeof saved === 'object' && saved !== null && !Array.isArray(saved) ? saved as Record<string, unknown> : undefined
}

const OPTION_KEYS: Record<string, string> = {
  anthropic: 'anthropic',
  googleGenerative: 'google',
  amazonBedrock: 'bedrock',
  openRouter: 'openrouter',
  deepseek: 'deepseek',
  groq: 'groq',
  xai: 'xai',
  vornLocal: 'ollama',
  ollamaRemote: 'ollama',
  vornRemote: 'ollama',
  vornPelloreProxy: 'ollama',
}

/** Where the client library's adapter for a vendor looks for its options; everything that speaks OpenAI's protocol shares one key. */
export const providerOptionsKeyFor = (vendorId: string): string => OPTION_KEYS[vendorId] ?? 'openai'
