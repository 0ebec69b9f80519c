/*
 * Lists the models that a provider has now, as registry entries with an id, a name and metadata.
 * `list` picks the source by the provider's kind: a server, the engines of this machine, or the
 * stored entries completed from the catalogue. Ollama-compatible and remote MLX servers go through
 * `listOrRemember`, which keeps their last answer; the Zivu proxy and the local MLX engine fall
 * back to the stored entries by themselves. `listProviderModels` then stamps each model with its
 * provider and turns a thrown error into a `Result`.
 */
import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelsProviderRow } from '#ui/data/schema/schema.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { findModelLogo } from '../avatar/modelLogos.ts'
import { LOCAL_LIST_TIMEOUT_MS, MLX_WAIT_WITH_STORED_MODELS_MS, MLX_WAIT_WITHOUT_MODELS_MS, OPENAI_IMAGE_MODEL } from '../modelConstants.ts'
import { isOllamaCompatibleProvider, isZivuCliProxyProvider } from '../providers/providerKinds.ts'
import { resolveSupportedReasoningEfforts } from '../thinking/supportedReasoningEfforts.ts'
import { listOrRemember } from './lastLists.ts'
import { contextSizeFromModelMetadata, recordIn, textIn, textsIn } from './listedModel.ts'
import { localEngines } from './localEngines.ts'
import { readZivuModel, requestZivuModels } from './localServerModels.ts'
import { findCatalogueModel, findCataloguePurpose, findNonOllamaModelDetailsRegistry, findOllamaModelDetailsFromRegistry } from './modelCatalogue.ts'
import { fetchOllamaModels } from './ollamaModels.ts'
import { fetchOpenAICompatibleModels } from './openAICompatibleModels.ts'
import { VENDOR_LOOKS } from './vendorLooks.ts'

/** A provider's record with the values of environment variables filled in. */
type Provider = Pick<LanguageModelsProviderRow, 'id' | 'providerId' | 'models'> & {
  credentials?: ProviderCredentials | null
  extras?: Record<string, unknown> | null
}
type Listed = Pick<RegistryModel, 'id' | 'name' | 'metadata'>

const CHAT = { text: true, streaming: true }

/**
 * Callers run this before `listOrRemember`, whose catch would otherwise take the missing address
 * for a silent server. Thrown here, the error reaches `Result.from`.
 */
function requireEndpoint({ providerId, extras }: Provider): string {
  const endpoint = extras?.inferenceEndpoint
  if (typeof endpoint !== 'string' || !endpoint.trim())
    throw new Error(`Missing inference endpoint of ${providerId}`)
  return endpoint
}

const storedEntries = ({ models }: Provider) => models ?? []

function listStored(provider: Provider): Listed[] {
  return storedEntries(provider).map(entry => ({
    id: entry.id,
    name: entry.label || entry.id,
    metadata: findNonOllamaModelDetailsRegistry(provider.providerId, entry),
  }))
}

/**
 * The entry is spread first so that the defaults after it win. An empty label falls back to the
 * id, and a missing context size becomes null.
 */
function withLogo(entry: ProviderModelEntry, icon: string): Listed {
  return {
    id: entry.id,
    name: entry.label || entry.id,
    metadata: {
      ...entry,
      label: entry.label || entry.id,
      status: 'available',
      purpose: entry.purpose ?? CHAT,
      maxContextSize: entry.maxContextSize ?? null,
      icon: findModelLogo(entry.id) ?? icon,
    },
  }
}

/**
 * Asks the engine of this Mac, but waits only for a limited time. Elsewhere, and outside the
 * desktop app, the list is empty even if entries are stored.
 */
