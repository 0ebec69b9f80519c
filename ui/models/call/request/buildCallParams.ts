/*
 * Turns a model's saved settings into the parameters of one call. Plain and advanced parameters
 * are merged and normalized first; thinking options, picture output, the user's provider options
 * and a thinking budget or effort follow, and rules for single vendors come last. Each step that
 * applies puts a new object into `params`, and the vendor's options gather in `providerOptions`
 * under the key that its adapter reads. The registry entry of the model decides whether thinking
 * and picture output apply.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider } from '../../providers/languageModelProvider.ts'
import type { CallParams } from './modelParams.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { fetchAnthropicAdaptiveThinkingSupport } from '../../thinking/anthropicAdaptiveThinking.ts'
import { applyThinkingConfig } from '../../thinking/applyThinkingConfig.ts'
import { adjustServerParams } from './adjustServerParams.ts'
import { normalizeModelParams, parseProviderOptions, providerOptionsKeyFor } from './modelParams.ts'

type OptionRecord = Record<string, unknown>

/**
 * The merge comes before normalizing, so an advanced value replaces a plain one of the same
 * spelling even when it is empty: `topP: ''` over `topP: 0.9` sends no `topP`.
 */
export function mergeModelParams({ modelParams, advancedModelParams }: ModelInfo): OptionRecord {
  return normalizeModelParams({ ...modelParams, ...advancedModelParams })
}

export const findRegistryModel = (provider: LanguageModelProvider, modelId: string) => provider.models.find(({ id }) => id === modelId)

async function supportsAdaptiveThinking({ metadata }: LanguageModelProvider, modelId: string): Promise<boolean | undefined> {
  if (metadata.providerId !== 'anthropic')
    return undefined
  const { substituteEnvVars } = useEnvironmentsStore()
  return fetchAnthropicAdaptiveThinkingSupport({
    modelId,
    credentials: { apiKey: substituteEnvVars(metadata.credentials?.apiKey ?? undefined) },
    extras: { inferenceEndpoint: substituteEnvVars(metadata.extras?.inferenceEndpoint as string | undefined) },
  })
}

/** Options saved without a vendor's key belong to the vendor that is called. */
function mergeSavedOptions(current: CallParams['providerOptions'], saved: OptionRecord, key: string): CallParams['providerOptions'] {
  const own = parseProviderOptions(saved[key])
  // `[key]` comes last because `saved[key]` may be JSON text, which the spread before it would
  // leave in place of the record. The join is one level deep: a saved `plugins` joins an existing
  // `reasoning`, but a saved `reasoning` would replace it whole.
  return own
    ? { ...current, ...saved as Record<string, OptionRecord>, [key]: { ...current?.[key], ...own } }
    : { ...current, [key]: { ...current?.[key], ...saved } }
}

const ENCRYPTED_REASONING = 'reasoning.encrypted_content'

/** These models never reason, and the provider refuses a request for their reasoning. */
const WITHOUT_REASONING = /^(?:ft:)?(?:gpt-[34]|chatgpt-4o)/i

/** A tool step sends the reasoning before it back, which the provider hands out only in this form. */
function keepReasoningForToolSteps(params: CallParams, modelId: string): CallParams {
  const { openai = {} } = params.providerOptions ?? {}
  const include = Array.isArray(openai.include) ? openai.include : []
  // True also for models that must not be asked: `gpt-4.1` matches the pattern, so its list stays
  // as it is, even if empty.
  const isAsked = include.includes(ENCRYPTED_REASONING) || WITHOUT_REASONING.test(modelId)
  return {
    ...params,
    providerOptions: {
      ...params.providerOptions,
      openai: { ...openai, store: openai.store ?? false, include: isAsked ? include : [...include, ENCRYPTED_REASONING] },
    },
  }
}

/** Claude refuses a temperature together with Top P. Its own adapter sees to that, Bedrock's does not. */
function withoutSecondSampler(vendorId: string, modelId: string, params: CallParams): CallParams {
  const { topP, ...others } = params
  // The check is against undefined because 0 is a real temperature: `{ temperature: 0, topP: 0.9
  // }` becomes `{ temperature: 0 }`. Top P without a temperature stays.
  return vendorId === 'amazonBedrock' && /claude/i.test(modelId) && params.temperature !== undefined ? others : params
}

/** What a call sends beside its messages. The order of the steps matters: some replace what earlier ones built. */
export async function buildCallParams(
  { modelInfo, provider, hasTools }: { modelInfo: ModelInfo, provider: LanguageModelProvider, hasTools: boolean },
): Promise<CallParams> {
  const vendorId = provider.metadata.providerId
  const key = providerOptionsKeyFor(vendorId)
  // Undefined for an id that the registry lacks; the call is still built, but the saved thinking
  // level is then ignored.
  const model = findRegistryModel(provider, modelInfo.id)
  const { purpose, supportedReasoningEfforts, useResponsesApi } = model?.metadata ?? {}
  let params: CallParams = mergeModelParams(modelInfo)

  if (purpose?.thinking) {
    params = applyThinkingConfig({
      descriptiveProviderId: vendorId,
      thinkingConfig: modelInfo.thinkingConfig,
      params,
      modelId: modelInfo.id,
      supportedReasoningEfforts,
      supportsAdaptiveThinking: await supportsAdaptiveThinking(provider, modelInfo.id),
    })
  }
  // This replaces the options of the thinking step, so an image model sends no thinking level. It
  // must run before the saved options are merged, or it would drop them.
  if (vendorId === 'googleGenerative' && purpose?.image)
    params = { ...params, providerOptions: { [key]: { responseModalities: ['TEXT', 'IMAGE'] } } }

  const saved = parseProviderOptions(modelInfo.providerOptions)
  if (saved)
    params = { ...params, providerOptions: mergeSavedOptions(params.providerOptions, saved, key) }

  // Options saved under the vendor's key are unwrapped and flat ones taken as they are, so the
  // next two steps can rebuild the vendor's record from either form.
  const ownOptions = parseProviderOptions(saved?.[key]) ?? saved
  const { thinkingBudget, reasoningEffort, ...others } = params
  // The record starts again from the saved options, so the level that `applyThinkingConfig` set
  // does not go out beside the budget.
  if (thinkingBudget) {
    params = {
      ...others,
      providerOptions: { [key]: { ...ownOptions, thinkingConfig: { ...parseProviderOptions(ownOptions?.thinkingConfig), thinkingBudget } } },
    }
  }
  if (reasoningEffort)
    params = { ...others, providerOptions: { [key]: { ...ownOptions, reasoningEffort } } }

  // Else OpenAI keeps the conversation for 30 days. For models that think, the thinking level sees to it.
  if (vendorId === 'openai' && WITHOUT_REASONING.test(modelInfo.id))
    params = { ...params, providerOptions: { ...params.providerOptions, openai: { store: false, ...params.providerOptions?.openai } } }
  // Runs after the saved options are in, so that a chosen `store` or `include` is respected. Azure
  // counts only with the Responses API, as chat completions do not know these entries.
  if (hasTools && key === 'openai' && (vendorId === 'openai' || (vendorId === 'azure' && useResponsesApi)))
    params = keepReasoningForToolSteps(params, modelInfo.id)
  return withoutSecondSampler(vendorId, modelInfo.id, adjustServerParams(vendorId, params))
}
