import type { EmbeddingModelV4, SharedV4ProviderOptions } from '@ai-sdk/provider'
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { promiseTimeout } from '@vueuse/core'
import { prettifyModelName } from '#shared/models/prettifyModelName.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { askSettledServer } from '#ui/models/call/modelServer.ts'
import { describeModelError, findExplanation, waitOf } from '#ui/models/call/refusals/describeModelError.ts'
import { timeFor } from '#ui/models/call/timeFor.ts'
import { localEngines } from '#ui/models/discovery/localEngines.ts'
import { bearer } from '#ui/models/discovery/modelListRequest.ts'
import { VENDOR_LOOKS } from '#ui/models/discovery/vendorLooks.ts'
import { withoutOpenAIPath } from '#ui/models/providers/splitInferenceEndpoint.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { DEFAULT_EMBEDDING_MODEL_PROVIDER_ID } from '../records/composeSettings.ts'
import { embedInBatches } from './embedInBatches.ts'
import { isQuotaUsedUp } from './serviceLimits.ts'
import { textFormOf } from './textForms.ts'
import { isTransientEmbeddingTransportError, readEmbeddingTransportTags, tagEmbeddingTransportError } from './transportErrors.ts'
import { UnusableModel } from './unusableModel.ts'

export interface EmbeddingModelReference { id: string, providerId: string }

const RETRY_DELAYS = [500, 1500, 4000]
/** A compose gives a computer that wakes up time to find its network. */
const PATIENT_RETRY_DELAYS = [...RETRY_DELAYS, 10_000]
const LONGEST_DELAY = 60_000
/** A compose goes on asking for so long when a service takes only so many texts a minute. */
const PATIENCE = 15 * 60_000
/** Some models take one text a request: a batch would ask them for all at the same time. */
const REQUESTS_AT_ONCE = 4

const wait = (ms: number, signal?: AbortSignal) => signal ? untilAborted(promiseTimeout(ms), signal) : promiseTimeout(ms)

async function findProvider(providerId: string) {
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady(providerId)
  return registry.findLanguageModelProvider({ providerId })
}

/** An engine of this machine is waited for while it starts. Where a restart has cut off an answer, the next server gives it. */
async function askServerOf<T>(provider: LanguageModelProvider | undefined, signal: AbortSignal | undefined, ask: () => Promise<T>): Promise<T> {
  const server = provider && await localEngines()?.findModelServer(provider)
  return server ? askSettledServer(server.untilSettled, ask, signal) : ask()
}

/** Texts of all requests under way: a small server reads them one after the other. */
let textsUnderWay = 0

/** Time enough for a model that has to be loaded first. A provider's server that takes longer has gone silent. */
const timeLimitNow = () => 60_000 + 2000 * textsUnderWay

/** When a time limit ends so late by the clock, the computer has slept meanwhile. */
const SLEPT_MS = 10_000

/** Ends a request that takes too long, with an error that counts as one of transport. A request during which the computer slept is made again. */
async function withTimeLimit<T>(
  texts: string[],
  { providerId, signal }: Pick<EmbedOptions, 'providerId' | 'signal'>,
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  textsUnderWay += texts.length
  const ms = timeFor({ providerId }, timeLimitNow())
  const begunAt = Date.now()
  const limit = AbortSignal.timeout(ms)
  const either = AbortSignal.any([limit, ...signal ? [signal] : []])
  try {
    return await untilAborted(ask(either), either)
  }
  catch (error) {
    signal?.throwIfAborted()
    if (!limit.aborted)
      throw error
    if (Date.now() - begunAt > ms + SLEPT_MS)
      return await withTimeLimit(texts, { providerId, signal }, ask)
    throw tagEmbeddingTransportError(new Error(`The embedding service timed out after ${Math.round(ms / 1000)} seconds`), {
      embeddingTransportTransient: true,
      embeddingTransportRetryExhausted: true,
    })
  }
  finally {
    textsUnderWay -= texts.length
  }
}

