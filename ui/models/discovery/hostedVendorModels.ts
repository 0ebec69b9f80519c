/*
 * Asks OpenAI, Anthropic, Google, DeepSeek and xAI for their models and turns each vendor's own
 * format into the same kind of entry. OpenAI's list comes from the general fetch for compatible
 * servers and is only filtered and corrected here; the others return an empty list without a
 * request when the key is blank. Entries without an id are dropped. Errors are logged and thrown
 * on, so that a vendor that fails is not taken for one without models; only xAI, which has three
 * lists, puts up with some of them failing.
 */
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { GOOGLE_VIDEO_MODEL, OPENAI_IMAGE_MODEL, XAI_IMAGE_MODEL, XAI_VIDEO_MODEL } from '../modelConstants.ts'
import { combinePurposes, contextSizeFromModelMetadata, labelOf, listIn, recordIn, textIn, textsIn } from './listedModel.ts'
import { findCatalogueModels } from './modelCatalogue.ts'
import { bearer, requestJson, resolveListAddress } from './modelListRequest.ts'
import { fetchOpenAICompatibleModels } from './openAICompatibleModels.ts'

const isBlank = (token: string | null | undefined) => !token?.trim()
const NAME_KEYS = ['display_name', 'title', 'name']
/**
 * Made for spreading: for null, undefined or 0 the entry gets no `maxContextSize` at all.
 */
const withSize = (maxContextSize: number | null | undefined) => maxContextSize ? { maxContextSize } : {}

/** The list also names these, which speak, listen or moderate: nobody can chat with them. */
const NO_OPENAI_CHAT_MODEL = /moderation|whisper|tts|transcribe|realtime|gpt-(?:audio|live)|audio-preview|^(?:babbage|davinci)/

/**
 * Undefined means that the id says nothing special, and the caller keeps the purpose already
 * found.
 */
function openAIPurpose(id: string): ModelPurposes | undefined {
  if (OPENAI_IMAGE_MODEL.test(id))
    return { image: true }
  if (id.startsWith('sora'))
    return { video: true }
  return undefined
}

export async function fetchOpenAIModels(request: ModelListRequest): Promise<ProviderModelEntry[]> {
  const models = await fetchOpenAICompatibleModels(request)
  // `gpt-4o-transcribe` is dropped here, while `gpt-image-2` stays and has its purpose replaced as
  // a whole, so no `text` or `streaming` is left over.
  return models.filter(({ id }) => !NO_OPENAI_CHAT_MODEL.test(id)).map(model => ({ ...model, purpose: openAIPurpose(model.id) ?? model.purpose }))
}

function anthropicThinks(model: ListedModel): boolean {
  const thinking = recordIn(recordIn(model, 'capabilities'), 'thinking')
  const types = recordIn(thinking, 'types')
  // One of the three places is enough: a model whose only mark is `types.adaptive.supported`
  // thinks.
  return [thinking, recordIn(types, 'adaptive'), recordIn(types, 'enabled')].some(({ supported }) => supported === true)
}

export async function fetchAnthropicModels(
  { endpoint, token, headers, modelsFetchPath = 'models', signal, fetchFn }: ModelListRequest,
): Promise<ProviderModelEntry[]> {
  if (isBlank(token))
    return []
  try {
    // Just one page is read, hence the high limit. The caller's headers are spread last and win
    // over those set here.
    const answer = await requestJson(resolveListAddress(endpoint, modelsFetchPath, { limit: '1000' }), {
      headers: { 'x-api-key': token!.trim(), 'anthropic-version': '2023-06-01', 'anthropic-dangerous-direct-browser-access': 'true', ...headers },
      signal,
      fetchFn,
    })
    return (listIn(answer, 'data') ?? []).flatMap((model) => {
      const id = textIn(model, 'id')
      return id
        ? [{
            id,
            label: labelOf(model, NAME_KEYS, id),
            purpose: { text: true, streaming: true, vision: true, ...anthropicThinks(model) ? { thinking: true } : {} },
          }]
        : []
    })
  }
  catch (error) {
    logError('Error fetching models from Anthropic endpoint', error)
    throw error
  }
}

/** Nothing for a model that can only be called in ways of its own. */
function googlePurpose(model: ListedModel, id: string): ModelPurposes | undefined {
  const thinking = model.thinking === true
  // The id decides before the methods do: `gemini-omni-1.2-flash` lists `generateContent`, yet
  // counts as a video model only.
  if (GOOGLE_VIDEO_MODEL.test(id))
    return { thinking, video: true }
  const purpose: ModelPurposes = {}
  const methods = textsIn(model.supportedGenerationMethods)
  for (const method of methods) {
    if (method === 'generateContent')
      Object.assign(purpose, { text: true, streaming: true, vision: true })
    else if (method === 'generateImage')
      Object.assign(purpose, { image: true, vision: true })
    // The vendor first documented `embedText`, and now sends `embedContent`.
    else if (method === 'embedText' || method === 'embedContent')
      purpose.embedding = true
    else if (method.toLowerCase().includes('video'))
      purpose.video = true
  }
  // A model that lists no methods is taken for a chat model. One that lists only unknown methods,
  // such as `generateAnswer`, gets no purpose and is left out.
  if (methods.length === 0)
    Object.assign(purpose, { text: true, streaming: true })
  // `thinking` joins only after the count, as even `thinking: false` would make an empty purpose
  // look filled.
  return Object.keys(purpose).length > 0 ? { thinking, ...purpose } : undefined
}

