import type { HiddenPage } from '#main/host/host.ts'
import type { SearchPageAnswer } from '#shared/channels/webdata.ts'
import type { StandIn } from '../world/standIn.ts'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { openBrowserWindow } from '#main/host/browserWindow.ts'
import { createHiddenPage } from '#main/host/hiddenPage.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { isBlockedSearchResponse, searchRTD, searchTimes } from '#main/webdata/searchPages.ts'
import { createWebdataArea } from '#main/webdata/webdataArea.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { startTestDisplay } from '#test/testDisplay.ts'
import { startResultPages } from '../world/resultPages.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { silentPage } from './silentPage.ts'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
/**
 * Packs address and parameters the way the parameter q carries them: JSON in base64. btoa throws
 * on characters above U+00FF, so queries here have to stay within Latin-1.
 */
const encode = (url: string, searchParams = {}) => btoa(JSON.stringify({ url, searchParams }))

describe('the search window', () => {
  let folder: string
  let engine: StandIn
  let display: Awaited<ReturnType<typeof startTestDisplay>>
  let window: Awaited<ReturnType<typeof openBrowserWindow>>

  // The order matters: the engine must run before its address can be put in place and before the
  // window is given its port.
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'search-window-'))
    display = await startTestDisplay()
    engine = await startResultPages('google')
    overrideAddresses({ googleSearch: engine.address })
    window = await openBrowserWindow({
      name: 'Test',
      log: { warn: () => {} },
      userDataPath: folder,
      uiOrigin: 'http://localhost:47100',
      uiPort: Number(new URL(engine.address).port),
      window: { address: 'http://localhost:47100/', script: '', width: 800, height: 650, hasWebSecurity: true, hasSpellCheck: false, openLink: () => {}, rewriteResponseHeaders: (_, headers) => headers },
    })
  })
  // The question marks cover a setup that failed halfway and left some of these undefined. The
  // folder goes last, since the browser uses it until it is closed.
  afterAll(async () => {
    await window?.close()
    await engine?.stop()
    await display?.stop()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  })

  // Without a signal of its own a search gets one that does not fire, and only the times named by
  // a test differ from searchTimes. canShow says yes, so a challenge may come before the user.
  const search = (query: string, { signal = new AbortController().signal, times = {} } = {}) => searchRTD(
    { q: encode(`${engine.address}/search`, { q: query, num: 10 }) },
    { openHiddenPage: options => createHiddenPage(options, { openPage: window.openPage, canShow: () => true }), log, signal, times: { ...searchTimes, ...times } },
  )
  // Leaves out the first page, which is there from the start, so an empty list means that no
  // search left a page behind.
  const shownPages = async () => (await window.browser.pages()).slice(1)

  it('reads a result page unseen, as an ordinary browser', async () => {
    const answer = await search('quokka & co')
    expect(answer).toMatchObject({ status: 200, body: expect.stringContaining('The first page on quokka &amp; co') })
    // The engine keeps the requests of earlier tests too, so the latest search has to be picked
    // out.
    const { path, headers } = engine.requests.findLast(({ path }) => path.startsWith('/search'))!
    expect([path, headers['user-agent']]).toEqual(['/search?q=quokka+%26+co&num=10', expect.not.stringContaining('Headless')])
    expect(await shownPages()).toEqual([])
  })

  it('gives up a challenge that nobody answers, or whose window was closed', async () => {
    // Nobody clicks here, so the search has to give up by itself after 1500 ms, looking every 200
    // ms.
    const shown = search('robot', { times: { challenge: 1500, challengeCheck: 200 } })
    expect(await shown).toEqual({ status: 429, body: 'Captcha or too many requests.' })
    // This one keeps the usual times and ends because its page is closed. Both ways out give
    // status 429.
    const closed = search('robot')
    // Waits until the page has loaded: the browser may miss an earlier request to close it.
    await vi.waitFor(async () => expect(await (await shownPages())[0]?.$('button')).toBeTruthy(), 10_000)
    await (await shownPages())[0]!.close()
    expect((await closed).status).toBe(429)
  })

  it('shows a challenge to the user and goes on with the results, also in the next search', async () => {
    const answer = search('robot')
    await vi.waitFor(async () => expect(await (await shownPages())[0]?.$('button')).toBeTruthy(), 10_000)
    await (await shownPages())[0]!.click('button')
    expect(await answer).toMatchObject({ status: 200, body: expect.stringContaining('The second page on robot') })
    // Nobody clicks this time, so status 200 shows that the challenge passed before still counts,
    // though each search opens a page of its own.
    expect(await search('robot again')).toMatchObject({ status: 200 })
    expect(await shownPages()).toEqual([])
  })

  it('ends when it is called off, and when the engine says nothing', async () => {
    const controller = new AbortController()
    setTimeout(() => controller.abort(), 500)
    const begin = performance.now()
    // The engine does not answer this query. The abort after 500 ms gives status 500, while
    // running out of load time, 300 ms in the second search, gives 404.
    expect((await search('silence', { signal: controller.signal })).status).toBe(500)
    expect(performance.now() - begin).toBeLessThan(3000)
    expect(await search('silence', { times: { load: 300 } })).toMatchObject({ status: 404 })
  })
})

