import type { StandIn } from './standIn.ts'
import { randomBytes } from 'node:crypto'
import { answerChatCompletion } from './openaiCompatible.ts'
import { modelIds } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

export interface Halyx extends StandIn {
  /** Tokens that open the server. */
  tokens: Set<string>
  /** Sends the user's consent, with these changes, to the program that asked last for a pairing. Returns the status of its answer. */
  answerPairing: (changes?: object) => Promise<number>
  /** The user presses No. */
  denyPairing: () => Promise<number>
}

interface HalyxOptions {
  port?: number
  version?: string
  /** Agrees by itself after this time, as there is no window in which a person could. */
  agreesAfterMs?: number
  /** Changes to the server's answer when a program asks for a pairing. */
  pairingRequest?: object
}

export const HALYX_CODE = '482-917'

/** The server product on the user's machine: it lends its models to programs that the user has confirmed. */
export async function startHalyx({ port, version = '0.5.2', agreesAfterMs, pairingRequest }: HalyxOptions = {}): Promise<Halyx> {
  const tokens = new Set<string>()
  let requestId = ''

  const server = await startStandIn(({ method, path, headers, body }, response) => {
    if (path === '/version')
      return sendJson(response, { object: 'vorn.halyx.version', name: 'vorn-halyx', version, commit: 'c0ffee', buildDate: '2026-01-01', goVersion: 'go1.25', platform: 'linux/amd64' })
    if (method === 'POST' && path === '/v1/pairing-requests') {
      requestId = `pair_${randomBytes(12).toString('hex')}`
      if (agreesAfterMs !== undefined)
        setTimeout(() => void answerPairing().catch(() => {}), agreesAfterMs)
      return sendJson(response, { object: 'vorn.halyx.pairing_request', id: requestId, code: HALYX_CODE, expiresAt: new Date(Date.now() + 60_000).toISOString(), ...pairingRequest }, 201)
    }

    const token = headers.authorization?.toString().replace('Bearer ', '') ?? ''
    if (!tokens.has(token))
      return sendJson(response, { error: { code: 'unauthorized', message: 'The token is not valid.' } }, 401)
    if (method === 'DELETE' && path === '/v1/tokens/self') {
      tokens.delete(token)
      return response.writeHead(204).end()
    }
    if (method === 'GET' && path === '/v1/models')
      return sendJson(response, { object: 'list', data: modelIds.map(id => ({ id, object: 'model', vorn_model: { endpointFamilies: ['openai.chat_completions'] } })) })
    if (method === 'POST' && path === '/v1/chat/completions')
      return answerChatCompletion(body, response)
    sendJson(response, { error: { code: 'not_found', message: `Unknown path ${path}` } }, 404)
  }, port)

  async function post(answer: object): Promise<number> {
    const { body } = server.requests.findLast(({ path }) => path === '/v1/pairing-requests')!
    const { status } = await fetch(body.callbackUrl, { method: 'POST', body: JSON.stringify({ requestId, state: body.state, ...answer }) })
    return status
  }

  async function answerPairing(changes?: object): Promise<number> {
    const token = `vorn_hlx_${randomBytes(32).toString('base64url')}`
    const status = await post({ object: 'vorn.halyx.pairing_grant', runtimeBaseUrl: server.address, token, tokenType: 'Bearer', scope: 'local', ...changes })
    if (status === 204)
      tokens.add(token)
    return status
  }

  return { ...server, tokens, answerPairing, denyPairing: () => post({ object: 'vorn.halyx.pairing_decision', approved: false }) }
}
