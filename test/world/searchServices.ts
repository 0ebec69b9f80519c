/*
 * Plays several web search APIs, a page reader and a reranker on local servers that give known
 * answers. The handler of startSearchService takes key, query and range out of a request through
 * the form of that service, decides in a fixed order whether to refuse, and otherwise makes
 * numbered pages that the same form wraps in the service's own JSON. The reader and the reranker
 * only borrow the key parsing and the refusal of jina. The one state is the time of the last
 * request, held for each server started.
 */
import type { RecordedRequest, StandIn } from './standIn.ts'
import { braveApiRTD } from '#main/webdata/braveSearch.ts'
import { sendJson, startStandIn } from './standIn.ts'

/** How one service is asked, and in which form it answers. */
interface SearchServiceForm {
  keyOf: (request: RecordedRequest, params: URLSearchParams) => unknown
  /** What is searched for, and which of the results are wanted. */
  wantedBy: (request: RecordedRequest, url: URL) => { query: string, from: number, count: number }
  /** The most results in one answer; more are refused. */
  mostAtOnce: number
  results: (found: { title: string, url: string, text: string }[]) => object
  /** The answer when nothing is found, if that is no empty list. */
  nothing?: [status: number, body: object]
  wrongKey: [status: number, body: object]
  usedUp: [status: number, body: object]
  /** A request that comes sooner after the one before is refused as well. */
  pauseMs?: number
}

/**
 * Undefined when the header is missing. The search handler refuses that, but the reader and the
 * reranker compare only with "wrong" and so answer a request without a key.
 */
const bearer = ({ headers }: RecordedRequest) => headers.authorization?.toString().replace('Bearer ', '')

