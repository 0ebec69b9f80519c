/*
 * Runs the search services through dispatchProvider against test servers that are started for each
 * test. openService starts one, points the program to it and stores a key, whose value decides how
 * the server behaves: "right", "wrong" or "spent". Brave's requests reach its server by way of a
 * mocked desktop call. The tests check what is asked, what comes back, which words explain a
 * failure, and that the team's credentials and the workspace lock are respected.
 */
import type { SearchServiceName } from '#test/world/searchServices.ts'
import type { SearchInfo } from '../searchInfo.ts'
import type { Credentials } from './credentials.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { askBraveAsDesktop, startSearchService } from '#test/world/searchServices.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useJinaApiKeysStore } from '../keys/jinaApiKeysStore.ts'
import { loadCredentials, saveCredentials } from './credentials.ts'
import { dispatchProvider } from './searchServices.ts'

/**
 * Vitest moves vi.mock above the imports, so the function that its factory uses must be created by
 * vi.hoisted.
 */
const { sendAndReceive } = vi.hoisted(() => ({ sendAndReceive: vi.fn() }))
vi.mock('#ui/core/desktop.ts', () => ({ isRunningAsApp: true, requireDesktopApi: () => ({ sendAndReceive, send: vi.fn() }) }))

const logged = vi.fn()
beforeEach(async () => {
  // All levels write to one mock, so that a later test can search everything logged for keys.
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(logged)
  sendAndReceive.mockImplementation((_, request) => askBraveAsDesktop(request))
  await openTestWorkspaceDb()
  // A new Pinia for each test, as stores would otherwise carry keys and loaded settings over to
  // the next one.
  setActivePinia(createPinia())
})

/** Service: the id under which its key is kept, the address by which it is found. */
const services = {
  tavily: ['tavily', 'tavilyApi'],
  exa: ['exa', 'exaApi'],
  google: ['google-api', 'googleSearchApi'],
  brave: ['brave-api', 'braveSearchApi'],
  ollama: ['ollama', 'ollamaCloud'],
  jina: ['jina', 'jinaSearch'],
} as const

/**
 * Can be called several times in one test. The address given last counts, so later searches reach
 * the newest server.
 */
async function openService(name: SearchServiceName, apiKey = 'right') {
  const service = await startSearchService(name)
  // Registered before anything is stored, so that the server stops even if the rest of the setup
  // fails.
  onTestFinished(async () => {
    overrideAddresses({})
    await service.stop()
  })
  // SearXNG has no fixed address to override: its server is a setting of the user.
  if (name === 'searXng') {
    await saveCredentials('searXng', { endpoint: service.address })
  }
  else {
    // Jina's keys belong in their own store. For the others, saveCredentials picks the fields that
    // the service has, so cseId matters to Google alone.
    const [id, address] = services[name]
    overrideAddresses({ [address]: service.address })
    if (name === 'jina')
      await useJinaApiKeysStore().addKey({ value: apiKey, isValid: true })
    else
      await saveCredentials(id, { apiKey, cseId: 'engine' })
  }
  const search = (query: string, info: Partial<SearchInfo> = {}, signal?: AbortSignal) => dispatchProvider(query, { provider: name, ...info }, signal)
  return { service, search }
}

