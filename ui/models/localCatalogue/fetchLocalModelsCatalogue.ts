/*
 * Downloads the catalogue piece by piece and hands it to `parseLocalModelsCatalogue` once it is
 * complete; one abort controller serves both the time limit and the size limit.
 */
import type { LocalModelsCatalogue } from './localModelsCatalogue.ts'
import { addressOf } from '#shared/addresses.ts'
import { LOCAL_CATALOGUE_MAX_BYTES, LOCAL_CATALOGUE_TIMEOUT_MS } from '../modelConstants.ts'
import { parseLocalModelsCatalogue } from './localModelsCatalogue.ts'

/** The newest catalogue. Its server is trusted with nothing: not with cookies, not with a redirect, not with memory. */
export async function fetchLocalModelsCatalogue(): Promise<LocalModelsCatalogue> {
  const request = new AbortController()
  // The timer keeps running while the body is read, so a server that answers quickly and then
  // stalls is cut off too.
  const timer = setTimeout(() => request.abort(new Error('Local models catalog did not answer in time')), LOCAL_CATALOGUE_TIMEOUT_MS)
  try {
    // The page's own fetch: the desktop's follows redirects.
    const response = await fetch(`${addressOf('assets')}/local-models.json`, {
      cache: 'no-store',
      credentials: 'omit',
      redirect: 'error',
      referrerPolicy: 'no-referrer',
      signal: request.signal,
    })
    if (!response.ok || !response.body)
      throw new Error('Local models catalog is unavailable')
    const decoder = new TextDecoder()
    const reader = response.body.getReader()
    let text = ''
    let size = 0
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      size += piece.value.byteLength
      if (size > LOCAL_CATALOGUE_MAX_BYTES) {
        request.abort()
        throw new Error('Local models catalog exceeds its size limit')
      }
      // A character may be split between two pieces. `stream` holds its first bytes back for the
      // next piece, and the last `decode()` flushes what remains.
      text += decoder.decode(piece.value, { stream: true })
    }
    return parseLocalModelsCatalogue(JSON.parse(text + decoder.decode()))
  }
  finally {
    clearTimeout(timer)
  }
}
