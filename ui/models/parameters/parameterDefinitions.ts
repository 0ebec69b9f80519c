/*
 * Describes the adjustable parameters of a model call and decides which of them a given vendor's
 * model is offered. The definitions lie in groups; parametersOf picks groups by vendor, drops the
 * keys that the vendor ignores and returns them in two records. Limits and starting values may be
 * functions of the model, which resolvePerModel turns into plain values. The groups are also
 * merged into one record, whose keys are the reserved names.
 */
import type { ModelPrice } from '../usage/useModelPrices.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'
import { maxOutputTokensForClaudeModel } from './outputTokenLimits.ts'

/** What the limits of a parameter may depend on. */
export interface ParameterModel { modelId: string, modelMetadata?: ModelPrice, modelMaxContextSize?: number | null }

/**
 * A function here is worked out for each model; resolvePerModel must be applied before the value
 * is used.
 */
type PerModel<T> = T | ((model: ParameterModel) => T)

export interface ParameterDefinition {
  type: 'slider' | 'input' | 'select'
  min?: PerModel<number>
  max?: PerModel<number>
  step?: PerModel<number>
  /** A text's key; the limit that it names follows behind "|". */
  helperText?: PerModel<string>
  i18nKey?: string
  label?: string
  options?: () => { label: string, value: string | number }[]
  /** What the parameter begins with when it is switched on. */
  initial: PerModel<number | string>
}

/**
 * T is limited to numbers and texts, so a function can only be the per-model form. A limit that is
 * not set stays undefined.
 */
export function resolvePerModel<T extends number | string>(value: PerModel<T> | undefined, model: ParameterModel): T | undefined {
  return typeof value === 'function' ? value(model) : value
}

const LARGEST_REPLY = 128_000
const LARGEST_CONTEXT = 131_072

/**
 * The first limit found wins: the one for Claude ids, then the metadata, then the whole context
 * size, then 128,000.
 */
function maxOutputTokens({ modelId, modelMetadata, modelMaxContextSize }: ParameterModel): number {
  const known = Number(modelMetadata?.max_output_tokens)
  // Missing metadata becomes NaN and fails the comparison just as 0 does, so both move on to the
  // context size.
  return maxOutputTokensForClaudeModel(modelId) ?? (known > 0 ? known : undefined) ?? modelMaxContextSize ?? LARGEST_REPLY
}

/**
 * The name also forms both text keys: topP leads to modelParams.topP and modelParams.helpers.topP.
 */
function slider(name: string, min: number, max: number, step: number, initial: number): ParameterDefinition {
  return { type: 'slider', min, max, step, initial, i18nKey: `modelParams.${name}`, helperText: `modelParams.helpers.${name}` }
}

const common: Record<string, ParameterDefinition> = {
  temperature: slider('temperature', 0, 2, 0.1, 0.7),
  maxOutputTokens: {
    ...slider('maxOutputTokens', 1, 0, 1, 4096),
    max: maxOutputTokens,
    // Keeps the start within the limit: a model limited to 4096 begins at 4096, not 8192. This key
    // and max come after the spread, so they replace the 0 and 4096 given to slider.
    initial: model => Math.min(8192, maxOutputTokens(model)),
    helperText: model => `modelParams.helpers.maxOutputTokensLimit|${maxOutputTokens(model)}`,
  },
  contextMessagesCount: slider('contextMessagesCount', 0, 100, 1, 20),
}

const sampling: Record<string, ParameterDefinition> = {
  topP: slider('topP', 0, 1, 0.01, 0.9),
  topK: slider('topK', 1, 100, 1, 40),
  presencePenalty: slider('presencePenalty', -2, 2, 0.1, 0),
  frequencyPenalty: slider('frequencyPenalty', -2, 2, 0.1, 0),
}