async function listMlx(provider: Provider): Promise<Listed[]> {
  if (!globalThis.desktopApi?.isMac)
    return []
  const stored = storedEntries(provider)
  const wait = stored.length > 0 ? MLX_WAIT_WITH_STORED_MODELS_MS : MLX_WAIT_WITHOUT_MODELS_MS
  // A rejection, a timeout and a missing engine room all come out as undefined. Without a room the
  // race ends at once, since undefined is a settled value. The timeout does not cancel the
  // engine's call; its late answer is just ignored.
  const installed = await Promise.race([
    localEngines()?.listMlxModels().catch(() => undefined),
    new Promise<undefined>(resolve => setTimeout(resolve, wait)),
  ])
  // An empty array is truthy, so an engine that answers with no models gives an empty list, not
  // the stored entries.
  if (!installed)
    return stored.map(entry => withLogo(entry, 'IconMLX'))
  return installed.map((model) => {
    // The installed list decides which models appear; a stored entry contributes only its label
    // and purpose, which win over the engine's.
    const entry = stored.find(({ id }) => id === model.id)
    const listed = withLogo({ id: model.id, label: entry?.label || model.name, purpose: entry?.purpose ?? model.purpose }, 'IconMLX')
    return { ...listed, metadata: { ...listed.metadata, details: model.details } }
  })
}

/** The address of an MLX server may lack its path. */
export function fetchMlxRemoteModels({ endpoint, ...request }: ModelListRequest): Promise<ProviderModelEntry[]> {
  // An address with only a host has the pathname `/` and gets `/v1`. One that has a path already,
  // or that cannot be parsed, is passed on unchanged.
  return fetchOpenAICompatibleModels({ endpoint: URL.parse(endpoint)?.pathname === '/' ? new URL('/v1', endpoint).href : endpoint, ...request })
}

async function listMlxRemote(provider: Provider): Promise<Listed[]> {
  const endpoint = requireEndpoint(provider)
  return listOrRemember({
    recordId: provider.id,
    endpoint,
    // Each label is replaced with the model's id, whatever name the server gave.
    list: async () =>
      (await fetchMlxRemoteModels({ endpoint, token: provider.credentials?.apiKey, signal: AbortSignal.timeout(LOCAL_LIST_TIMEOUT_MS) }))
        .map(model => withLogo({ ...model, label: model.id }, 'IconMLX')),
    // Used only if no list from this same endpoint is remembered.
    stored: () => storedEntries(provider).map(entry => withLogo(entry, 'IconMLX')),
  })
}

/**
 * Returns an array so that `flatMap` in `listZivu` drops models without an id.
 */
function zivuEntry(model: ListedModel): Listed[] {
  return readZivuModel(model).map((entry) => {
    const efforts = resolveSupportedReasoningEfforts(entry.id, entry.supportedReasoningEfforts)
    // The proxy's list has hardly more than ids.
    const known = findCatalogueModel('zivuCliProxy', entry.id)
    // An image model gets a fixed purpose and nothing from the catalogue. For others the later
    // spreads win: chat by default, then the catalogue's purposes, then thinking if any effort is
    // known.
    const purpose = OPENAI_IMAGE_MODEL.test(entry.id)
      ? { image: true, text: false, streaming: false }
      : { ...CHAT, ...findCataloguePurpose('zivuCliProxy', entry.id), ...efforts?.length ? { thinking: true } : {} }
    // `readZivuModel` uses the id as label when the list has no name. Only then does the
    // catalogue's label step in.
    const label = entry.label === entry.id ? known?.label ?? entry.label : entry.label
    return withLogo({ ...entry, label, purpose, supportedReasoningEfforts: efforts, maxContextSize: known?.maxContextSize }, 'IconZivu')
  })
}