const forms = {
  jina: {
    keyOf: bearer,
    // The query is the path itself and is still percent-encoded in pathname, so /quokka%20diet
    // becomes "quokka diet". Pages count from 1: page=3 gives from 20, that is results 21 to 30.
    wantedBy: (_, { pathname, searchParams }) => ({ query: decodeURIComponent(pathname.slice(1)), from: (Number(searchParams.get('page') ?? 1) - 1) * 10, count: 10 }),
    mostAtOnce: 10,
    results: found => ({ code: 200, status: 20000, data: found.map(({ title, url, text }) => ({ title, url, description: '', content: text, usage: { tokens: 9 } })), meta: { usage: { tokens: 90 } } }),
    nothing: [422, { data: null, code: 422, name: 'AssertionFailureError', status: 42206, message: 'No search results available for query' }],
    wrongKey: [401, { data: null, code: 401, name: 'AuthenticationFailedError', status: 40103, message: 'Invalid API key, please get a new one from https://jina.ai', readableMessage: 'AuthenticationFailedError: Invalid API key' }],
    usedUp: [402, { data: null, code: 402, name: 'InsufficientBalanceError', status: 40203, message: 'Account balance not enough to run this query, please recharge.' }],
  },
  searXng: {
    // This service reads no key, so a fixed one gets past the key check, and wrongKey is reached
    // only through an empty query.
    keyOf: () => 'none',
    wantedBy({ body }) {
      const form = new URLSearchParams(body)
      // Without format=json the query counts as empty, and the handler then answers 403, as it
      // does for an empty q.
      return { query: form.get('format') === 'json' ? form.get('q') ?? '' : '', from: (Number(form.get('pageno') ?? 1) - 1) * 10, count: 10 }
    },
    mostAtOnce: 10,
    results: found => ({ query: '', number_of_results: 0, results: found.map(({ title, url, text }) => ({ title, url, content: text, engine: 'wikipedia', score: 1, category: 'general' })), answers: [], suggestions: [], unresponsive_engines: found.length > 0 ? [] : [['brave', 'Suspended: too many requests']] }),
    wrongKey: [403, {}],
    usedUp: [429, {}],
  },
  tavily: {
    keyOf: bearer,
    wantedBy: ({ body }) => ({ query: body.query, from: 0, count: body.max_results ?? 5 }),
    mostAtOnce: 20,
    results: found => ({ query: '', answer: null, images: [], results: found.map(({ title, url, text }) => ({ title, url, content: text, score: 0.9, raw_content: null })), response_time: 0.5 }),
    wrongKey: [401, { detail: { error: 'Unauthorized: missing or invalid API key.' } }],
    usedUp: [432, { detail: { error: 'This request exceeds your plan\'s set usage limit. Please upgrade your plan or contact support@tavily.com' } }],
  },
  exa: {
    keyOf: ({ headers }) => headers['x-api-key'],
    wantedBy: ({ body }) => ({ query: body.query, from: 0, count: body.numResults ?? 10 }),
    mostAtOnce: 100,
    results: found => ({ requestId: 'r1', resolvedSearchType: 'neural', results: found.map(({ title, url, text }) => ({ id: url, title, url, publishedDate: '2026-01-01T00:00:00.000Z', author: '', text })), costDollars: { total: 0.005 } }),
    wrongKey: [401, { requestId: 'r1', error: 'Invalid API key', tag: 'INVALID_API_KEY' }],
    usedUp: [402, { requestId: 'r1', error: 'You have exceeded your credits limit. Please top up to continue.', tag: 'NO_MORE_CREDITS' }],
  },
  google: {
    keyOf: (_, params) => params.get('key'),
    // Here start counts results from 1, not pages: start=11 gives from 10, so the first result is
    // number 11.
    wantedBy: (_, { searchParams }) => ({ query: searchParams.get('q') ?? '', from: Number(searchParams.get('start') ?? 1) - 1, count: Number(searchParams.get('num') ?? 10) }),
    mostAtOnce: 10,
    // Without results there is no list at all.
    results: found => ({ kind: 'customsearch#search', ...found.length > 0 && { items: found.map(({ title, url, text }) => ({ kind: 'customsearch#result', title, link: url, displayLink: new URL(url).hostname, snippet: text })) } }),
    wrongKey: [400, { error: { code: 400, message: 'API key not valid. Please pass a valid API key.', status: 'INVALID_ARGUMENT' } }],
    usedUp: [429, { error: { code: 429, message: 'Quota exceeded for quota metric \'Queries\' and limit \'Queries per day\'.', status: 'RESOURCE_EXHAUSTED' } }],
  },
  brave: {
    keyOf: ({ headers }) => headers['x-subscription-token'],
    wantedBy(_, { searchParams }) {
      const count = Number(searchParams.get('count') ?? 20)
      // The offset counts pages of the asked size, from 0: offset=1 with count=20 gives from 20,
      // and offset=2 gives 40, where no pages are left.
      return { query: searchParams.get('q') ?? '', from: Number(searchParams.get('offset') ?? 0) * count, count }
    },
    mostAtOnce: 20,
    results: found => ({ type: 'search', query: {}, ...found.length > 0 && { web: { type: 'search', results: found.map(({ title, url, text }) => ({ type: 'search_result', title, url, description: text })) } } }),
    pauseMs: 500,
    wrongKey: [422, { type: 'ErrorResponse', error: { code: 'SUBSCRIPTION_TOKEN_INVALID', detail: 'The provided subscription token is invalid.', status: 422 } }],
    usedUp: [429, { type: 'ErrorResponse', error: { code: 'QUOTA_LIMITED', detail: 'Request rate limit exceeded for plan.', status: 429 } }],
  },
  ollama: {
    keyOf: bearer,
    wantedBy: ({ body }) => ({ query: body.query, from: 0, count: body.max_results ?? 5 }),
    mostAtOnce: 10,
    results: found => ({ results: found.map(({ title, url, text }) => ({ title, url, content: text })) }),
    wrongKey: [401, { error: 'unauthorized' }],
    usedUp: [429, { error: 'you\'ve reached your hourly web search limit' }],
  },
} satisfies Record<string, SearchServiceForm>

export type SearchServiceName = keyof typeof forms

/** How many pages there are on every subject. */
const PAGES_IN_ALL = 40

/**
 * A service that searches the web. It refuses the key "wrong", and "spent" has used up its quota. A search for "nothing"
 * finds nothing, one for "silence" gets no answer, and one for "twice" finds every page two times.
 */