const context: Record<string, ParameterDefinition> = {
  numCtx: {
    ...slider('numCtx', 0, LARGEST_CONTEXT, 1024, 8192),
    max: ({ modelMaxContextSize }) => modelMaxContextSize ?? LARGEST_CONTEXT,
    // A context of 4096 starts at 4096; a larger or unknown one starts at 8192.
    initial: ({ modelMaxContextSize }) => Math.min(8192, modelMaxContextSize ?? 8192),
  },
  truncationStrategy: {
    type: 'select',
    initial: 'truncate-middle',
    i18nKey: 'modelParams.truncationStrategy',
    helperText: 'modelParams.helpers.truncationStrategy',
    // Being a function, it translates the labels when the options are asked for, not when the
    // module loads.
    options: () => [
      { value: 'truncate-middle', label: t('modelParams.truncationOptions.middle') },
      { value: 'truncate-old', label: t('modelParams.truncationOptions.old') },
      { value: 'none', label: t('modelParams.truncationOptions.none') },
    ],
  },
}

const localSampling: Record<string, ParameterDefinition> = {
  repeatPenalty: slider('repeatPenalty', 0, 2, 0.05, 1.1),
  repeatLastN: slider('repeatLastN', -1, 512, 1, 64),
  minP: slider('minP', 0, 1, 0.01, 0.05),
  mirostat: {
    type: 'select',
    initial: 0,
    i18nKey: 'modelParams.mirostat',
    helperText: 'modelParams.helpers.mirostat',
    options: () => [
      { value: 0, label: t('modelParams.mirostatOptions.off') },
      { value: 1, label: t('modelParams.mirostatOptions.one') },
      { value: 2, label: t('modelParams.mirostatOptions.two') },
    ],
  },
  mirostatTau: slider('mirostatTau', 0, 10, 0.1, 5),
  mirostatEta: slider('mirostatEta', 0, 1, 0.01, 0.1),
}

const ollama: Record<string, ParameterDefinition> = {
  numGpu: slider('numGpu', 0, 128, 1, 32),
  numThread: slider('numThread', 1, 64, 1, 8),
}

/**
 * A new group has to be added here too, or findKeyProblem would let a custom parameter take one of
 * its names.
 */
const all = { ...common, ...context, ...sampling, ...localSampling, ...ollama }

/** No parameter of the user's own may take one of these names. */
export const isBuiltInParameter = (key: string): boolean => Object.hasOwn(all, key)

/** What vendors refuse, or their adapters leave out. */
const PENALTIES = ['presencePenalty', 'frequencyPenalty']
/**
 * A vendor without an entry has nothing left out.
 */
const IGNORED: Record<string, string[]> = {
  openai: ['topK', ...PENALTIES],
  azure: ['topK'],
  groq: ['topK'],
  deepseek: ['topK', ...PENALTIES],
  anthropic: PENALTIES,
  amazonBedrock: PENALTIES,
  xai: PENALTIES,
}

function ignoredBy(vendorId: string | undefined, modelId: string): string[] {
  // From version 3.6 on, Gemini ignores these.
  return vendorId === 'googleGenerative' && /gemini-(?:3\.[6-9]|[4-9])/.test(modelId) ? ['temperature', 'topP', 'topK'] : IGNORED[vendorId ?? ''] ?? []
}

/** The parameters that a vendor's model heeds: those always in sight, and the rest. */
export function parametersOf(
  vendorId: string | undefined,
  modelId = '',
): { common: Record<string, ParameterDefinition>, others: Record<string, ParameterDefinition> } {
  const isLlamaCpp = vendorId === 'llamacpp'
  const isOllama = isOllamaCompatibleProvider(vendorId)
  // The cast vouches that both keys exist, so the compiler would not notice if one were removed
  // from context.
  const { numCtx, truncationStrategy } = context as { numCtx: ParameterDefinition, truncationStrategy: ParameterDefinition }
  const ignored = ignoredBy(vendorId, modelId)
  // Works on the key alone and builds a new record. The context, local and Ollama groups are added
  // below without passing through it.
  const heeded = (parameters: Record<string, ParameterDefinition>) => Object.fromEntries(Object.entries(parameters).filter(([key]) => !ignored.includes(key)))
  // Spreading false adds nothing, so a group appears only where its condition holds. For llamacpp,
  // numCtx is copied to start at 0, which leaves the shared definition as it is.
  return {
    common: { ...heeded(common), ...(isOllama && { numCtx }), ...(isLlamaCpp && { numCtx: { ...numCtx, initial: 0 } }) },
    others: { truncationStrategy, ...heeded(sampling), ...((isLlamaCpp || isOllama) && localSampling), ...(isOllama && ollama) },
  }
}