export async function fetchGoogleModels(
  { endpoint, token, headers, modelsFetchPath = 'models', signal, fetchFn }: ModelListRequest,
): Promise<ProviderModelEntry[]> {
  if (isBlank(token))
    return []
  try {
    const answer = await requestJson(resolveListAddress(endpoint, modelsFetchPath, { key: token!.trim(), pageSize: '1000' }), { headers, signal, fetchFn })
    return (listIn(answer, 'models') ?? []).flatMap((model) => {
      const id = textIn(model, 'name')?.replace(/^models\//, '')
      // A missing limit becomes NaN and then undefined, as does 0, so no size is claimed.
      const size = Number(model.inputTokenLimit) || undefined
      const purpose = id && googlePurpose(model, id)
      return purpose ? [{ id, label: labelOf(model, ['displayName'], id), purpose, ...withSize(size) }] : []
    })
  }
  catch (error) {
    logWarn('Error fetching models from Google endpoint', error)
    throw error
  }
}

export async function fetchDeepSeekModels({ endpoint, token, headers, signal, fetchFn }: ModelListRequest): Promise<ProviderModelEntry[]> {
  if (isBlank(token))
    return []
  try {
    const answer = await requestJson(resolveListAddress(endpoint, 'models'), { headers: { ...bearer(token), ...headers }, signal, fetchFn })
    return (listIn(answer, 'data') ?? []).flatMap((model) => {
      const id = textIn(model, 'id')
      if (!id)
        return []
      // The catalogue only fills gaps: what the vendor's answer says about label, efforts, vision
      // and size comes first.
      const known = findCatalogueModels('deepseek').find(entry => entry.id === id)
      const levels = textsIn(recordIn(model, 'effort').supported_levels)
      const efforts = levels.length > 0 ? levels : known?.supportedReasoningEfforts
      // A list of inputs decides even when it is empty; the catalogue is asked only when there is
      // none.
      const vision = Array.isArray(model.input_modalities) ? model.input_modalities.includes('image') : known?.purpose?.vision ?? false
      // The window is handed over as `n_ctx`, a name that the shared reader of context sizes
      // takes.
      return [{
        id,
        label: labelOf(model, ['name'], known?.label ?? id),
        purpose: { text: true, coding: true, streaming: true, tools: true, vision, ...efforts?.length || known?.purpose?.thinking ? { thinking: true } : {} },
        ...efforts ? { supportedReasoningEfforts: efforts } : {},
        ...withSize(contextSizeFromModelMetadata({ n_ctx: model.context_window }) ?? known?.maxContextSize),
      }]
    })
  }
  catch (error) {
    logError('Error fetching models from DeepSeek endpoint', error)
    throw error
  }
}

function xaiPurpose(path: string, model: ListedModel, id: string): ModelPurposes {
  const inputs = textsIn(model.input_modalities)
  const outputs = textsIn(model.output_modalities)
  // Holds a row for each of the three paths that `fetchXaiModels` asks for; a new path needs a row
  // here, or the lookup gives undefined and the next step throws.
  const found = {
    'language-models': {
      text: inputs.includes('text'),
      vision: inputs.includes('image'),
      image: outputs.includes('image') || XAI_IMAGE_MODEL.test(id),
      video: outputs.includes('video') || XAI_VIDEO_MODEL.test(id),
    },
    'image-generation-models': { image: true, vision: inputs.includes('image') },
    'video-generation-models': { video: true, vision: inputs.includes('image'), image: outputs.includes('image') },
  }[path]!
  // Only true purposes are kept, so a language model with text alone becomes `{ text: true }`.
  return Object.fromEntries(Object.entries(found).filter(([, isTrue]) => isTrue))
}

async function fetchXaiList(path: string, { endpoint, token, headers, signal, fetchFn }: ModelListRequest): Promise<ProviderModelEntry[]> {
  try {
    const answer = await requestJson(resolveListAddress(endpoint, path), { headers: { ...bearer(token), ...headers }, signal, fetchFn })
    return (listIn(answer, 'models', 'data') ?? []).flatMap((model) => {
      const id = textIn(model, 'id')
      // The first alias is preferred as label: `grok` with the alias `Grok` is shown as `Grok`.
      const alias = textsIn(model.aliases)[0]
      return id ? [{ id, label: alias || labelOf(model, ['display_name', 'name'], id), purpose: xaiPurpose(path, model, id) }] : []
    })
  }
  catch (error) {
    logError(`Error fetching xAI models from ${path}`, error)
    throw error
  }
}

export async function fetchXaiModels(request: ModelListRequest): Promise<ProviderModelEntry[]> {
  if (isBlank(request.token))
    return []
  // Waits for all three lists whatever becomes of each, so one that fails does not cost the models
  // of the others.
  const answers = await Promise.allSettled(['language-models', 'image-generation-models', 'video-generation-models'].map(path => fetchXaiList(path, request)))
  const lists = answers.flatMap(answer => answer.status === 'fulfilled' ? [answer.value] : [])
  // No list at all means that all three requests were rejected, so the first answer surely holds a
  // reason. A list that arrived empty still counts as a list.
  if (lists.length === 0)
    throw (answers[0] as PromiseRejectedResult).reason
  const merged = new Map<string, ProviderModelEntry>()
  for (const entry of lists.flat()) {
    const earlier = merged.get(entry.id)
    // A model named in several lists gets the purposes of all of them in a single entry, which
    // keeps the place of its first mention.
    const purpose = combinePurposes(earlier?.purpose, entry.purpose)
    // Set only where nothing is known yet, so an explicit false would stay.
    if (purpose.text)
      purpose.streaming ??= true
    merged.set(entry.id, { id: entry.id, label: entry.label.trim() || earlier?.label || entry.id, purpose })
  }
  return [...merged.values()]
}