export function startSearchService(name: SearchServiceName, { port }: { port?: number } = {}): Promise<StandIn> {
  const form: SearchServiceForm = forms[name]
  // No first request can come too soon, as the time since minus infinity is infinite.
  let lastAt = -Infinity
  return startStandIn((request, response) => {
    const url = new URL(request.path, 'http://localhost')
    const key = form.keyOf(request, url.searchParams)
    const { query, from, count } = form.wantedBy(request, url)
    // This check comes before the clock is touched, so a request with a wrong key neither counts
    // for the pause nor waits for it.
    if (!key || key === 'wrong' || (name === 'searXng' && !query))
      return sendJson(response, form.wrongKey[1], form.wrongKey[0])
    const isTooSoon = performance.now() - lastAt < (form.pauseMs ?? 0)
    // Set for refused requests too: with a pause of 500 ms, requests at 0, 400 and 800 ms get an
    // answer, a refusal and a refusal again.
    lastAt = performance.now()
    if (key === 'spent' || isTooSoon)
      return sendJson(response, form.usedUp[1], form.usedUp[0])
    if (!query || count > form.mostAtOnce)
      return sendJson(response, { error: 'The request is not valid' }, 422)
    // The answer is left open, so the connection stays until the client gives up or stop closes
    // it.
    if (query.includes('silence'))
      return
    // Numbers run on from one answer to the next and end at 40: from 30 with count 20 gives 31 to
    // 40. Past the end the length is negative, which Array.from takes as 0.
    const numbers = Array.from({ length: query.includes('nothing') ? 0 : Math.min(count, PAGES_IN_ALL - from) }, (_, index) => from + index + 1)
    // Halving makes neighbours equal: 1, 2, 3, 4 become 1, 1, 2, 2. With an odd count a pair is
    // split between two answers: for count 5, number 5 ends the first as page 3 and number 6
    // begins the next as page 3.
    const found = numbers.map(number => query.includes('twice') ? Math.ceil(number / 2) : number)
      .map(number => ({ title: `Page ${number} on ${query}`, url: `https://www.site${number}.invalid/${encodeURIComponent(query)}`, text: `What page ${number} says of ${query}.` }))
    if (found.length === 0 && form.nothing)
      return sendJson(response, form.nothing[1], form.nothing[0])
    sendJson(response, form.results(found))
  }, port)
}

/** Reads pages as text. It refuses the key "wrong"; the page "gone" cannot be read. */
export function startJinaReader({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn((request, response) => {
    // The address to read is the rest of the path as it came, with its query string and without
    // decoding.
    const address = request.path.slice(1)
    if (bearer(request) === 'wrong')
      return sendJson(response, forms.jina.wrongKey[1], 401)
    // The HTTP status stays 200 here; the failure shows only in the body.
    if (address.includes('gone'))
      return sendJson(response, { code: 422, status: 42206, data: null, message: 'The page could not be read' })
    sendJson(response, { code: 200, status: 20000, data: { title: 'Quokka diet', description: 'What they eat', url: address, content: 'Quokkas eat leaves.', links: { Home: `${address}/home` }, usage: { tokens: 5 } } })
  }, port)
}

/** Sorts documents by how many words they share with the query, and judges only as many as it is asked for. */
export function startReranker({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn((request, response) => {
    if (bearer(request) === 'wrong')
      return sendJson(response, forms.jina.wrongKey[1], 401)
    const { query, documents, top_n: count } = request.body as { query: string, documents: string[], top_n: number }
    const words = query.toLowerCase().match(/\w+/g) ?? []
    // Each score is the share of query words that occur in the text, even inside longer words:
    // "quokka diet" against "Quokkas eat leaves" gives 1 of 2, so 0.5. The index is kept because
    // sorting moves the documents.
    const scores = documents.map((text, index) => ({ index, relevance_score: words.filter(word => text.toLowerCase().includes(word)).length / words.length }))
    // Ties keep the order of the documents, as the sort is stable, and without top_n slice returns
    // all of them.
    sendJson(response, { results: scores.toSorted((a, b) => b.relevance_score - a.relevance_score).slice(0, count) })
  }, port)
}

/** Asks the Brave Search API as the desktop process does for the page. */
export function askBraveAsDesktop(request: Parameters<typeof braveApiRTD>[0]): Promise<unknown> {
  // The log swallows everything, and the signal never aborts because nobody keeps its controller.
  return braveApiRTD(request, { log: { info: () => {}, error: () => {} }, signal: new AbortController().signal })
}