async function embedOnDevice(texts: string[], modelId: string): Promise<number[][]> {
  if (!isRunningAsApp)
    throw new Error('On-device embeddings are only available in the desktop app. Select a web-capable embedding provider.')
  return (await requireDesktopApi().sendAndReceive('transformer:runTransformation', { texts, modelId })).map(vector => Array.from(vector))
}

/** Names the model in place of the path by which the engine knows it. */
function describeRefusal(status: number, answer: string, modelId: string): Error {
  const said = findExplanation(tryParseJson(answer)) ?? answer.slice(0, 500)
  const model = prettifyModelName(modelId)
  return said.includes(modelId) && /not found/i.test(said)
    ? new UnusableModel(t('modelCall.notInstalled', { engine: VENDOR_LOOKS.llamacpp.label, model }), { cause: said })
    : new Error(`The embedding server answered ${status}: ${said.replaceAll(modelId, model)}`)
}

async function embedByLlamaCpp(texts: string[], { id, providerId }: EmbeddingModelReference, signal?: AbortSignal): Promise<number[][]> {
  const provider = await findProvider(providerId)
  const { substituteEnvVars } = useEnvironmentsStore()
  const endpoint = substituteEnvVars(provider?.metadata.extras?.inferenceEndpoint as string | undefined)
  if (!endpoint)
    throw new Error('LLaMA.cpp inference endpoint is not configured.')
  return askServerOf(provider, signal, () => withTimeLimit(texts, { providerId, signal }, async (signal) => {
    const response = await (getDesktopFetch() ?? fetch)(`${withoutOpenAIPath(endpoint.replace(/\/+$/, ''))}/v1/embeddings`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...bearer(substituteEnvVars(provider?.metadata.credentials?.apiKey)) },
      body: JSON.stringify({ input: texts, model: id }),
      signal,
    })
    if (!response.ok)
      throw describeRefusal(response.status, await response.text(), id)
    return ((await response.json()) as { data: { embedding: number[] }[] }).data.map(({ embedding }) => embedding)
  }))
}

export interface EmbeddingOptions {
  signal?: AbortSignal
  /** The model learns which texts are questions and which come from documents. */
  hasMarkedTexts?: boolean
  /** Called when the service takes no more for now and is asked again later. */
  onBusy?: () => void
}

interface EmbedOptions extends EmbeddingOptions {
  providerId: string
  providerOptions?: SharedV4ProviderOptions
  /** True for texts of documents. For a question somebody waits. */
  isPatient: boolean
}

const LONG_TEXT = 2000
/** Some versions of Ollama answer only "EOF" when a text is longer than they can read at once. */
const breaksOff = (error: unknown) => /\bEOF\b/.test((error as Error).message)

