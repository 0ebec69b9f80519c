import type { ProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { ModelsFetchFn } from '../discovery/modelListRequest.ts'
import type { VendorId } from '../discovery/vendorLooks.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchAmazonBedrockModels } from '../discovery/bedrockModels.ts'
import { fetchAnthropicModels, fetchDeepSeekModels, fetchGoogleModels, fetchOpenAIModels, fetchXaiModels } from '../discovery/hostedVendorModels.ts'
import { fetchLmStudioModels, fetchZivuCliProxyModels } from '../discovery/localServerModels.ts'
import { fetchOpenAICompatibleModels } from '../discovery/openAICompatibleModels.ts'
import { fetchOpenRouterModels } from '../discovery/openRouterModels.ts'
import { SEEDANCE_MODELS } from '../discovery/seedanceModels.ts'
import { VENDOR_LOOKS } from '../discovery/vendorLooks.ts'
import { isZivuCliProxyProvider } from './providerKinds.ts'

/** A kind of provider, as the form offers it and the registry refreshes it. */
export interface ProviderDefinition {
  /** The vendor's id. */
  id: string
  label: string
  icon: string
  type?: 'ollamaCompatible' | 'mlxCompatible'
  openaiCompatible?: boolean
  /** The form's fields with their first values. */
  credentials?: ProviderCredentials
  /** False marks a field that may stay empty. */
  credentialRequirements?: Partial<Record<keyof ProviderCredentials, boolean>>
  /** What a new record's extras begin with. */
  extras?: Record<string, unknown>
  /** Where the vendor's models are listed when the record names no endpoint. Not among the extras: the form takes an endpoint there as enough. */
  modelsEndpoint?: string
  modelsFetchFn?: ModelsFetchFn
  /** The vendor tells its models to everybody. */
  listsWithoutKey?: boolean
  /** The form has a button that asks for the models. */
  canFetchByHand?: boolean
  /** The vendor's models are the user's own deployments, which only the user can name. */
  hasDeployments?: boolean
  /** Requests may carry headers of the user's own, also in place of a key. */
  takesHeaders?: boolean
  /** What the form says while it has no models, where the usual words do not fit. */
  hint?: () => string
}

function define(id: VendorId, definition: Omit<ProviderDefinition, 'id' | 'label' | 'icon'> = {}): ProviderDefinition {
  return {
    id,
    ...VENDOR_LOOKS[id],
    ...definition,
  }
}

const withKey = { credentials: { apiKey: '' } }
const withOptionalKey = { ...withKey, credentialRequirements: { apiKey: false } }

const hosted = [
  define('openai', { ...withKey, modelsEndpoint: 'https://api.openai.com/v1', modelsFetchFn: fetchOpenAIModels }),
  define('anthropic', { ...withKey, modelsEndpoint: 'https://api.anthropic.com/v1', modelsFetchFn: fetchAnthropicModels }),
  define('googleGenerative', { ...withKey, modelsEndpoint: 'https://generativelanguage.googleapis.com/v1beta', modelsFetchFn: fetchGoogleModels }),
  define('azure', {
    ...withKey,
    extras: { resourceName: '', baseURL: '', apiVersion: '' },
    hasDeployments: true,
    hint: () => t('modelHub.languageModelsProviders.providerForm.hint.azure'),
  }),
  define('amazonBedrock', {
    credentials: { authMode: 'apiKey', region: 'us-east-1', apiKey: '', accessKeyId: '', secretAccessKey: '', sessionToken: '' },
    credentialRequirements: { sessionToken: false },
    modelsFetchFn: fetchAmazonBedrockModels,
  }),
  define('openRouter', { ...withKey, modelsEndpoint: 'https://openrouter.ai/api/v1', modelsFetchFn: fetchOpenRouterModels, listsWithoutKey: true }),
  define('deepseek', { ...withKey, modelsEndpoint: 'https://api.deepseek.com', modelsFetchFn: fetchDeepSeekModels, canFetchByHand: true }),
  define('groq', { ...withKey, modelsEndpoint: 'https://api.groq.com/openai/v1', modelsFetchFn: fetchOpenAICompatibleModels }),
  define('xai', { ...withKey, modelsEndpoint: 'https://api.x.ai/v1', modelsFetchFn: fetchXaiModels }),
  define('fal', { ...withKey, modelsEndpoint: 'https://queue.fal.run', modelsFetchFn: async () => SEEDANCE_MODELS }),
]

const ownServers = [
  define('openaiCompatible', {
    ...withOptionalKey,
    openaiCompatible: true,
    extras: { inferenceEndpoint: '' },
    modelsFetchFn: fetchOpenAICompatibleModels,
    canFetchByHand: true,
    takesHeaders: true,
  }),
  define('lmStudio', {
    ...withOptionalKey,
    openaiCompatible: true,
    extras: { inferenceEndpoint: 'http://127.0.0.1:1234/api/v1' },
    modelsFetchFn: fetchLmStudioModels,
    hint: () => t('modelHub.languageModelsProviders.providerForm.hint.lmStudio', { address: 'http://127.0.0.1:1234/v1' }),
  }),
  define('ollamaRemote', { ...withOptionalKey, type: 'ollamaCompatible', extras: { inferenceEndpoint: 'http://127.0.0.1:11434' } }),
  define('llamacpp', { ...withOptionalKey, openaiCompatible: true, extras: { inferenceEndpoint: '' }, modelsFetchFn: fetchOpenAICompatibleModels }),
  define('mlxRemote', { ...withOptionalKey, type: 'mlxCompatible', openaiCompatible: true, extras: { inferenceEndpoint: '' } }),
  define('vornRemote', { type: 'ollamaCompatible', extras: { inferenceEndpoint: '' } }),
]

/** The program makes the records of these vendors itself, never the form. */
const managed = [
  define('vornLocal', { type: 'ollamaCompatible' }),
  define('vornPelloreProxy', { type: 'ollamaCompatible' }),
  define('mlx', { type: 'mlxCompatible', openaiCompatible: true }),
  define('zivuCliProxy', { openaiCompatible: true, modelsFetchFn: fetchZivuCliProxyModels }),
  define('vornHalyx', { openaiCompatible: true, modelsFetchFn: fetchOpenAICompatibleModels }),
]

/** What the form offers, in its order. */
export const PROVIDER_GROUPS: { label: string, providers: ProviderDefinition[] }[] = [
  { label: 'modelList.groups.hosted', providers: hosted },
  { label: 'modelList.groups.ownServers', providers: ownServers },
]

const definitions = new Map([...hosted, ...ownServers, ...managed].map(definition => [definition.id, definition]))

/** The definition of a vendor; all services of the CLI proxy share one. */
export function memoizedFindModelItemByProviderId(vendorId: string | null | undefined): ProviderDefinition | undefined {
  return definitions.get(isZivuCliProxyProvider(vendorId) ? 'zivuCliProxy' : vendorId ?? '')
}
