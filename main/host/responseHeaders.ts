import type { CDPSession } from 'puppeteer-core'
import type { HeaderEntry } from './host.ts'

export type RewriteResponseHeaders = (address: string, headers: HeaderEntry[]) => HeaderEntry[] | undefined

/** Whatever may follow in the host part of an address. */
const HOST_CHARACTERS = [...'abcdefghijklmnopqrstuvwxyz0123456789-._~:/[%']

/**
 * Patterns for every web address outside `origin`. The browser knows no exceptions, and asking
 * us about each file of our own page would slow it down: so each pattern leaves the origin at
 * another character.
 */
export function patternsOutside(origin: string): string[] {
  const [scheme = '', host = ''] = origin.split('//')
  const others = ['http:', 'https:'].filter(other => other !== scheme).map(other => `${other}//*`)
  return [...others, ...Array.from(host, (character, index) => HOST_CHARACTERS
    .filter(other => other !== character)
    .map(other => `${scheme}//${host.slice(0, index)}${other}*`)).flat()]
}

/** Bodies keep streaming: only the head of each response waits for the answer. Covers the page's own workers too. */
export async function watchResponseHeaders(session: CDPSession, uiOrigin: string, rewrite: RewriteResponseHeaders) {
  session.on('Fetch.requestPaused', ({ requestId, request, responseStatusCode, responseStatusText, responseHeaders }) => {
    const changed = responseStatusCode ? rewrite(request.url, responseHeaders ?? []) : undefined
    const answer = changed
      ? session.send('Fetch.continueResponse', {
          requestId,
          responseCode: responseStatusCode,
          responsePhrase: responseStatusText || undefined,
          responseHeaders: changed,
        })
      : session.send('Fetch.continueRequest', { requestId })
    // Fails when the page has been closed, and its requests with it.
    answer.catch(() => {})
  })
  await session.send('Fetch.enable', { patterns: patternsOutside(uiOrigin).map(urlPattern => ({ urlPattern, requestStage: 'Response' as const })) })
}
