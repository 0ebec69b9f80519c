import type { LanguageModelMiddleware } from 'ai'
import type { ModelServer } from '../discovery/localEngines.ts'
import { APICallError } from '@ai-sdk/provider'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { findExplanation } from './refusals/describeModelError.ts'

/** Waits while the engine starts. If a restart cuts off the call, the new server is asked again. */
export async function askSettledServer<T>(untilSettled: ModelServer['untilSettled'], ask: () => PromiseLike<T>, signal?: AbortSignal): Promise<T> {
  const untilReady = (failure?: unknown) => signal ? untilAborted(untilSettled(failure), signal) : untilSettled(failure)
  await untilReady()
  try {
    return await ask()
  }
  catch (error) {
    if (signal?.aborted || !await untilReady(error))
      throw error
    return ask()
  }
}

/**
 * For models of an engine on this machine: calls wait while it starts. Errors use the names that users know,
 * and are not retried, since only the user can mend them.
 */
export function modelServerMiddleware({ name, section, untilSettled, isRunning }: ModelServer, model: { id: string, label: string }): LanguageModelMiddleware {
  async function explain(error: unknown): Promise<unknown> {
    if (!APICallError.isInstance(error))
      return error
    if (error.statusCode === undefined)
      return await isRunning() ? error : new Error(t('modelCall.engineStopped', { engine: name, section: t(section) }), { cause: error })
    const said = findExplanation(tryParseJson(error.responseBody))
    if (!said?.includes(model.id))
      return error
    const reason = /failed to load/i.test(said) ? 'notLoaded' : /not found/i.test(said) ? 'notInstalled' : undefined
    return new Error(reason ? t(`modelCall.${reason}`, { engine: name, model: model.label }) : said.replaceAll(model.id, model.label), { cause: error })
  }

  const call = <T>(ask: () => PromiseLike<T>, signal: AbortSignal | undefined): Promise<T> =>
    askSettledServer(untilSettled, ask, signal).catch(async (error) => {
      throw await explain(error)
    })

  return {
    specificationVersion: 'v4',
    wrapGenerate: ({ doGenerate, params }) => call(doGenerate, params.abortSignal),
    wrapStream: ({ doStream, params }) => call(doStream, params.abortSignal),
  }
}
