import type { ListedModel } from './listedModel.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { LOCAL_LIST_TIMEOUT_MS } from '../modelConstants.ts'
import { splitInferenceEndpoint, withoutOpenAIPath } from '../providers/splitInferenceEndpoint.ts'
import { listIn } from './listedModel.ts'
import { bearer, ModelListError, requestJson, resolveListAddress } from './modelListRequest.ts'

interface OllamaModels { models: ListedModel[], baseURL: string }

/** Silent servers that were reported. They are asked again with every search for a model, and need no second report. */
const reported = new Set<string>()

/** What a server of the Ollama family has installed. */
export async function fetchOllamaModels(endpoint: string, apiKey?: string | null): Promise<Result<OllamaModels>> {
  const { baseURL: given = '', token } = splitInferenceEndpoint(endpoint)
  const baseURL = withoutOpenAIPath(given)
  let failure: unknown
  let address = baseURL
  for (const path of ['api/tags', 'tags']) {
    try {
      address = resolveListAddress(baseURL, path)
      const models = listIn(await requestJson(address, { headers: bearer(token ?? apiKey), timeout: LOCAL_LIST_TIMEOUT_MS }), 'models')
      if (!models)
        throw new Error('Invalid response format')
      reported.delete(baseURL)
      return Result.ok({ models, baseURL })
    }
    catch (error) {
      failure = error
      // Nobody answers at this address: another path would only take as long again.
      if (error instanceof ModelListError && error.status === undefined)
        break
    }
  }
  const error = failure instanceof Error ? failure : new Error('Failed to fetch Ollama models')
  logError('Failed to fetch Ollama models', error)
  // An unreadable address is left out: it may hold a token.
  const server = address.split('?')[0] || 'Ollama'
  if (!reported.has(baseURL))
    void useNotificationLogger().exposeError({ message: t('modelList.notFetched', { address: server }), metadata: { error: error.message, endpoint: server } })
  reported.add(baseURL)
  return Result.err(error)
}
