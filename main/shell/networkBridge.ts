/*
 * Makes HTTP requests for the page and sends the answers back in pieces. A large body comes first
 * through an upload and waits under its request id; `answer` then picks it up, fetches, and
 * returns status and headers while `stream` sends the body over channels named after the same id.
 * The two maps hold what is still under way, so that an abort can reach it.
 */
import type { RequestInit, Response } from 'undici'
import type { DesktopNetworkRequest, DesktopNetworkResponseMeta } from '#shared/channels/network.ts'
import type { Caller, DesktopArea } from './channelRegistry.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import type { Uploads } from './uploads.ts'
import { createDesktopNetworkResponseChannels, DESKTOP_NETWORK_CHANNELS } from '#shared/channels/network.ts'
import { isSilenceError, outsideFetch, SILENCE_LIMIT_MINUTES } from './outsideFetch.ts'
import { createUploads } from './uploads.ts'

interface NetworkBridgeOptions {
  uploads?: Uploads
  log: Pick<DesktopLogger, 'error'>
  answerLimit?: number
}

/** No text, picture or video is larger than the page can hold. A server that never ends would take all of the page's memory. */
const ANSWER_LIMIT = 512 * 1024 * 1024

const GATHER_MS = 5
/**
 * A threshold, not a maximum: with 200 KiB gathered, another 100 KiB go out together as 300 KiB.
 */
const MOST_GATHERED = 256 * 1024

/** Carries out the page's HTTP requests and streams the answers back. */
export function createNetworkBridgeArea({ uploads = createUploads(), log, answerLimit = ANSWER_LIMIT }: NetworkBridgeOptions): DesktopArea {
  const controllers = new Map<string, AbortController>()
  /** Large bodies that are ahead of their requests; empty until they are complete. */
  const uploaded = new Map<string, Uint8Array | undefined>()

  function expectBody(caller: Caller, { requestId, size }: { requestId: string, size: number }): string {
    // The entry marks the upload as wanted. Its request must wait until the upload is complete, or
    // it finds undefined here and goes out without this body.
    uploaded.set(requestId, undefined)
    caller.gone.addEventListener('abort', () => uploaded.delete(requestId))
    return uploads.expect(async (bytes) => {
      // `size` has to cover the whole body: `set` throws a RangeError when a piece reaches past
      // the end, and bytes that never come stay zero.
      const body = new Uint8Array(size)
      let filled = 0
      for await (const piece of bytes) {
        body.set(piece, filled)
        filled += piece.length
      }
      // An abort or a vanished caller has removed the entry meanwhile. Storing the body then would
      // keep it in memory with no request to fetch it.
      if (uploaded.has(requestId))
        uploaded.set(requestId, body)
    })
  }

  async function answer(caller: Caller, payload: DesktopNetworkRequest | undefined): Promise<DesktopNetworkResponseMeta> {
    // A missing payload becomes an empty object, so that it fails the check below instead of the
    // destructuring.
    const { requestId, url, method, headers, body } = payload ?? {} as Partial<DesktopNetworkRequest>
    if (typeof requestId !== 'string' || !requestId || typeof url !== 'string' || typeof method !== 'string') {
      // Headers and body hold keys, and so may the query.
      log.error('Received invalid desktop network payload', { requestId, method, url: withoutQuery(url) })
      throw new Error('Invalid fetch request payload')
    }
    const controller = new AbortController()
    controllers.set(requestId, controller)
    const uploadedBody = uploaded.get(requestId)
    uploaded.delete(requestId)
    const channels = createDesktopNetworkResponseChannels(requestId)
    let response: Response
    try {
      // Either the page's abort or the end of the caller stops the request. A body sent along with
      // the request goes before an uploaded one.
      response = await outsideFetch(url, {
        method,
        headers,
        signal: AbortSignal.any([controller.signal, caller.gone]),
        cache: headers?._cache as RequestInit['cache'],
        body: body ?? uploadedBody,
      })
    }
    catch (error) {
      controllers.delete(requestId)
      const failure = new Error(describeFailure(error))
      caller.send(channels.error, { message: failure.message })
      throw failure
    }
    // Not awaited, so the page gets status and headers before the body ends. `stream` reports its
    // own failures, and the controller stays in the map until it is done.
    void stream(caller, requestId, response)
    return { status: response.status, statusText: response.statusText, headers: [...response.headers] }
  }

  async function stream(caller: Caller, requestId: string, response: Response) {
    const channels = createDesktopNetworkResponseChannels(requestId)
    // A model's reply is sent on as it grows. Of other answers several pieces go together: few messages cost the page less.
    const isLive = /event-?stream/i.test(response.headers.get('content-type') ?? '')
    let gathered: Uint8Array[] = []
    let size = 0
    let received = 0
    let timer: NodeJS.Timeout | undefined
    // Clearing the timer first keeps a flush caused by size from being followed by a second one
    // for the same pieces.
    function flush(): void {
      clearTimeout(timer)
      timer = undefined
      if (size > 0)
        caller.send(channels.chunk, { chunk: gathered.length === 1 ? gathered[0]! : Buffer.concat(gathered, size) })
      gathered = []
      size = 0
    }
    try {
      for await (const piece of response.body ?? []) {
        received += piece.length
        // Counts what has really arrived, whatever length the headers announce. The throw leaves
        // the loop, which also cancels the rest of the body.
        if (received > answerLimit)
          throw new Error(`The server has sent more than ${answerLimit / 1024 / 1024} MB`)
        gathered.push(piece)
        size += piece.length
        if (isLive || size >= MOST_GATHERED)
          flush()
        else
          timer ??= setTimeout(flush, GATHER_MS)
        // Reading pauses until the caller has taken what was sent, so a slow page does not let
        // chunks pile up here.
        await caller.drained()
      }
      // The last pieces must go out before `done`; left to the timer, they would arrive after it.
      flush()
      caller.send(channels.done, {})
    }
    catch (error) {
      flush()
      caller.send(channels.error, { message: describeFailure(error) })
    }
    finally {
      controllers.delete(requestId)
    }
  }

  return {
    register(channels) {
      channels.handleFrom(DESKTOP_NETWORK_CHANNELS.REQUEST, answer)
      channels.handleFrom(DESKTOP_NETWORK_CHANNELS.UPLOAD, expectBody)
      channels.listen(DESKTOP_NETWORK_CHANNELS.ABORT, (payload) => {
        // Aborting ends a fetch that still waits as well as a body already being read. For an id
        // that is unknown or finished nothing happens.
        controllers.get(payload?.requestId)?.abort()
        controllers.delete(payload?.requestId)
        uploaded.delete(payload?.requestId)
      })
    },
  }
}

/** The client says only "fetch failed"; what went wrong stands in the cause. */
function describeFailure(error: unknown): string {
  const { message, cause } = error as Error
  if (isSilenceError(error) || isSilenceError(cause))
    return `The server has sent nothing for ${SILENCE_LIMIT_MINUTES} minutes`
  // `||` passes over an empty message to the code, such as ECONNREFUSED; without a cause the
  // error's own message is used.
  const reason = cause instanceof Error ? cause.message || (cause as NodeJS.ErrnoException).code : undefined
  return reason ?? message
}

/**
 * `/v1/chat?key=1` becomes `/v1/chat`. What is not a string passes unchanged, since the log shall
 * show what was wrong with it.
 */
function withoutQuery(address: unknown): unknown {
  return typeof address === 'string' ? address.replace(/[?#].*/s, '') : address
}