describe('every search service', () => {
  // Each row holds the service, the split's settings, the number of results expected, and for each
  // request a part that it must contain. The quotation mark after "start=1" marks the end of the
  // path, so that "start=11" does not match.
  it.each<[SearchServiceName, Partial<SearchInfo>, number, string[]]>([
    ['tavily', { tavilyParams: { maxResults: 5, topic: 'news', timeRange: 'any' }, limitByDomain: 'a.com, b.com' }, 5, ['{"query":"a b & ü","max_results":5,"topic":"news","include_domains":["a.com","b.com"]}']],
    ['tavily', { tavilyParams: { maxResults: 100 } }, 20, ['"max_results":20']],
    ['exa', { exaParams: { maxResults: 3 } }, 3, ['{"query":"a b & ü","numResults":3,"type":"auto","contents":{"text":{"maxCharacters":10000}}}']],
    ['google', { maxResults: 25 }, 25, ['q=a+b+%26+%C3%BC&key=right&cx=engine&num=10&start=1"', 'num=10&start=11"', 'num=5&start=21"']],
    ['brave', { maxResults: 30 }, 30, ['q=a+b+%26+%C3%BC&count=20&offset=0', 'count=20&offset=1']],
    ['ollama', { maxResults: 30 }, 10, ['{"query":"a b & ü","max_results":10}']],
    ['jina', { maxResults: 25, tokenBudget: 5000 }, 25, ['/a%20b%20%26%20%C3%BC?page=1"', 'page=2"', 'page=3"']],
    ['searXng', { maxResults: 15, searXngParams: { extraParams: '{"language":"de","safesearch":1}' } }, 15, ['format=json&language=de&pageno=1&results=10', 'pageno=2']],
  ])('%s is asked for the pages that %j needs', async (name, info, count, expected) => {
    const { service, search } = await openService(name)
    const sources = await search('a b & ü', info)
    // The titles are numbered across pages, so this also proves that pages fetched at the same
    // time are joined in their order and cut to the number wanted.
    expect(sources.map(({ title }) => title)).toEqual(Array.from({ length: count }, (_, index) => `Page ${index + 1} on a b & ü`))
    expect(sources[0]).toMatchObject({ snippet: 'What page 1 says of a b & ü.', url: expect.stringContaining('https://www.site1.invalid/'), isSelected: true })
    // Pages asked for at the same time may arrive in any order, so the parts are looked for in all
    // requests. The body is written a second time by itself.
    const asked = service.requests.map(({ path, body }) => JSON.stringify([path, body]) + JSON.stringify(body)).sort()
    // Guards against a page too many, which the search for parts would not notice.
    expect(asked).toHaveLength(expected.length)
    for (const part of expected)
      expect(asked.some(request => request.includes(part)), `${part} in ${asked}`).toBe(true)
  })

  // Comes before the quotas that are used up: after these, Brave gets one request after the other in any case.
  it('waits its turn where Brave takes one request a second', async () => {
    const { search } = await openService('brave')
    // One result each keeps every search to a single page, so the waiting comes from the queue in
    // ask and not from the pause between pages. The titles show that no search gets the answer of
    // another.
    const found = await Promise.all(['a', 'b', 'c'].map(query => search(query, { maxResults: 1 })))
    expect(found.map(([source]) => source?.title)).toEqual(['Page 1 on a', 'Page 1 on b', 'Page 1 on c'])
  })

  // Each row holds the service, words from its answer to a wrong key, and words from its answer to
  // a used-up quota. SearXNG is not among them, as it needs no key.
  it.each<[SearchServiceName, string, string]>([
    ['tavily', 'missing or invalid API key', 'exceeds your plan'],
    ['exa', 'Invalid API key', 'exceeded your credits'],
    ['google', 'API key not valid', 'Quota exceeded'],
    ['brave', 'subscription token is invalid', 'Brave API error: 429 Request rate limit'],
    ['ollama', 'unauthorized', 'hourly web search limit'],
    ['jina', 'Invalid API key', 'please recharge'],
  ])('%s explains a wrong key and a used-up quota, finds nothing without failing, and stops at once', async (name, wrongKey, usedUp) => {
    const { search } = await openService(name, 'wrong')
    await expect(search('a')).rejects.toThrow(wrongKey)
    const { search: searchAgain } = await openService(name, 'spent')
    // Jina's store keeps several keys, so the old one must go before the new one is sure to be
    // used. For the other services, saving replaces the key.
    if (name === 'jina')
      await useJinaApiKeysStore().removeKey({ value: 'wrong' })
    await expect(searchAgain('a')).rejects.toThrow(usedUp)

    const { search: searchWell, service } = await openService(name)
    if (name === 'jina')
      await useJinaApiKeysStore().removeKey({ value: 'spent' })
    expect(await searchWell('nothing')).toEqual([])
    const stopper = new AbortController()
    const silent = searchWell('silence', {}, stopper.signal)
    // The expectation is attached before the abort, so that the rejection never stands without a
    // handler. It wants the reason given to abort, not the message for an unreachable service.
    const stopped = expect(silent).rejects.toThrow('Enough')
    await vi.waitFor(() => expect(service.requests.length).toBeGreaterThan(1))
    stopper.abort(new Error('Enough'))
    await stopped
    // The address holds Google's key, which must not be logged.
    expect(JSON.stringify(logged.mock.calls)).not.toMatch(/key=|spent/)
  })

  it.each([['tavily', 'Tavily API key is missing'], ['google', 'Google API key or CSE id is missing'], ['jina', 'Jina API key is missing'], ['searXng', 'SearXNG endpoint is missing'], ['unknown', 'Unsupported RTD provider']])('%s without what it needs: %s', async (provider, message) => {
    // No server is started: each search must fail on what it lacks before it sends anything. The
    // last row names a provider that does not exist.
    await expect(dispatchProvider('a', { provider })).rejects.toThrow(message)
  })

  it('says what SearXNG lacks when it refuses programs', async () => {
    const { search } = await openService('searXng')
    // The server answers the empty query with a refusal, for which searchSearXng puts its own
    // advice in place of the bare status.
    await expect(search('')).rejects.toThrow('settings.yml')
  })

  it('tells a web without results from search engines that refuse SearXNG', async () => {
    const { search } = await openService('searXng')
    // Twenty results mean two pages, and both report the same silent engine. The note must still
    // name it once.
    await expect(search('nothing', { maxResults: 20 })).rejects.toThrow('No sources available (brave: Suspended: too many requests)')
  })

  it('tells a service that is not there from one that refuses', async () => {
    const { search, service } = await openService('exa')
    // Puts port 1 in place of the server's own, where nothing is expected to listen, so that the
    // connection itself fails.
    overrideAddresses({ exaApi: service.address.replace(/\d+$/, '1') })
    await expect(search('a')).rejects.toThrow('Exa error: the service cannot be reached')
  })

  it('counts a page once, however often it is found', async () => {
    const { search } = await openService('exa')
    // Ten results are asked for, but only five different addresses remain after
    // normaliseRTDResults.
    expect(await search('twice', { exaParams: { maxResults: 10 } })).toHaveLength(5)
  })

  it('takes key and options of the team before the user\'s own', async () => {
    const { search, service } = await openService('tavily')
    // openService has already stored the user's own key "right". The team now assigns another key
    // and a limit of 2, which must win over that key and over the split's 9.
    onTestFinished(openRoomForTest({ answers: {
      teamProviders: () => ({ fetchActiveTeam: async () => ({ id: 'team', isAdmin: false }) }) as never,
      teamSearchProviders: () => ({
        fetchTeamRTDProviders: async () => Result.ok([{ providerId: 'tavily', credentials: { apiKey: 'of-the-team' }, extras: '{"maxResults":2}' }]),
        fetchCatalogRTDProviders: async () => Result.ok([]),
      }),
    } }))
    expect(await search('a', { tavilyParams: { maxResults: 9 } })).toHaveLength(2)
    expect(service.requests[0]!.headers.authorization).toBe('Bearer of-the-team')
  })
})