describe('searching through the desktop process', () => {
  const channels = createChannelRegistry()
  const openHiddenPage = vi.fn<() => Promise<HiddenPage>>()
  createWebdataArea({ openHiddenPage, log }).register(channels)
  beforeEach(() => vi.clearAllMocks())

  // The last two rows each break one half of the rule: the first has a fitting path on a strange
  // host, the second a known host with another path.
  it.each([
    ['no query', undefined, 'Query parameter "q" is required.'],
    ['another scheme', encode('file:///search'), 'Unsupported URL protocol: file:'],
    ['another site', encode('https://127.0.0.1/search'), 'not the result page'],
    ['another page of an engine', encode('https://www.ecosia.org/settings'), 'not the result page'],
  ])('refuses %s', async (_, q, reason) => {
    const answer = await channels.answer(silentPage(), 'tools:search', [{ q }]) as SearchPageAnswer
    expect(answer).toEqual({ status: 400, body: expect.stringContaining(reason) })
    expect(openHiddenPage).not.toHaveBeenCalled()
  })

  // In the first row results and a captcha stand on one page, and the results win. The mark
  // id="results" counts for braveSearch but not for googleSearch, and an empty page from
  // ecosiaSearch is not taken as blocked.
  it.each([
    ['googleSearch', '<i class="g-recaptcha"><div id="rso">', false],
    ['googleSearch', '<div id="results">', true],
    ['braveSearch', '<div id="results">', false],
    ['ecosiaSearch', '<main data-test-id="mainline">', false],
    ['ecosiaSearch', '', false],
  ] as const)('%s answers "%s"; that something stands before its results is %s', (engine, html, isBlocked) => {
    expect(isBlockedSearchResponse(html, engine)).toBe(isBlocked)
  })

  it('asks the search API with the key, and tells neither key nor words to the log', async () => {
    // Answers 422 to a path with "wrong" in it, so the query itself chooses between success and
    // failure.
    const api = await startStandIn(({ path }, response) => path.includes('wrong') ? sendJson(response, {}, 422) : sendJson(response, { web: { results: [] } }))
    overrideAddresses({ braveSearchApi: api.address })
    const ask = (request: object) => channels.answer(silentPage(), 'rtd:braveSearch', [{ apiKey: 'secret-1', ...request }])
    expect(await ask({ fullQuery: 'a b', count: 0, offset: 0, resultFilter: 'all' })).toEqual({ web: { results: [] } })
    await ask({ fullQuery: 'a', count: 20, offset: 1, resultFilter: 'web,news' })
    await expect(ask({ fullQuery: 'wrong' })).rejects.toThrow('Brave API error: 422')
    // A count of 0 and the filter "all" are left out of the address, while an offset of 0 is sent.
    // What the request does not name is left out too, as the last query shows.
    expect(api.requests.map(({ path }) => path)).toEqual(['q=a+b&offset=0', 'q=a&count=20&offset=1&result_filter=web%2Cnews', 'q=wrong'].map(query => `/res/v1/web/search?${query}`))
    expect(api.requests[0]!.headers['x-subscription-token']).toBe('secret-1')
    // Looks through the calls of every log level. The failed request is the likeliest to be
    // logged, so its query "wrong" is looked for along with the key.
    expect(JSON.stringify(Object.values(log).map(({ mock }) => mock.calls))).not.toMatch(/secret-1|wrong/)
    await api.stop()
  })
})