async function listZivu(provider: Provider): Promise<Listed[]> {
  const { inferenceEndpoint, zivuServiceName } = provider.extras ?? {}
  // Unlike in `requireEndpoint`, a missing address is no failure here.
  if (typeof inferenceEndpoint !== 'string' || !inferenceEndpoint)
    return listStored(provider)
  try {
    const listed = await requestZivuModels({ endpoint: inferenceEndpoint, token: provider.credentials?.apiKey, timeout: LOCAL_LIST_TIMEOUT_MS })
    // Without an engine room, names are only lowercased, so aliases of a service no longer compare
    // equal.
    const normalize = localEngines()?.normalizeZivuServiceName ?? (name => name.toLowerCase())
    // With no service name set, every model passes. With one set, a model lacking `owned_by` is
    // compared as an empty text.
    const isOfService = (model: ListedModel) => !zivuServiceName || normalize(textIn(model, 'owned_by') ?? '') === normalize(String(zivuServiceName))
    const models = listed.filter(isOfService).flatMap(zivuEntry)
    // An answer without a model of this service is treated like a failed request.
    return models.length > 0 ? models : listStored(provider)
  }
  catch (error) {
    logError('Failed to fetch models from Zivu CLI Proxy', error)
    return listStored(provider)
  }
}

function ollamaDetails(model: ListedModel): Record<string, unknown> {
  const details = recordIn(model, 'details')
  return {
    format: details.format,
    family: details.family,
    parameterSize: details.parameter_size,
    quantizationLevel: details.quantization_level,
    modifiedAt: model.modified_at,
    fileSize: model.size,
  }
}

async function listOllama(provider: Provider): Promise<Listed[]> {
  // In the desktop app, `vornLocal` has no models until the local engine is installed; a missing
  // engine room counts as not installed. This comes before `requireEndpoint`, so an absent address
  // is no error in that state.
  if (provider.providerId === 'vornLocal' && globalThis.desktopApi && !await localEngines()?.isLocalAIInstalled())
    return []
  const endpoint = requireEndpoint(provider)
  return listOrRemember({
    recordId: provider.id,
    endpoint,
    // `unwrap` has to turn a failed result into an error, because `listOrRemember` falls back only
    // when `list` rejects.
    list: async () => (await fetchOllamaModels(endpoint, provider.credentials?.apiKey)).unwrap().models.flatMap((model) => {
      const name = textIn(model, 'name', 'model')
      const maxContextSize = contextSizeFromModelMetadata(recordIn(model, 'details'))
      return name
        ? [{
            id: name,
            name,
            metadata: {
              ...findOllamaModelDetailsFromRegistry(name, textsIn(model.capabilities)),
              ...maxContextSize ? { maxContextSize } : {},
              details: ollamaDetails(model),
            },
          }]
        : []
    }),
    // Only the ids of stored entries are used. With no capabilities given, purposes are derived
    // from the name.
    stored: () => storedEntries(provider).map(({ id }) => ({ id, name: id, metadata: findOllamaModelDetailsFromRegistry(id) })),
  })
}

/**
 * Kinds without a branch of their own end at `listStored`, which sends no request.
 */
function list(provider: Provider): Listed[] | Promise<Listed[]> {
  const { providerId } = provider
  if (isOllamaCompatibleProvider(providerId))
    return listOllama(provider)
  if (isZivuCliProxyProvider(providerId))
    return listZivu(provider)
  if (providerId === 'mlx')
    return listMlx(provider)
  if (providerId === 'mlxRemote')
    return listMlxRemote(provider)
  if (providerId === 'llamacpp')
    return storedEntries(provider).map(entry => withLogo(entry, VENDOR_LOOKS.llamacpp.icon))
  return listStored(provider)
}

/** The models that a provider has now. Only a missing address is a failure; a server that does not answer has those that it had before. */
export function listProviderModels(provider: Provider): Promise<Result<RegistryModel[]>> {
  // Calling `list` inside the async function makes its errors part of the `Result`. Model `m` of
  // provider `p1` gets the specific id `p1::m`, which keeps it apart from `m` of another provider.
  return Result.from(async () =>
    (await list(provider)).map(model => ({ ...model, providerId: provider.id, providerSpecificId: `${provider.id}::${model.id}` })),
  )
}