it('never replaces a stored key by an empty field, such as a locked workspace has', async () => {
  // Unwrapping makes a failed save fail the test, so a save that is skipped must still count as a
  // success.
  const keep = async (credentials: Credentials) => (await saveCredentials('exa', credentials)).unwrap()
  // The spaces are there on purpose: the key is read back as "ex-1" after unlocking.
  await keep({ apiKey: ' ex-1 ' })
  const jina = useJinaApiKeysStore()
  await jina.addKey({ value: 'jina-1', isValid: true })
  const lock = useWorkspaceLockStore()
  await lock.configure('open sesame', 1000)
  await lock.lock()
  // While locked, a stored key reads as empty, which is what a settings form would then show and
  // save again.
  expect(await loadCredentials('exa')).toEqual({ apiKey: '' })
  // The empty field is left out and nothing is written, so this succeeds even though the workspace
  // is locked.
  await keep({ apiKey: '' })
  // A real key, on the other hand, is refused while locked, and the caller gets an error instead
  // of a silent loss.
  expect((await saveCredentials('tavily', { apiKey: 'tv-1' })).isErr).toBe(true)
  // The store follows the lock with a delay, hence the waiting here and after unlocking.
  await vi.waitFor(() => expect(jina.hasValidJinaApiKeys).toBe(false))
  expect((await jina.addKey({ value: 'jina-2', isValid: true })).isErr).toBe(true)

  await lock.unlock('open sesame')
  // The first key has survived the empty save, and Jina's list holds no trace of the key refused
  // while locked.
  expect(await loadCredentials('exa')).toEqual({ apiKey: 'ex-1' })
  await vi.waitFor(() => expect(jina.allKeys).toEqual([{ value: 'jina-1', isValid: true }]))
})
