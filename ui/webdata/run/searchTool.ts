import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { RTDRun, RTDRunResult } from './runRTD.ts'
import { tool } from 'ai'
import { z } from 'zod'
import { runRTD } from './runRTD.ts'

const DESCRIPTION = 'Fetch web results for a finalized search query and return concise sources (title, url, domain, snippet). When you use this tool: (1) compose an optimized, standalone query yourself (do not ask the user), (2) after receiving results, write your answer in your next message and include bracketed numeric citations like [1], [2] that refer to the order of the returned results. Do not paste raw JSON; integrate sources into the answer with citations.'

interface SearchToolOptions extends Omit<RTDRun, 'query' | 'additionalCustomQuery' | 'persist' | 'signal'> {
  /** Sources that a continued reply has already cited by number. */
  citedSources?: RTDSource[]
  onStart: () => void
  onEnd: () => void
  /** Gets the sources of all searches so far, in the order in which they can be cited. */
  onResult: (result: RTDRunResult, allSources: RTDSource[]) => void
}

/** Lets the model search by itself, as often as it needs. */
export function createRTDSearchTool({ citedSources = [], onStart, onEnd, onResult, ...context }: SearchToolOptions) {
  const allSources = [...citedSources]
  return tool({
    description: DESCRIPTION,
    inputSchema: z.object({
      query: z.string().describe('The finalized search query'),
      additionalCustomQuery: z.string().optional().describe('What else to take into account when the query is empty'),
      persist: z.boolean().optional().describe('False keeps no record of the search'),
    }),
    async execute({ persist, ...asked }, { abortSignal = new AbortController().signal }) {
      onStart()
      const result = await runRTD({ ...context, ...asked, persist, signal: abortSignal }).finally(onEnd)
      const first = allSources.length + 1
      allSources.push(...result.sources)
      onResult(result, [...allSources])
      const { status, rtdId, synthesizedQuery, sources, errorMessage } = result
      if (status === 'error')
        return { status, error: errorMessage || 'RTD error', rtdId, totalResults: 0, results: [] }
      return {
        status,
        rtdId,
        synthesizedQuery,
        totalResults: sources.length,
        // Otherwise [1] would mean a source of each search.
        ...first > 1 && sources.length > 0 && { citations: `Cite these results as [${first}] to [${allSources.length}], in their order.` },
        results: sources.map(({ title, url, domain, snippet }) => ({ title, url, domain, snippet })),
      }
    },
  })
}
