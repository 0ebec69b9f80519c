/*
 * Runs a short-lived HTTP server on the loopback address that takes a single pairing outcome and
 * hands it over as a promise. The caller passes on the callback address and state, names the
 * request through expect, awaits approval and finally calls stop. The first accepted callback or
 * the first failure decides the outcome; callbacks after that get 410.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { PairingGrant } from '#shared/channels/pairing.ts'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { pairingCaller, pairingDenial, pairingGrant } from './halyxRecords.ts'
import { HalyxServiceError } from './halyxServiceError.ts'

const CALLBACK_PATH = '/halyx-pairing'
const MAX_BODY_BYTES = 64 * 1024
const DENIED = 'HALYX_PAIRING_DENIED'

export const compactUuid = () => crypto.randomUUID().replaceAll('-', '')

export type ApprovalListener = Awaited<ReturnType<typeof listenForApproval>>

async function readBody(request: IncomingMessage): Promise<unknown> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of request as AsyncIterable<Uint8Array>) {
    size += piece.length
    // Counted while reading, so an oversized body is dropped before it is held whole. The caller
    // turns this error into an undefined body, which ends as status 400.
    if (size > MAX_BODY_BYTES)
      throw new Error('Pairing callback was too large.')
    pieces.push(piece)
  }
  return JSON.parse(Buffer.concat(pieces).toString())
}

function readOutcome(body: unknown): PairingGrant | HalyxServiceError {
  // The denial is tested first; whatever is neither denial nor grant becomes an error value, not a
  // throw, so that it can still be answered over HTTP.
  if (pairingDenial.safeParse(body).success)
    return new HalyxServiceError(DENIED, 'The request was denied in Vorn Halyx. Try again.')
  return pairingGrant.safeParse(body).data ?? new HalyxServiceError('HALYX_INVALID_PAIRING_RESPONSE', 'Vorn Halyx did not return a valid approval.')
}

/**
 * Waits on this machine for the one answer of the server, while the user compares the code there. Any
 * program here may call, so only who knows `state` and the request is heard.
 */
export async function listenForApproval({ bodyLimitMs }: { bodyLimitMs: number }) {
  const state = compactUuid()
  const outcome = Promise.withResolvers<PairingGrant>()
  // The pairing may fail before its outcome is awaited.
  outcome.promise.catch(() => {})
  let requestId: string | undefined
  let isSettled = false

  function settle(result: PairingGrant | HalyxServiceError): void {
    isSettled = true
    if (result instanceof HalyxServiceError)
      outcome.reject(result)
    else
      outcome.resolve(result)
  }

  const fail = (reason: HalyxServiceError): void => isSettled ? undefined : settle(reason)

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const end = (status: number) => response.writeHead(status, { connection: 'close' }).end()
    if (request.method !== 'POST' || request.url !== CALLBACK_PATH)
      return end(404)
    const body = isSettled ? undefined : await readBody(request).catch(() => undefined)
    // Asked again because another callback or a failure may have settled the outcome while this
    // body was being read.
    if (isSettled)
      return end(410)
    const caller = pairingCaller.safeParse(body).data
    // Until expect has been called there is no request id, and every callback is turned away.
    if (!requestId || caller?.requestId !== requestId || caller.state !== state)
      return end(400)
    // Set before the response goes out, so that a second callback or a late fail cannot replace
    // this result while the connection closes.
    isSettled = true
    const result = readOutcome(body)
    // Settling closes the connection, and the server has to know first that its token has arrived.
    response.on('close', () => settle(result))
    // A denial is a valid outcome and gets 204 like a grant; only an unreadable answer gets 400.
    end(result instanceof HalyxServiceError && result.code !== DENIED ? 400 : 204)
  }

  const server = createServer(
    { headersTimeout: bodyLimitMs, requestTimeout: bodyLimitMs, connectionsCheckingInterval: bodyLimitMs / 10 },
    (request, response) => void answer(request, response),
  )
  // Port 0 lets the system pick a free one, which callbackUrl reads back once the server listens.
  server.listen(0, '127.0.0.1')
  try {
    await once(server, 'listening')
  }
  catch (cause) {
    throw new HalyxServiceError('HALYX_PAIRING_SERVER_ERROR', `Failed to prepare the Halyx connection: ${(cause as Error).message}`, { cause })
  }
  server.on(
    'error',
    cause => fail(new HalyxServiceError('HALYX_PAIRING_SERVER_ERROR', 'The Halyx connection listener stopped unexpectedly. Try again.', { cause })),
  )

  return {
    state,
    callbackUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}${CALLBACK_PATH}`,
    approval: outcome.promise,
    /** Accepts only callbacks that name this request. */
    expect(id: string) {
      requestId = id
    },
    /** Ends the wait, unless the server has answered. */
    fail,
    stop() {
      // Closing only refuses new connections; those still open have to be ended separately.
      server.close()
      server.closeAllConnections()
    },
  }
}
