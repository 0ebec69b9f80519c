import type { HiddenPage, Host } from '#main/host/host.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SearchPageAnswer, SearchPageRequest } from '#shared/channels/webdata.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { addressOf } from '#shared/addresses.ts'

const REFUSED = 'Captcha or too many requests.'

/** A page that has not begun to load never answers. */
const READ_LIMIT_MS = 1000

export const searchTimes = {
  /** After this time the page is read as far as it has loaded. */
  load: 10_000,
  /** For results that scripts add. */
  settle: 500,
  /** For the user to solve a challenge. */
  challenge: 120_000,
  challengeCheck: 1000,
}

/** Marks that only a page of results has, even if it lists none. */
const RESULT_MARKS = {
  googleSearch: ['id="search"', 'id="rso"', 'class="yuRUbf', 'class="MjjYud', 'class="Gx5Zad', 'class="tF2Cxc'],
  braveSearch: ['id="results"'],
  ecosiaSearch: ['data-test-id="mainline"'],
}
type Engine = keyof typeof RESULT_MARKS

/** Something stands before the results: a captcha, or the question whether cookies may be set. */
export const isBlockedSearchResponse = (html: string, engine: Engine): boolean => html !== '' && !RESULT_MARKS[engine].some(mark => html.includes(mark))

interface SearchSurroundings {
  openHiddenPage: Host['openHiddenPage']
  log: Pick<DesktopLogger, 'debug' | 'info' | 'warn' | 'error'>
  signal: AbortSignal
  times?: typeof searchTimes
}

/** Loads a result page in the program's browser, where the cookies of earlier searches lie. */
export async function searchRTD({ q }: { q?: string }, { log, times = searchTimes, ...surroundings }: SearchSurroundings): Promise<SearchPageAnswer> {
  if (!q) {
    log.error('Query parameter "q" is required.')
    return { status: 400, body: 'Query parameter "q" is required.' }
  }
  log.info('Received RTD search request')
  const { url, searchParams } = JSON.parse(Buffer.from(q, 'base64').toString('utf8')) as SearchPageRequest
  const address = new URL(url)
  if (!/^https?:$/.test(address.protocol))
    return { status: 400, body: `Unsupported URL protocol: ${address.protocol}` }
  const engine = findEngine(address)
  if (!engine)
    return { status: 400, body: 'This is not the result page of a search engine.' }
  for (const [name, value] of Object.entries(searchParams))
    address.searchParams.append(name, String(value))

  try {
    const html = await readSearchPage(address.href, engine, { log, times, ...surroundings })
    log.debug('RTD search result body length:', html.length)
    if (!html)
      return { status: 404, body: REFUSED }
    return isBlockedSearchResponse(html, engine) ? { status: 429, body: REFUSED } : { status: 200, body: html }
  }
  catch (error) {
    log.error('Error loading URL:', (error as Error).message)
    return { status: 500, body: 'Error loading URL.' }
  }
}

function findEngine(address: URL): Engine | undefined {
  return (Object.keys(RESULT_MARKS) as Engine[]).find(name => address.origin + address.pathname === `${addressOf(name)}/search`)
}

async function readSearchPage(address: string, engine: Engine, { openHiddenPage, log, signal, times }: Required<SearchSurroundings>): Promise<string> {
  signal.throwIfAborted()
  const page = await openHiddenPage({ width: 800, height: 600 })
  const close = () => void page.close()
  signal.addEventListener('abort', close, { once: true })
  try {
    const hasLoaded = page.load(address).catch((error: Error) => {
      // The page has led to another address, which is read instead.
      if (!error.message.includes('ERR_ABORTED'))
        throw error
    })
    await Promise.race([hasLoaded, wait(times.load, undefined, { signal, ref: false })])
    let html = ''
    for (let attempt = 0; (!html || isBlockedSearchResponse(html, engine)) && attempt < 3; attempt++) {
      await wait(times.settle, undefined, { signal })
      html = await readHtml(page)
    }
    return isBlockedSearchResponse(html, engine) ? await letUserSolve(page, html, engine, { log, signal, times }) : html
  }
  finally {
    signal.removeEventListener('abort', close)
    await page.close()
  }
}

/** The page's HTML; empty while another page replaces it, or when the server has sent nothing yet. */
async function readHtml(page: HiddenPage, script = 'document.documentElement?.outerHTML ?? ""'): Promise<string> {
  const html = page.run(script).catch((error: Error) => {
    if (error.message.includes('context was destroyed'))
      return ''
    throw error
  })
  return Promise.race([html, wait(READ_LIMIT_MS, '', { ref: false })])
}

/** Shows the page until the user has answered, has closed it or lets the time pass. */
async function letUserSolve(
  page: HiddenPage,
  blockedHtml: string,
  engine: Engine,
  { log, signal, times }: Pick<Required<SearchSurroundings>, 'log' | 'signal' | 'times'>,
): Promise<string> {
  const end = Date.now() + times.challenge
  let html = blockedHtml
  try {
    await page.show().catch((error: Error) => {
      // The page is on screen, though a picture in it may still be missing.
      if (error.name !== 'TimeoutError')
        throw error
    })
    while (isBlockedSearchResponse(html, engine) && Date.now() < end) {
      await wait(times.challengeCheck, undefined, { signal })
      html = await readHtml(page, 'document.readyState === "loading" ? "" : document.documentElement.outerHTML') || html
    }
  }
  catch (error) {
    signal.throwIfAborted()
    log.warn('RTD search blocked by search provider challenge:', (error as Error).message)
  }
  return html
}
