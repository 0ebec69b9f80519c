import type { CallParams } from './modelParams.ts'
import { isOllamaCompatibleProvider, isZivuCliProxyProvider } from '../../providers/providerKinds.ts'
import { extraParameterHeaders } from '../../providers/vendorFetch.ts'
import { parseProviderOptions } from './modelParams.ts'

const CLIENT_SETTINGS = [
  'maxOutputTokens',
  'temperature',
  'topP',
  'topK',
  'presencePenalty',
  'frequencyPenalty',
  'stopSequences',
  'seed',
  'maxRetries',
  'providerOptions',
]

/** The program acts on these itself, or has translated them for the vendors that know them. */
const OWN_PARAMETERS = [
  ...[
    'contextMessagesCount',
    'truncationStrategy',
    'numParallel',
    'numCtx',
    'numGpu',
    'numThread',
    'minP',
    'repeatPenalty',
    'repeatLastN',
    'mirostat',
    'mirostatTau',
    'mirostatEta',
  ],
  ...['toolChoice', 'nativeTools', 'useSearchGrounding', 'useXaiResponsesApi', 'think', 'thinkingBudget', 'reasoningEffort'],
]

/** The adapter of these vendors drops `topK`, though most of their servers know it. */
const takesTopK = (vendorId: string) => ['openaiCompatible', 'lmStudio', 'mlx', 'mlxRemote', 'vornHalyx'].includes(vendorId) || isZivuCliProxyProvider(vendorId)

function pick(params: CallParams, isWanted: (name: string) => boolean) {
  return Object.fromEntries(Object.entries(params).filter(([name, value]) => value !== undefined && isWanted(name)))
}

function withOption({ providerOptions, ...settings }: CallParams, key: string, options: Record<string, unknown>): CallParams {
  return { ...settings, providerOptions: { ...providerOptions, [key]: { ...options, ...providerOptions?.[key] } } }
}

/** The parameters of a call in the client library's form. What it does not know goes to the vendor as the user wrote it. */
export function toClientSettings(vendorId: string, params: CallParams): CallParams & { headers?: Record<string, string> } {
  const settings: CallParams = pick(params, name => CLIENT_SETTINGS.includes(name))
  const extras = pick(params, name => !CLIENT_SETTINGS.includes(name) && !OWN_PARAMETERS.includes(name))
  if (takesTopK(vendorId) && settings.topK !== undefined) {
    extras.top_k = settings.topK
    delete settings.topK
  }
  if (vendorId === 'anthropic' && parseProviderOptions(extras.thinking)) {
    // Only when thinking is given as an option, the adapter adds its budget to the length of the reply.
    const { thinking, ...others } = extras
    const { budget_tokens: budgetTokens, ...kind } = thinking as Record<string, unknown>
    return toClientSettings(
      vendorId,
      withOption({ ...settings, ...others }, 'anthropic', { thinking: { ...kind, ...budgetTokens === undefined ? {} : { budgetTokens } } }),
    )
  }
  if (Object.keys(extras).length === 0)
    return settings
  if (isOllamaCompatibleProvider(vendorId))
    return withOption(settings, 'ollama', extras)
  // Bedrock's requests are signed before our `fetch` could add the parameters.
  if (vendorId === 'amazonBedrock')
    return withOption(settings, 'bedrock', { additionalModelRequestFields: extras })
  return { ...settings, headers: extraParameterHeaders(extras) }
}
