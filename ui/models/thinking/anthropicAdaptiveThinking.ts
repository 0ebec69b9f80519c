/*
 * Finds out from Anthropic's model list whether a model supports adaptive thinking. The answer has
 * three values: true, false, or undefined when the list is silent or the request fails. Lists are
 * cached per endpoint and key, and errors end here as a logged warning, so callers need no error
 * handling for a failed request.
 */
import { z } from 'zod'
import { logWarn } from '#ui/core/log/log.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'

const DEFAULT_ENDPOINT = 'https://api.anthropic.com/v1'
const TIMEOUT_MS = 5000
const CACHE_MS = 10 * 60_000

/**
 * Every level down to the flag may be absent or null, so a model without capabilities does not
 * spoil the list. Unknown fields pass through.
 */
const modelList = z.object({
  data: z.array(z.looseObject({
    id: z.string(),
    capabilities: z.looseObject({
      thinking: z.looseObject({ types: z.looseObject({ adaptive: z.looseObject({ supported: z.boolean() }).nullish() }).nullish() }).nullish(),
    })
      .nullish(),
  }))
    .default([]),
})

type Models = z.infer<typeof modelList>['data']

const cache = new Map<string, { models: Promise<Models>, expiresAt: number }>()

async function requestModels(endpoint: string, apiKey: string): Promise<Models> {
  const response = await (getDesktopFetch() ?? fetch)(`${endpoint.replace(/\/+$/, '')}/models`, {
    headers: { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01', 'anthropic-dangerous-direct-browser-access': 'true' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok)
    throw new Error(`The model list answered ${response.status}`)
  return modelList.parse(await response.json()).data
}

/** Calls that begin together share one request. */
function fetchModels(endpoint: string, apiKey: string): Promise<Models> {
  // Encoding the pair as a JSON array keeps its two parts apart, so different pairs cannot run
  // together into one key.
  const key = JSON.stringify([endpoint, apiKey])
  const cached = cache.get(key)
  if (cached && cached.expiresAt > Date.now())
    return cached.models
  const models = requestModels(endpoint, apiKey)
  // The promise is stored before it settles, which is what lets simultaneous calls share it. Its
  // ten minutes count from the start of the request.
  cache.set(key, { models, expiresAt: Date.now() + CACHE_MS })
  // A failed request is forgotten, so the next call tries again; those already waiting still get
  // the rejection.
  models.catch(() => cache.delete(key))
  return models
}

interface AdaptiveThinkingQuestion {
  modelId: string
  credentials?: { apiKey?: string | null }
  extras?: { inferenceEndpoint?: string | null }
}

/** Whether a model decides by itself how much to think; nothing when its provider does not tell. */
export async function fetchAnthropicAdaptiveThinkingSupport({ modelId, credentials, extras }: AdaptiveThinkingQuestion): Promise<boolean | undefined> {
  const id = modelId.trim()
  const apiKey = credentials?.apiKey?.trim()
  if (!id || !apiKey)
    return undefined
  try {
    // A blank endpoint is trimmed to nothing and falls back to the default too.
    const models = await fetchModels(extras?.inferenceEndpoint?.trim() || DEFAULT_ENDPOINT, apiKey)
    return models.find(model => model.id === id)?.capabilities?.thinking?.types?.adaptive?.supported
  }
  catch (error) {
    logWarn('Failed to fetch Anthropic model capabilities', error)
    return undefined
  }
}
