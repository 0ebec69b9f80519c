/*
 * Fetches a page's file from the local development server and passes on its status and body with
 * the program's own headers. Of the server's headers only the content type is kept.
 */
import type { UiAnswer } from './uiFiles.ts'
import { devServerPort } from './identity.ts'
import { isolationHeaders, pageHeaders } from './pagePolicy.ts'

/** In development the files come fresh from the development server, under the same origin and policy. */
export async function answerFromDevServer(path: string): Promise<UiAnswer> {
  // Only a failed connection becomes undefined and thus the 502; an error status such as 404 is
  // passed on as it came.
  const response = await fetch(`http://localhost:${devServerPort}${path}`, { headers: { Accept: 'text/html,*/*' } }).catch(() => undefined)
  if (!response)
    return { status: 502, headers: { 'Content-Type': 'text/plain' }, body: `No development server answers on port ${devServerPort}` }
  const type = response.headers.get('Content-Type') ?? 'application/octet-stream'
  const headers = { ...isolationHeaders, 'Content-Type': type, 'Cache-Control': 'no-store' }
  return {
    status: response.status,
    headers: type.startsWith('text/html') ? { ...headers, ...pageHeaders(path) } : headers,
    body: new Uint8Array(await response.arrayBuffer()),
  }
}
