import { isRecord } from '#shared/isRecord.ts'

type FetchFunction = typeof globalThis.fetch
type Aliases = Map<string, string>
type JsonRecord = Record<string, unknown>

interface AliasLookup {
  requestUrl: URL
  modelId: string
  headers: Headers
  fetchFn: FetchFunction
  cacheTtlMs: number
  lookupTimeoutMs: number
}

const cache = new Map<string, { expiresAt: number, aliases: Aliases }>()

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** "Qwen2.5 7B Instruct" and "qwen2.5-7b-instruct" name the same model. */
const normalize = (name: string) => name.trim().toLowerCase().replace(/[\s_]+/g, '-')

function addAliases(aliases: Aliases, entry: JsonRecord): void {
  const instances = Array.isArray(entry.loaded_instances) ? entry.loaded_instances : []
  const instanceId = instances.filter(isRecord).find(({ id }) => isText(id))?.id
  const canonical = [entry.key, entry.model, entry.id, instanceId, entry.name, entry.title].find(isText)
  if (!canonical)
    return
  for (const name of [canonical, entry.key, entry.model, entry.id, instanceId, entry.display_name, entry.name, entry.title]) {
    if (isText(name) && !aliases.has(normalize(name)))
      aliases.set(normalize(name), canonical)
  }
}

async function lookUpAliases({ headers, fetchFn, cacheTtlMs }: AliasLookup, modelsUrl: string, signal: AbortSignal): Promise<Aliases> {
  const cached = cache.get(modelsUrl)
  if (cached && cached.expiresAt > Date.now())
    return cached.aliases
  const aliases: Aliases = new Map()
  try {
    const response = await fetchFn(modelsUrl, { headers, signal })
    const body: unknown = response.ok ? await response.json() : undefined
    const entries = isRecord(body) ? [body.data, body.models].find(Array.isArray) ?? [] : []
    entries.filter(isRecord).forEach(entry => addAliases(aliases, entry))
  }
  catch {
    // Without the list, the model is asked for by its given name.
  }
  if (!signal.aborted)
    cache.set(modelsUrl, { aliases, expiresAt: Date.now() + cacheTtlMs })
  return aliases
}

/** The id under which the server knows a model that may be asked for by its display name. */
export async function resolveLmStudioModelAlias(lookup: AliasLookup): Promise<string> {
  const { requestUrl, modelId, lookupTimeoutMs } = lookup
  const name = normalize(modelId)
  if (!name)
    return modelId
  const modelsUrl = new URL(requestUrl)
  modelsUrl.pathname = modelsUrl.pathname.replace(/\/chat\/completions$/, '/models')
  const canceller = new AbortController()
  const timer = setTimeout(() => canceller.abort(), lookupTimeoutMs)
  const timeout = new Promise<Aliases>(resolve => canceller.signal.addEventListener('abort', () => resolve(new Map())))
  const aliases = await Promise.race([lookUpAliases(lookup, modelsUrl.href, canceller.signal), timeout])
  clearTimeout(timer)
  return aliases.get(name) ?? modelId
}
