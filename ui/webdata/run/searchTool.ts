import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { RTDRun, RTDRunResult } from './runRTD.ts'
import { tool } from 'ai'
import { z } from 'zod'
import { updateConversationTextMessageRTD } from '#ui/data/conversations/realTimeDataRows.ts'
import { runRTD } from './runRTD.ts'

const DESCRIPTION = 'Fetch web results for a finalized search query and return concise sources (title, url, domain, snippet). When you use this tool: (1) compose an optimized, standalone query yourself (do not ask the user), (2) after receiving results, write your answer in your next message and include bracketed numeric citations like [1], [2] that refer to the order of the returned results. Do not paste raw JSON; integrate sources into the answer with citations.'

interface SearchToolOptions extends Omit<RTDRun, 'query' | 'additionalCustomQuery' | 'persist' | 'signal'> {
  onStart: () => void
  onEnd: () => void
  /** Gets the sources of all searches so far, and answers by which numbers they can be cited. */
  onResult: (result: RTDRunResult, allSources: RTDSource[]) => number[]
}

/** Lets the model search by itself, as often as it needs. */
export function createRTDSearchTool({ onStart, onEnd, onResult, ...context }: SearchToolOptions) {
  const allSources: RTDSource[] = []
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
      const { status, rtdId, synthesizedQuery, sources, errorMessage } = result
      // Another search may end at the same time: nothing waits between these two lines.
      const earlierCount = allSources.length
      allSources.push(...sources)
      // The reply names only its last search, from which later prompts know what was found.
      if (rtdId && earlierCount > 0)
        await updateConversationTextMessageRTD(rtdId, { sources: allSources, ...status === 'error' && { extras: null } })
      const numbers = onResult(result, allSources).slice(earlierCount, earlierCount + sources.length)
      if (status === 'error')
        return { status, error: errorMessage || 'RTD error', rtdId, totalResults: 0, results: [] }
      return {
        status,
        rtdId,
        synthesizedQuery,
        totalResults: sources.length,
        // By their order alone, the model would cite them as [1], [2] and so on.
        ...numbers.some((number, index) => number !== index + 1)
        && { citations: `Cite these results as ${numbers.map(number => `[${number}]`).join(', ')}, in their order.` },
        results: sources.map(({ title, url, domain, snippet }) => ({ title, url, domain, snippet })),
      }
    },
  })
}
