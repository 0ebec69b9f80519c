import type { RtdInfo } from '#ui/data/schema/selections.ts'
import { clamp } from '@vueuse/core'
import { RTD_RESULTS_MAX, RTD_RESULTS_MIN } from './searchProviders.ts'

/** How a split searches the web. Every service reads its own members. */
export interface SearchInfo extends RtdInfo {
  /** False while nobody has chosen where to search. */
  isDefaultConfigured?: boolean
  /** Who brought the provider: "managed" by a team, "pellore" or "api". */
  source?: string
  /** Searched as it stands instead of a query written for the prompt. */
  customSearchQuery?: string
  maxResults?: number
  tokenBudget?: number
  limitByDomain?: string
  extraOperators?: string
  /** The dates after and before which to search. */
  dateRange?: (string | null)[]
  searXngParams?: Partial<SearXngParams>
  tavilyParams?: { maxResults?: number, topic?: string, searchDepth?: string, timeRange?: string }
  exaParams?: { maxResults?: number }
  braveApiParams?: { resultFilter?: string }
}

export interface SearXngParams { endpoint: string, engines: string, extraParams: string }

/** Two services refuse to answer with as many results as the others. */
export const TAVILY_RESULTS_MAX = 20
export const OLLAMA_RESULTS_MAX = 10

/** How many results to ask for. */
export function resultCount(wanted: unknown, { byDefault = 10, max = RTD_RESULTS_MAX } = {}): number {
  const count = Math.round(Number(wanted ?? byDefault))
  return clamp(Number.isFinite(count) ? count : byDefault, RTD_RESULTS_MIN, max)
}
