/*
 * Asks OpenRouter for its general, embedding and video lists at the same time and merges them into
 * one entry per model id. Each list has its own rule for purposes, and the merge joins what they
 * say about the same model. A list that fails is only logged while another one succeeds. An abort
 * or a refused key is checked before that and discards whatever the lists brought.
 */
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListError, ModelListRequest } from './modelListRequest.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { combinePurposes, contextSizeFromModelMetadata, labelOf, listIn, recordIn, textIn, textsIn } from './listedModel.ts'
import { bearer, requestJson, resolveListAddress } from './modelListRequest.ts'

/** What goes in and what comes out tells what a model is for. */
function inferPurposeFromModalities(model: ListedModel, isEmbedding = false): ModelPurposes {
  const architecture = recordIn(model, 'architecture')
  const modality = textIn(architecture, 'modality')?.toLowerCase() ?? ''
  const inputs = [...textsIn(architecture.input_modalities), ...textsIn(model.input_modalities)]
  const outputs = [...textsIn(architecture.output_modalities), ...textsIn(model.output_modalities)]
  // "text+image->text" splits into "text+image" and "text", which gives `text` and `vision`.
  // "text+image->image" gives `image` alone, since vision needs text output.
  const [modalityIn = '', modalityOut = ''] = modality.split('->')
  const text = modalityOut.includes('text') || outputs.includes('text')
  const found: ModelPurposes = {
    embedding: isEmbedding || modality.includes('embedding') || outputs.some(output => output.includes('embedding')),
    text,
    video: modalityOut.includes('video') || outputs.includes('video'),
    image: modalityOut.includes('image') || outputs.includes('image'),
    // Models that only make pictures take them, too, but cannot describe them.
    vision: text && (modalityIn.includes('image') || inputs.some(name => name.includes('image'))),
  }
  // Only what is true stays, so a purpose that was not found is a missing key and not `false`.
  return Object.fromEntries(Object.entries(found).filter(([, isTrue]) => isTrue))
}

interface ModelList { path?: string, query?: Record<string, string>, failure: string, purposeOf: (model: ListedModel) => ModelPurposes }

/**
 * The order counts: the merge starts from the entry of the earliest list that has a model. A list
 * without a `path` uses the caller's `modelsFetchPath`.
 */
const lists: ModelList[] = [
  { query: { output_modalities: 'all' }, failure: 'Error fetching OpenRouter chat/text models', purposeOf: model => inferPurposeFromModalities(model) },
  { path: 'embeddings/models', failure: 'Error fetching OpenRouter embedding models', purposeOf: model => inferPurposeFromModalities(model, true) },
  { path: 'videos/models', failure: 'Error fetching OpenRouter video models', purposeOf: () => ({ video: true }) },
]

/** How much a model can think; "none" among them when it can also do without. */
function effortsIn(model: ListedModel): string[] {
  const { mandatory, supported_efforts: supported } = recordIn(model, 'reasoning')
  const efforts = textsIn(supported)
  // With mandatory reasoning, "none" cannot be offered: ["none", "high"] becomes ["high"], and a
  // model that names no efforts gets ["low"].
  if (mandatory === true)
    return efforts.length > 0 ? efforts.filter(effort => effort !== 'none') : ['low']
  // Here ["low", "high"] becomes ["none", "low", "high"]; the set drops a second "none" if the
  // model lists it itself. Without named efforts the result stays empty, and `toEntry` then omits
  // the field.
  return efforts.length > 0 ? [...new Set(['none', ...efforts])] : []
}

/**
 * Returns an array so that `flatMap` drops a model without an id, while the rest of its list is
 * kept.
 */
function toEntry(model: ListedModel, purpose: ModelPurposes): ProviderModelEntry[] {
  const id = textIn(model, 'id')
  if (!id)
    return []
  const supportedReasoningEfforts = effortsIn(model)
  const maxContextSize = contextSizeFromModelMetadata(model)
  const frameImages = textsIn(model.supported_frame_images)
  return [{
    id,
    label: labelOf(model, ['name'], id),
    purpose,
    ...frameImages.length > 0 ? { frameImages } : {},
    ...supportedReasoningEfforts.length > 0 ? { supportedReasoningEfforts } : {},
    ...maxContextSize ? { maxContextSize } : {},
  }]
}

/**
 * Keeps the first entry of each id, at its place in the order, and changes that object itself.
 * Reasoning efforts and context size come from the first entry alone; a later one can only add
 * purposes, replace the frame images or supply a label.
 */
function mergeEntries(entries: ProviderModelEntry[]): ProviderModelEntry[] {
  const merged = new Map<string, ProviderModelEntry>()
  for (const entry of entries) {
    const first = merged.get(entry.id)
    if (!first) {
      merged.set(entry.id, entry)
      continue
    }
    first.purpose = combinePurposes(first.purpose, entry.purpose)
    if (entry.frameImages)
      first.frameImages = entry.frameImages
    // A label equal to the id says nothing more than the id, so the next list may offer a better
    // one.
    if (first.label === first.id)
      first.label = entry.label
  }
  // This has to wait until all entries are merged, because a later list can still add text to a
  // model that first looked like a pure embedding model.
  for (const { purpose } of merged.values()) {
    if (purpose?.embedding && !purpose.text && !purpose.vision)
      purpose.streaming = false
  }
  return [...merged.values()]
}

/** OpenRouter lists its models even for a wrong key, so the key is checked separately. */
async function findRefusal({ endpoint, token, headers, signal, fetchFn }: ModelListRequest): Promise<Error | undefined> {
  if (!token?.trim())
    return undefined
  const answer = await Result.from(() => requestJson(resolveListAddress(endpoint, 'key'), { headers: { ...bearer(token), ...headers }, signal, fetchFn }))
  // Only 401 and 403 count as a refusal. A timeout or a 429 on this side request must not discard
  // lists that did arrive.
  return answer.isErr && [401, 403].includes((answer.error as ModelListError).status ?? 0) ? answer.error : undefined
}

export async function fetchOpenRouterModels(
  { endpoint, token, modelsFetchPath = 'models', headers, signal, fetchFn }: ModelListRequest,
): Promise<ProviderModelEntry[]> {
  // `allSettled` waits for all three lists and keeps their order, so one failure does not cut off
  // the others.
  const [refusal, answers] = await Promise.all([
    findRefusal({ endpoint, token, headers, signal, fetchFn }),
    Promise.allSettled(lists.map(async ({ path, query, purposeOf }) => {
      const answer = await requestJson(resolveListAddress(endpoint, path ?? modelsFetchPath, query), {
        headers: { ...bearer(token), ...headers },
        signal,
        fetchFn,
      })
      return (listIn(answer, 'data') ?? []).flatMap(model => toEntry(model, purposeOf(model)))
    })),
  ])
  // Comes before the logging, or a cancelled search would be reported as three failed lists.
  if (signal?.aborted)
    throw signal.reason ?? new DOMException('The operation was aborted', 'AbortError')
  if (refusal)
    throw refusal
  // The index fits because `answers` has the order of `lists`.
  answers.forEach((answer, index) => answer.status === 'rejected' && logError(lists[index]!.failure, answer.reason))
  if (answers.every(({ status }) => status === 'rejected')) {
    throw new Error('Failed to fetch OpenRouter models from models, embeddings/models, and videos/models endpoints', {
      cause: (answers[0] as PromiseRejectedResult).reason,
    })
  }
  // An answer without a `data` list counts as a success with no models, so the result can be empty
  // without an error.
  return mergeEntries(answers.flatMap(answer => answer.status === 'fulfilled' ? answer.value : []))
}
