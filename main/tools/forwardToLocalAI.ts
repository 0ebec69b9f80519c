import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { describeError } from '#shared/tools/describeError.ts'

/** Headers that belong to a single connection, and the companion's token, which is nobody else's. */
const LEFT_OUT_OF_REQUESTS = ['host', 'authorization', 'connection', 'keep-alive', 'transfer-encoding', 'content-length', 'expect', 'upgrade']
/** Headers that no longer fit, since the body comes unpacked. */
const LEFT_OUT_OF_ANSWERS = ['content-encoding', 'content-length', 'transfer-encoding', 'connection', 'keep-alive']

/** Hands a request on to the local engine, whose address is "<ip>:<port>" while it is known. */
export async function forwardToLocalAI(request: Request, path: string, engineHost: unknown): Promise<Response> {
  const port = typeof engineHost === 'string' && /:(\d+)$/.exec(engineHost)?.[1]
  if (!port)
    return failed('No reachable local AI target')

  const address = `http://127.0.0.1:${port}${path}`
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD'
  try {
    const { status, statusText, headers, body } = await outsideFetch(address, {
      method: request.method,
      headers: [...request.headers].filter(([name]) => !LEFT_OUT_OF_REQUESTS.includes(name)),
      body: hasBody ? await request.arrayBuffer() : undefined,
      signal: request.signal,
    })
    // The companion itself decides which pages may read the answer.
    const kept = [...headers].filter(([name]) => !LEFT_OUT_OF_ANSWERS.includes(name) && !name.startsWith('access-control-'))
    return new Response(body as ReadableStream | null, { status, statusText, headers: kept })
  }
  catch (error) {
    return failed(`${address.replace(/\?.*$/s, '')} => ${describeError(error)}`)
  }
}

const failed = (details: string) => Response.json({ error: 'Proxy error', details }, { status: 502 })
