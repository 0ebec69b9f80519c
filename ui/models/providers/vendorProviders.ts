import type { Experimental_VideoModelV4, LanguageModelV4, ProviderV4 } from '@ai-sdk/provider'
import type { ProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { VendorId } from '../discovery/vendorLooks.ts'
import { withResponsesWhereAsked } from './azureInterfaces.ts'
import { isZivuCliProxyProvider } from './providerKinds.ts'
import { splitInferenceEndpoint, withoutOpenAIPath } from './splitInferenceEndpoint.ts'
import { createVendorFetch } from './vendorFetch.ts'
import { withoutRefusedFields } from './withoutRefusedFields.ts'
import { withoutRefusedSummary } from './withoutRefusedSummary.ts'

/** For interfaces of a vendor that the client library does not know: where they are, and the headers that open them. */
export interface DirectAccess { baseURL: string, headers: Record<string, string> }

/** The client library's provider for one vendor, with what the vendor offers. */
export type VendorProvider = Partial<Omit<ProviderV4, 'languageModel'>> & {
  languageModel?: (modelId: string, params?: Record<string, unknown>) => LanguageModelV4
  responses?: (modelId: string) => LanguageModelV4
  image?: ProviderV4['imageModel']
  video?: (modelId: string) => Experimental_VideoModelV4
  /** An interface beside the chat, whose answers can hold videos. */
  interactions?: (modelId: string) => LanguageModelV4
  /** Makers of the tools that the vendor runs itself. */
  tools?: object
  /** Missing without a key. */
  direct?: DirectAccess
}

type ChatProvider = VendorProvider & Required<Pick<VendorProvider, 'languageModel'>>

/** A record's own settings, with the values of environment variables filled in. */
interface VendorSettings {
  credentials: ProviderCredentials
  extras: Record<string, unknown>
}

interface Connection extends VendorSettings {
  /** Where the record says that the vendor is; without it the adapter's own address. */
  baseURL?: string
  apiKey?: string
  headers: Record<string, string>
  fetch: typeof globalThis.fetch
  /** The server takes a schema for its answer; others refuse one. */
  supportsStructuredOutputs?: boolean
}

const textOf = (value: unknown) => typeof value === 'string' && value.trim() ? value.trim() : undefined

function parseHeaders(customHeaders: string | null | undefined): Record<string, string> {
  if (!customHeaders)
    return {}
  const headers: unknown = JSON.parse(customHeaders)
  return Object.fromEntries(Object.entries(headers ?? {}).map(([name, value]) => [name, String(value)]))
}

function connectionOf({ credentials, extras }: VendorSettings): Connection {
  const endpoint = textOf(extras.inferenceEndpoint)
  const { baseURL: address, token } = endpoint ? splitInferenceEndpoint(endpoint) : {}
  // The message does not quote the endpoint, which may hold a token: the log keeps it.
  if (endpoint && !address)
    throw new Error('The endpoint is no web address')
  const [baseURL, query] = address?.split('?') ?? []
  return {
    credentials,
    extras,
    baseURL: baseURL?.replace(/\/+$/, ''),
    apiKey: textOf(credentials.apiKey) ?? textOf(credentials.token) ?? token,
    headers: parseHeaders(credentials.customHeaders),
    fetch: createVendorFetch(new URLSearchParams(query)),
  }
}

function directAccess(
  { baseURL, apiKey, headers }: Connection,
  address: string,
  keyHeader: (apiKey: string) => Record<string, string>,
): DirectAccess | undefined {
  return apiKey ? { baseURL: baseURL ?? address, headers: { ...keyHeader(apiKey), ...headers } } : undefined
}

const bearerHeader = (apiKey: string) => ({ Authorization: `Bearer ${apiKey}` })

function requireEndpoint({ baseURL }: Connection): string {
  if (!baseURL)
    throw new Error('Missing inference endpoint')
  return baseURL
}

/** Adds the path to an address without one, as engines of this machine have it. */
const withPath = (address: string, path: string) => new URL(address).pathname === '/' ? address.replace(/\/+$/, '') + path : address

/** Takes out the reasoning that open models write into their text: some servers leave it there. */
async function withThinkTags(provider: ChatProvider): Promise<ChatProvider> {
  const [{ wrapLanguageModel }, { thinkTagReasoningMiddleware }] = await Promise.all([import('ai'), import('../adapters/thinkTagMiddleware.ts')])
  const languageModel: VendorProvider['languageModel'] = (modelId, params) =>
    wrapLanguageModel({ model: provider.languageModel(modelId, params), middleware: thinkTagReasoningMiddleware() })
  return { ...provider, languageModel }
}

async function openAICompatible(connection: Connection, baseURL = requireEndpoint(connection), embeddingURL = baseURL): Promise<VendorProvider> {
  const [{ createOpenAICompatible }, { createOpenAICompatibleChatProvider }, { createOpenAICompatibleEmbeddingModel }] = await Promise.all([
    import('@ai-sdk/openai-compatible'),
    import('./openAICompatibleChatProvider.ts'),
    import('../adapters/openAICompatibleEmbeddingModel.ts'),
  ])
  const { apiKey, headers, fetch, supportsStructuredOutputs } = connection
  // Calls carry their options under the provider's name.
  const settings = { name: 'openai', baseURL, apiKey, headers, fetch, includeUsage: true, supportsStructuredOutputs }
  const embeddingModel = (modelId: string) =>
    createOpenAICompatibleEmbeddingModel(modelId, { baseURL: embeddingURL, headers: { ...apiKey && { Authorization: `Bearer ${apiKey}` }, ...headers }, fetch })
  return withThinkTags({ ...createOpenAICompatibleChatProvider(createOpenAICompatible(settings), settings), embeddingModel })
}

const localEngine = (connection: Connection) => openAICompatible(connection, withPath(requireEndpoint(connection), '/v1'))

async function lmStudio(connection: Connection): Promise<VendorProvider> {
  const [{ createLmStudioChatFetch }, converters] = await Promise.all([import('../adapters/lmStudioFetch.ts'), import('./lmStudioConversion.ts')])
  const address = withPath(requireEndpoint(connection), '/api/v1')
  // LM Studio has embeddings only under "/v1", not in its own interface.
  const fetch = createLmStudioChatFetch({ fetchFn: connection.fetch, ...converters })
  return openAICompatible({ ...connection, fetch, supportsStructuredOutputs: true }, address, address.replace(/\/api\/v1$/, '/v1'))
}

async function ollama(connection: Connection): Promise<VendorProvider> {
  const { createOllamaProvider } = await import('../adapters/ollamaProvider.ts')
  const { apiKey, headers, fetch } = connection
  const address = withoutOpenAIPath(requireEndpoint(connection))
  return withThinkTags(createOllamaProvider({
    baseURL: address.endsWith('/api') ? address : `${address}/api`,
    headers: { ...apiKey ? { Authorization: `Bearer ${apiKey}` } : {}, ...headers },
    fetch,
  }))
}

/** The adapter takes a deployment with a name of its own for an old model, which had to be told that its pictures should come as bytes. Today's models refuse that. */
function withoutPictureFormat(fetchFn: typeof fetch): typeof fetch {
  return (input, init) => {
    const isForPictures = typeof init?.body === 'string' && /\/images\/generations(?:\?|$)/.test(input instanceof Request ? input.url : String(input))
    if (!isForPictures)
      return fetchFn(input, init)
    const { response_format, ...body } = JSON.parse(init.body as string)
    return fetchFn(input, { ...init, body: JSON.stringify(body) })
  }
}

async function azure({ baseURL, apiKey, headers, fetch, extras }: Connection): Promise<VendorProvider> {
  const { createAzure } = await import('@ai-sdk/azure')
  const apiVersion = textOf(extras.apiVersion)
  // Dated versions know models only as deployments, and the responses interface has none of them.
  const isDated = /^\d{4}-/.test(apiVersion ?? '')
  const given = textOf(extras.baseURL) ?? baseURL
  // The vendor's own pages show the address with the path of a single model, or without any.
  const address = isDated ? given : given?.replace(/(?<=\.azure\.com\/openai(?:\/v1)?)\/(?:deployments|responses|chat).*/i, '')
  const isBare = /^https:\/\/[^/]+\.azure\.com\/?$/i.test(address ?? '')
  const settings = {
    baseURL: isBare ? withPath(address!, '/openai') : address,
    resourceName: textOf(extras.resourceName),
    apiKey,
    headers,
    fetch: withoutPictureFormat(fetch),
  }
  const chat = createAzure({ ...settings, apiVersion, useDeploymentBasedUrls: isDated })
  const current = isDated ? createAzure(settings) : chat
  const asked = new Set<string>()
  // Open models are asked through the chat interface alone.
  const { languageModel: chatModel } = await withThinkTags({ languageModel: modelId => chat.chat(modelId) })
  return {
    ...chat,
    languageModel: modelId => isDated ? chatModel(modelId) : withResponsesWhereAsked(chatModel(modelId), current.responses(modelId), asked),
    responses: modelId => current.responses(modelId),
  }
}

const vendors: Record<VendorId, (connection: Connection) => Promise<VendorProvider>> = {
  openai: async ({ baseURL, apiKey, headers, fetch }) =>
    (await import('@ai-sdk/openai')).createOpenAI({ baseURL, apiKey, headers, fetch: withoutRefusedSummary(fetch) }),
  azure,
  anthropic: async ({ baseURL, apiKey, headers, fetch }) => {
    const { createAnthropic } = await import('@ai-sdk/anthropic')
    return createAnthropic({ baseURL, apiKey, fetch, headers: { 'anthropic-dangerous-direct-browser-access': 'true', ...headers } })
  },
  googleGenerative: async (connection) => {
    const { baseURL, apiKey, headers, fetch } = connection
    const provider = (await import('@ai-sdk/google')).createGoogle({ baseURL, apiKey, headers, fetch })
    return Object.assign(provider, {
      direct: directAccess(connection, 'https://generativelanguage.googleapis.com/v1beta', apiKey => ({ 'x-goog-api-key': apiKey })),
    })
  },
  amazonBedrock: async ({ baseURL, headers, fetch, credentials }) => {
    const { createAmazonBedrock } = await import('@ai-sdk/amazon-bedrock')
    const { region, accessKeyId, secretAccessKey, sessionToken, apiKey, authMode } = credentials
    const access = authMode === 'apiKey'
      ? { apiKey: apiKey ?? '' }
      : { accessKeyId: accessKeyId ?? '', secretAccessKey: secretAccessKey ?? '', sessionToken: sessionToken || undefined }
    return createAmazonBedrock({ region: region ?? undefined, baseURL, headers, fetch, ...access })
  },
  openRouter: async (connection) => {
    const { baseURL, apiKey, headers, fetch } = connection
    const { createOpenRouter } = await import('@openrouter/ai-sdk-provider')
    return Object.assign(createOpenRouter({ baseURL, apiKey, headers, fetch, compatibility: 'strict' }), {
      direct: directAccess(connection, 'https://openrouter.ai/api/v1', bearerHeader),
    })
  },
  deepseek: async ({ baseURL, apiKey, headers, fetch }) => (await import('@ai-sdk/deepseek')).createDeepSeek({ baseURL, apiKey, headers, fetch }),
  groq: async ({ baseURL, apiKey, headers, fetch }) => withThinkTags((await import('@ai-sdk/groq')).createGroq({ baseURL, apiKey, headers, fetch })),
  xai: async (connection) => {
    const { baseURL, apiKey, headers, fetch } = connection
    return Object.assign((await import('@ai-sdk/xai')).createXai({ baseURL, apiKey, headers, fetch }), {
      direct: directAccess(connection, 'https://api.x.ai/v1', bearerHeader),
    })
  },
  // Only videos, which the media studio asks for itself.
  fal: async connection => ({ direct: directAccess(connection, 'https://queue.fal.run', apiKey => ({ Authorization: `Key ${apiKey}` })) }),
  openaiCompatible: connection => openAICompatible({ ...connection, fetch: withoutRefusedFields(connection.fetch) }),
  lmStudio,
  ollamaRemote: ollama,
  vornLocal: ollama,
  vornRemote: ollama,
  vornPelloreProxy: ollama,
  zivuCliProxy: localEngine,
  llamacpp: localEngine,
  mlx: localEngine,
  mlxRemote: localEngine,
  vornHalyx: localEngine,
}

/** The provider of the vendor that a record names; nothing for a vendor that we do not know. */
export async function createVendorProvider(vendorId: string, settings: VendorSettings): Promise<VendorProvider | undefined> {
  const create = vendors[(isZivuCliProxyProvider(vendorId) ? 'zivuCliProxy' : vendorId) as VendorId] as typeof vendors[VendorId] | undefined
  return create?.(connectionOf(settings))
}
