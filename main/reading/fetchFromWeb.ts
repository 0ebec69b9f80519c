import type { Response } from 'undici'
import { assertMayLead, outsideFetch } from '#main/shell/outsideFetch.ts'

const TIME_LIMIT_MS = 30_000
const REDIRECT_LIMIT = 10
const USER_AGENT = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36'

/** The address as a browser writes it; fails for what is no web page. */
export function normalizeWebContentUrl(address: string): string {
  const url = new URL(address.trim())
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error(`Unsupported URL protocol: ${url.protocol}`)
  return url.href
}

interface WebRequest {
  signal: AbortSignal
  /** The page that names this address, when it was not the user. */
  namedBy?: string
}

/** Asks as a browser does. The user may read pages of the own network; a page outside may not lead there. */
export async function fetchFromWeb(address: string, { signal, namedBy }: WebRequest): Promise<{ response: Response, address: string }> {
  const limited = AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)])
  let [current, origin] = [address, namedBy]
  for (let redirects = 0; redirects <= REDIRECT_LIMIT; redirects++) {
    // Fails with a reason, where the request itself would only fail.
    if (origin)
      await assertMayLead(origin, current)
    const ask = (headers: Record<string, string>) => outsideFetch(current, { headers, redirect: 'manual', signal: limited, namedBy: origin })
    let response = await ask({ 'User-Agent': USER_AGENT })
    if (response.status === 403) {
      // Some sites notice programs that only call themselves a browser, and let honest ones in.
      await response.body?.cancel()
      response = await ask({})
    }
    const target = response.headers.get('location')
    if (response.status < 300 || response.status > 399 || !target)
      return { response, address: current }
    await response.body?.cancel()
    const next = normalizeWebContentUrl(new URL(target, current).href)
    // A redirect within one site does not change which page has led there.
    if (new URL(next).origin !== new URL(current).origin)
      origin = current
    current = next
  }
  throw new Error('It redirects without end')
}

/** The whole body, or nothing when it is larger; then no more of it is loaded. */
export async function readResponseBytesWithLimit(response: Response, limit: number): Promise<Uint8Array | undefined> {
  const announced = response.headers.get('content-length') ?? ''
  if (/^\d+$/.test(announced) && Number(announced) > limit) {
    await response.body?.cancel()
    return undefined
  }
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const piece of response.body ?? []) {
    length += piece.length
    // Leaving the loop cancels the stream.
    if (length > limit)
      return undefined
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}
