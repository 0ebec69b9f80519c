/*
 * Finds out whether a local model server runs, which API it speaks and which models agents can use
 * there. A probe first greets the server, then tries the listings in order until one succeeds. The
 * remembering wrapper at the end stores the promise of each probe for a short time, so callers
 * normally go through it and not through the probe itself.
 */
import type { ACPAgentModelOption, ACPLocalProvider, ACPLocalProviderState, LocalApiStyle } from '#shared/agents/localProviders.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { isEmbeddingName } from '#shared/models/isEmbeddingName.ts'

const GREETING_LIMIT_MS = 3000
const LIST_LIMIT_MS = 5000
const KEPT_MS = 10_000

type Server = Pick<ACPLocalProvider, 'endpointUrl' | 'apiStyle'>

/** The address of the server itself. Some addresses already name the place of its API. */
export const serverAddress = (endpointUrl: string): string => endpointUrl.trim().replace(/\/+$/, '').replace(/\/(?:api\/)?v1$/, '')

/**
 * Sends a POST with JSON when there is a body, otherwise a GET. `T` is not checked at run time,
 * which is why the callers test for arrays themselves.
 */
async function ask<T>(address: string, limitMs: number, body?: object): Promise<T> {
  const response = await outsideFetch(address, {
    signal: AbortSignal.timeout(limitMs),
    ...body && { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) },
  })
  if (!response.ok) {
    // An unread body would keep its connection busy.
    await response.body?.cancel()
    throw new Error(`HTTP ${response.status}`)
  }
  return await response.json() as T
}

/** Any answer, even an error, shows that a server is running. */
async function isReachable(address: string): Promise<boolean> {
  for (const place of ['', '/health']) {
    // A refused or timed-out request becomes `undefined` and the next place is tried, so a silent
    // server can take two limits, 6 seconds.
    const response = await outsideFetch(address + place, { signal: AbortSignal.timeout(GREETING_LIMIT_MS) }).catch(() => undefined)
    await response?.body?.cancel()
    if (response)
      return true
  }
  return false
}

/**
 * Drops missing and empty ids as well as embedding models, so callers may pass on whatever the
 * server sent.
 */
function toOptions(ids: unknown[]): ACPAgentModelOption[] {
  return ids.filter((id): id is string => typeof id === 'string' && id !== '' && !isEmbeddingName(id)).map(id => ({ id, label: id }))
}

/** An agent can do nothing with a model that cannot call tools. */
async function canCallTools(address: string, name: string): Promise<boolean> {
  // A model is dropped only when the server lists capabilities without "tools". A failed request
  // or a missing list keeps it.
  const { capabilities } = await ask<{ capabilities?: unknown }>(`${address}/api/show`, GREETING_LIMIT_MS, { name }).catch(() => ({ capabilities: undefined }))
  return !Array.isArray(capabilities) || capabilities.includes('tools')
}

async function listOllamaModels(address: string): Promise<ACPAgentModelOption[]> {
  const { models } = await ask<{ models?: { name?: string, model?: string }[] }>(`${address}/api/tags`, LIST_LIMIT_MS)
  const options = Array.isArray(models) ? toOptions(models.map(({ name, model }) => name || model)) : []
  const usable = await Promise.all(options.map(({ id }) => canCallTools(address, id)))
  // `usable` was built from `options` in the same order, so the index fits.
  return options.filter((_, index) => usable[index])
}

async function listOpenAIModels(address: string): Promise<ACPAgentModelOption[]> {
  const { data } = await ask<{ data?: { id?: string }[] }>(`${address}/v1/models`, LIST_LIMIT_MS)
  return Array.isArray(data) ? toOptions(data.map(({ id }) => id)) : []
}

/**
 * The order matters when both are tried: Ollama's own listing comes first.
 */
const LISTINGS: [LocalApiStyle, (address: string) => Promise<ACPAgentModelOption[]>][] = [['ollama', listOllamaModels], ['openai', listOpenAIModels]]

/** Whether a model server answers, and what it offers to agents. */
export async function probeLocalProvider({ endpointUrl, apiStyle = 'auto' }: Server): Promise<ACPLocalProviderState> {
  // An endpoint ending in "/api/v1/" loses the slash and then "/api/v1", so that adding
  // "/v1/models" does not double the path.
  const address = serverAddress(endpointUrl)
  if (!URL.canParse(address) || !await isReachable(address))
    return { isReachable: false, models: [] }
  // "ollama" and "openai" leave one listing; "auto" and "anthropic" try both. An empty list is an
  // answer too and ends the loop, while a failed request moves on.
  for (const [style, list] of LISTINGS.filter(([style]) => !['ollama', 'openai'].includes(apiStyle) || style === apiStyle)) {
    const models = await list(address).catch(() => undefined)
    if (models)
      return { isReachable: true, apiStyle: apiStyle === 'anthropic' ? apiStyle : style, models }
  }
  return { isReachable: true, apiStyle: apiStyle === 'auto' ? 'openai' : apiStyle, models: [] }
}

/** Remembers answers for a moment: an agent's start asks several times. */
export function createLocalProviderProbe() {
  const answers = new Map<string, { state: Promise<ACPLocalProviderState>, time: number }>()

  return (server: Server, isForced = false): Promise<ACPLocalProviderState> => {
    // Name and chosen model are left out of the key, so providers with the same endpoint and style
    // share one answer.
    const key = JSON.stringify([server.endpointUrl, server.apiStyle])
    const known = answers.get(key)
    if (known && !isForced && performance.now() - known.time < KEPT_MS)
      return known.state
    const state = probeLocalProvider(server)
    // Time counts from the start of the probe: if it takes 6 seconds, its answer serves for 4
    // more.
    answers.set(key, { state, time: performance.now() })
    return state
  }
}

export type LocalProviderProbe = ReturnType<typeof createLocalProviderProbe>
