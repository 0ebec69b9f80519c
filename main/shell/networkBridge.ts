import type { RequestInit, Response } from 'undici'
import type { DesktopNetworkRequest, DesktopNetworkResponseMeta } from '#shared/channels/network.ts'
import type { Caller, DesktopArea } from './channelRegistry.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import { createDesktopNetworkResponseChannels, DESKTOP_NETWORK_CHANNELS } from '#shared/channels/network.ts'
import { isSilenceError, outsideFetch, SILENCE_LIMIT_MINUTES } from './outsideFetch.ts'

/** Carries out the page's HTTP requests and streams the answers back. */
export function createNetworkBridgeArea({ log }: { log: Pick<DesktopLogger, 'error'> }): DesktopArea {
  const controllers = new Map<string, AbortController>()

  async function answer(caller: Caller, payload: DesktopNetworkRequest | undefined): Promise<DesktopNetworkResponseMeta> {
    const { requestId, url, method, headers, body } = payload ?? {} as Partial<DesktopNetworkRequest>
    if (typeof requestId !== 'string' || !requestId || typeof url !== 'string' || typeof method !== 'string') {
      // Headers and body hold keys, and so may the query.
      log.error('Received invalid desktop network payload', { requestId, method, url: withoutQuery(url) })
      throw new Error('Invalid fetch request payload')
    }
    const controller = new AbortController()
    controllers.set(requestId, controller)
    const channels = createDesktopNetworkResponseChannels(requestId)
    let response: Response
    try {
      response = await outsideFetch(url, {
        method,
        headers,
        signal: AbortSignal.any([controller.signal, caller.gone]),
        cache: headers?._cache as RequestInit['cache'],
        body,
      })
    }
    catch (error) {
      controllers.delete(requestId)
      const failure = new Error(describeFailure(error))
      caller.send(channels.error, { message: failure.message })
      throw failure
    }
    void stream(caller, requestId, response)
    return { status: response.status, statusText: response.statusText, headers: [...response.headers] }
  }

  async function stream(caller: Caller, requestId: string, response: Response) {
    const channels = createDesktopNetworkResponseChannels(requestId)
    try {
      for await (const piece of response.body ?? []) {
        if (piece.length > 0)
          caller.send(channels.chunk, { chunk: piece })
        await caller.drained()
      }
      caller.send(channels.done, {})
    }
    catch (error) {
      caller.send(channels.error, { message: describeFailure(error) })
    }
    finally {
      controllers.delete(requestId)
    }
  }

  return {
    register(channels) {
      channels.handleFrom(DESKTOP_NETWORK_CHANNELS.REQUEST, answer)
      channels.listen(DESKTOP_NETWORK_CHANNELS.ABORT, (payload) => {
        controllers.get(payload?.requestId)?.abort()
        controllers.delete(payload?.requestId)
      })
    },
    unregister(channels) {
      channels.removeHandler(DESKTOP_NETWORK_CHANNELS.REQUEST)
      channels.removeListeners(DESKTOP_NETWORK_CHANNELS.ABORT)
    },
  }
}

/** The client says only "fetch failed"; what went wrong stands in the cause. */
function describeFailure(error: unknown): string {
  const { message, cause } = error as Error
  if (isSilenceError(error) || isSilenceError(cause))
    return `The server has sent nothing for ${SILENCE_LIMIT_MINUTES} minutes`
  const reason = cause instanceof Error ? cause.message || (cause as NodeJS.ErrnoException).code : undefined
  return reason ?? message
}

function withoutQuery(address: unknown): unknown {
  return typeof address === 'string' ? address.replace(/[?#].*/s, '') : address
}