/** A service that drops the connection or is busy is asked again. */
async function embedWithRetries(model: EmbeddingModelV4, texts: string[], options: EmbedOptions): Promise<number[][]> {
  const { signal, onBusy, providerOptions, isPatient } = options
  const { embedMany } = await import('ai')
  const patienceEnds = Date.now() + PATIENCE
  const delays = isPatient ? PATIENT_RETRY_DELAYS : RETRY_DELAYS
  for (let attempt = 0; ;) {
    try {
      // `maxRetries` is 0, since repetitions by the package would multiply with ours.
      return await withTimeLimit(
        texts,
        options,
        async abortSignal =>
          (await embedMany({ model, values: texts, maxRetries: 0, maxParallelCalls: REQUESTS_AT_ONCE, abortSignal, providerOptions })).embeddings,
      )
    }
    catch (error) {
      if (signal?.aborted)
        throw error
      if (breaksOff(error) && texts.some(({ length }) => length > LONG_TEXT))
        throw new Error(`The input is too long for the model: ${(error as Error).message}`)
      if (!isTransientEmbeddingTransportError(error) || isQuotaUsedUp(error))
        throw describeModelError(error)
      const wished = (waitOf(error) ?? 0) * 1000
      const isBusy = isPatient && (error as { statusCode?: number }).statusCode === 429
      const rest = wished || LONGEST_DELAY
      if (isBusy && Date.now() + rest < patienceEnds) {
        logDebug(`[ks2] the embedding service takes no more now; going on in ${rest} ms`, error)
        onBusy?.()
        await wait(rest, signal)
        continue
      }
      // After a timeout the server is not asked again: the user has waited long enough.
      const isExhausted = isBusy || attempt >= delays.length || readEmbeddingTransportTags(error)?.embeddingTransportRetryExhausted === true
      tagEmbeddingTransportError(error as Error, {
        embeddingTransportTransient: true,
        ...isExhausted && { embeddingTransportRetryExhausted: true },
        embeddingTransportRetryAttempts: attempt,
        embeddingTransportAttemptCount: attempt + 1,
      })
      if (isExhausted)
        throw error
      logWarn('[ks2] transient embedding transport error; retrying', {
        model: model.modelId,
        batchSize: texts.length,
        attempt: attempt + 1,
        maxRetries: delays.length,
        delay: delays[attempt],
        error,
      })
      await wait(Math.max(delays[attempt]!, Math.min(LONGEST_DELAY, wished)), signal)
      attempt++
    }
  }
}

/** By a provider of the user's. */
async function embedByProvider(texts: string[], { id, providerId }: EmbeddingModelReference, options: EmbedOptions): Promise<number[][]> {
  const provider = await findProvider(providerId)
  if (!provider)
    throw new UnusableModel(t('knowledgeStack.problems.modelMissing', { id }))
  const client = provider.metadata.coreInferenceProvider() as Record<'embeddingModel' | 'textEmbeddingModel', unknown>
  const factory = client.embeddingModel ?? client.textEmbeddingModel
  if (!factory)
    throw new UnusableModel(t('knowledgeStack.problems.noEmbeddings'))
  if (typeof factory !== 'function')
    throw new TypeError(`Provider ${providerId} embedding method is not a function`)
  const model = factory.call(client, id) as EmbeddingModelV4
  return embedInBatches(`${providerId} ${id}`, texts, batch => askServerOf(provider, options.signal, () => embedWithRetries(model, batch, options)))
}

/** A text's meaning as numbers, in which what is alike lies close together. A single text is a question, a list comes from documents. */
export async function generateEmbeddings(input: string, model: EmbeddingModelReference, options?: EmbeddingOptions): Promise<number[]>
export async function generateEmbeddings(input: string[], model: EmbeddingModelReference, options?: EmbeddingOptions): Promise<number[][]>
export async function generateEmbeddings(
  input: string | string[],
  model: EmbeddingModelReference,
  options: EmbeddingOptions = {},
): Promise<number[] | number[][]> {
  const { signal, hasMarkedTexts } = options
  const isPatient = Array.isArray(input)
  const { prefix = '', providerOptions } = hasMarkedTexts ? textFormOf(model.id, isPatient ? 'document' : 'query') : {}
  const texts = [input].flat().map(text => prefix + text)
  logDebug(`Generating embeddings for ${texts.length} text(s) using model:`, model)
  const isLlamaCpp = async () => model.providerId === 'llamacpp' || (await findProvider(model.providerId))?.metadata.providerId === 'llamacpp'
  const vectors = model.providerId === DEFAULT_EMBEDDING_MODEL_PROVIDER_ID
    ? await (signal ? untilAborted(embedOnDevice(texts, model.id), signal) : embedOnDevice(texts, model.id))
    : await isLlamaCpp()
      ? await embedByLlamaCpp(texts, model, signal)
      : await embedByProvider(texts, model, { ...options, providerId: model.providerId, providerOptions, isPatient })
  return Array.isArray(input) ? vectors : vectors[0] ?? []
}
