/*
 * Finds out how much text an embedding model can take by asking the provider's server, and keeps
 * the answer in local storage. fetchOllamaContextLength looks in that cache first, then resolves
 * address and token, and readContextLength picks the number from the reply.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { useLocalStorage } from '@vueuse/core'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { isOllamaCompatibleProvider } from '#ui/models/providers/providerKinds.ts'
import { splitInferenceEndpoint, withoutOpenAIPath } from '#ui/models/providers/splitInferenceEndpoint.ts'

interface ModelDetails { details?: Record<string, unknown>, model_info?: Record<string, unknown> }

/**
 * Takes numbers and numeric strings alike. Anything else becomes NaN and then 0, which counts as
 * not told.
 */
const toLength = (value: unknown): number => Math.floor(Number(value)) || 0

/** The length that the server has set, else the longest that the model can do. */
export function readContextLength({ details, model_info = {} }: ModelDetails): number | undefined {
  // The names carry varying prefixes, so a part of the name decides, in any case of letters.
  const possible = Object.entries(model_info).filter(([name]) => name.toLowerCase().includes('context_length')).map(([, value]) => toLength(value))
  // The 0 is needed when nothing matched: Math.max of no values is -Infinity, which is truthy and
  // would be returned.
  return toLength(details?.context_length) || Math.max(0, ...possible) || undefined
}

/** How many tokens an embedding model of Ollama takes at once. Nothing for other providers; fails when the server does not tell. */
export async function fetchOllamaContextLength(modelId: string, provider?: LanguageModelProvider): Promise<number | undefined> {
  if (!provider || !isOllamaCompatibleProvider(provider.metadata.providerId))
    return undefined
  const cache = useLocalStorage<Record<string, { contextLength: number, updatedAt: number }>>('ks2.ollamaContextCache', {})
  const key = `${provider.id}::${modelId}`
  // A known length is used whatever its age, without asking the server.
  const known = cache.value[key]?.contextLength
  if (known)
    return known
  const { extras: { inferenceEndpoint, baseURL }, credentials } = provider.metadata
  const { substituteEnvVars } = useEnvironmentsStore()
  // A token within the endpoint goes before the stored key, which is only the default.
  const { baseURL: address, token = substituteEnvVars(credentials?.apiKey) } = splitInferenceEndpoint(
    substituteEnvVars(String(inferenceEndpoint ?? baseURL ?? '')),
  )
  if (!address)
    throw new Error('The provider has no address')
  // An address that ends in /api loses that part first, or the path would become /api/api/show.
  const response = await (getDesktopFetch() ?? fetch)(`${withoutOpenAIPath(address).replace(/\/api$/, '')}/api/show`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...token && { Authorization: `Bearer ${token}` } },
    body: JSON.stringify({ name: modelId }),
  })
  const contextLength = response.ok ? readContextLength(await response.json() as ModelDetails) : undefined
  if (!contextLength)
    throw new Error(`The server does not tell how much ${modelId} can read`)
  // Reached only with a usable length, so a failed request is tried again on the next call.
  cache.value = { ...cache.value, [key]: { contextLength, updatedAt: Date.now() } }
  return contextLength
}
