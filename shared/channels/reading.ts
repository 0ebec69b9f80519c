import type { WebContentResponse, YouTubeInfo } from '#shared/web/webContent.ts'

/** What counts as the readable part of a page. The companion program gets each value as text. */
export interface WebExtractionOptions {
  removeExactSelectors?: boolean | string
  removePartialSelectors?: boolean | string
  removeHiddenElements?: boolean | string
  removeLowScoring?: boolean | string
  removeSmallImages?: boolean | string
  removeImages?: boolean | string
  removeContentPatterns?: boolean | string
  standardize?: boolean | string
  /** Names the main part directly. */
  contentSelector?: string
  /** Comments: all, none, or as the rules for known sites have it. */
  includeReplies?: boolean | string
}

export interface WebContentRequest {
  url?: string
  contentFormat?: string
  defuddleOptions?: WebExtractionOptions
  /** Whether a picture or document is welcome where a page was expected. */
  takesFiles?: boolean
}

/** `error` says why a page could not be read. */
export type WebContentAnswer = WebContentResponse & { error?: string }

export interface YouTubeFailure { status: number, message: string }

/** A request that names itself can be called off with `tools:stopReading`. */
interface Stoppable { requestId?: string }

export interface ReadingRequests {
  'tools:getWebContent': (request: WebContentRequest & Stoppable) => WebContentAnswer
  'tools:getYouTubeInfo': (request: { vid?: string } & Stoppable) => YouTubeInfo | YouTubeFailure
}

export interface ReadingMessages {
  'tools:stopReading': (requestId: string) => void
}
