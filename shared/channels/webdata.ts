/** `body` is the page's HTML with status 200, else what went wrong. */
export interface SearchPageAnswer { status: number, body: string }

/** What `q` holds, as JSON in Base64. */
export interface SearchPageRequest { url: string, searchParams: Record<string, string | number> }

export interface BraveSearchRequest {
  fullQuery: string
  apiKey: string
  count?: number
  offset?: number
  /** "all" or the kinds of results, with commas. */
  resultFilter?: string
}

/** A request that names itself can be called off with `tools:stopSearch`. */
interface Stoppable { requestId?: string }

export interface WebdataRequests {
  /** The result page of a search engine, as a browser shows it. */
  'tools:search': (request: { q?: string } & Stoppable) => SearchPageAnswer
  /** The JSON answer of the Brave Search API. */
  'rtd:braveSearch': (request: BraveSearchRequest & Stoppable) => unknown
}

export interface WebdataMessages {
  'tools:stopSearch': (requestId: string) => void
}
