/*
 * Reads the model lists of LM Studio and of the Zivu CLI proxy and turns them into provider
 * entries. Both request a JSON answer, take its records from `data` or `models`, and drop those
 * without a usable id. They differ on failure: `fetchLmStudioModels` logs and rethrows, while
 * `fetchZivuCliProxyModels` logs and returns an empty list. `requestZivuModels` lets errors
 * through, so a caller with its own fallback can tell failure from an empty list.
 */
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { isRecord } from '#shared/isRecord.ts'
import { logError } from '#ui/core/log/log.ts'
import { contextSizeFromModelMetadata, labelOf, listIn, recordIn, textIn, textsIn } from './listedModel.ts'
import { bearer, invalidModelsResponse, requestJson, resolveListAddress } from './modelListRequest.ts'

/** The efforts that a model knows, in the words that all vendors share. "on" is left out: it is the default. */
function lmStudioEfforts(model: ListedModel): string[] {
  const options = textsIn(recordIn(recordIn(model, 'capabilities'), 'reasoning').allowed_options)
  // Options `off`, `low`, `on` become `none`, `low`.
  return options.filter(option => option !== 'on').map(option => option === 'off' ? 'none' : option)
}

/** Newer servers tell what a model is; older ones named its abilities in a list. */
function lmStudioPurpose(model: ListedModel): ModelPurposes {
  if (textIn(model, 'type')?.startsWith('embedding'))
    return { embedding: true, streaming: false }
  // `capabilities` may be a record or a list. The flags are read from the record form, and
  // `textsIn` below gives an empty list for it.
  const { vision, trained_for_tool_use: callsTools } = recordIn(model, 'capabilities')
  return {
    text: true,
    streaming: true,
    ...vision === true || model.type === 'vlm' ? { vision: true } : {},
    ...callsTools === true || textsIn(model.capabilities).includes('tool_use') ? { tools: true } : {},
  }
}

function lmStudioEntry(model: ListedModel): ProviderModelEntry[] {
  // Only the first loaded instance is looked at; the empty default covers a model that is not
  // loaded.
  const [instance = {}] = listIn(model, 'loaded_instances') ?? []
  // The model's own keys come first, and a display name serves as id only when nothing better
  // exists.
  const id = textIn(model, 'key', 'model', 'id') ?? textIn(instance, 'id') ?? textIn(model, 'name', 'title')
  if (!id)
    return []
  // The size that the instance was loaded with wins over the model's own. With 8192 in
  // `config.context_length` and 131072 in the model's `max_context_length`, the result is 8192.
  const maxContextSize = contextSizeFromModelMetadata(recordIn(instance, 'config')) ?? contextSizeFromModelMetadata(model)
  const efforts = lmStudioEfforts(model)
  return [{
    id,
    label: labelOf(model, ['display_name', 'title', 'name', 'model', 'key', 'id'], id),
    purpose: { ...lmStudioPurpose(model), ...efforts.length > 0 ? { thinking: true } : {} },
    ...efforts.length > 0 ? { supportedReasoningEfforts: efforts } : {},
    ...maxContextSize ? { maxContextSize } : {},
  }]
}

/** Adds the path of the server's own interface to an address that is only a host. */
const lmStudioAddress = (endpoint: string) => URL.parse(endpoint)?.pathname === '/' ? new URL('/api/v1', endpoint).href : endpoint

export async function fetchLmStudioModels(
  { endpoint, token, headers, modelsFetchPath = 'models', ...request }: ModelListRequest,
): Promise<ProviderModelEntry[]> {
  try {
    // The caller's headers are spread last, so they override the bearer header under the same key.
    const answer = await requestJson(resolveListAddress(lmStudioAddress(endpoint), modelsFetchPath), { ...request, headers: { ...bearer(token), ...headers } })
    // The server answers an unknown path with a success that holds an `error`.
    if (isRecord(answer) && answer.error && !listIn(answer, 'data', 'models'))
      throw invalidModelsResponse(typeof answer.error === 'string' ? answer.error : 'Models response did not contain a list of models.')
    // An answer with neither list and no `error` gives an empty list.
    return (listIn(answer, 'data', 'models') ?? []).flatMap(lmStudioEntry)
  }
  catch (error) {
    logError('Error fetching models from LM Studio endpoint', error)
    throw error
  }
}

/** The proxy's list with what each entry says about its service. */
export async function requestZivuModels({ endpoint, token, headers, ...request }: ModelListRequest & { timeout?: number }): Promise<ListedModel[]> {
  // A path of `/v1` or `/v1/` needs only `models` added; any other, or an address that cannot be
  // parsed, gets `v1/models`.
  const path = /\/v1\/*$/.test(URL.parse(endpoint)?.pathname ?? '') ? 'models' : 'v1/models'
  return listIn(await requestJson(resolveListAddress(endpoint, path), { ...request, headers: { ...bearer(token), ...headers } }), 'data', 'models') ?? []
}

export function readZivuModel(model: ListedModel): ProviderModelEntry[] {
  const id = textIn(model, 'id', 'model')
  // Kept as the server words them; `zivuEntry` resolves them later.
  const efforts = textsIn(model.supported_reasoning_efforts)
  return id
    ? [{
        id,
        label: labelOf(model, ['display_name', 'title', 'name'], id),
        purpose: { text: true, streaming: true },
        ...efforts.length > 0 ? { supportedReasoningEfforts: efforts } : {},
      }]
    : []
}

export async function fetchZivuCliProxyModels(request: ModelListRequest): Promise<ProviderModelEntry[]> {
  try {
    return (await requestZivuModels(request)).flatMap(readZivuModel)
  }
  catch (error) {
    logError('Error fetching models from Zivu CLI Proxy endpoint', error)
    return []
  }
}
