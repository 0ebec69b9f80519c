import type { SynthesisRequest } from './synthesisHistory.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { readTaggedLine, USE_TAGS } from '#ui/models/oneShot/taggedAnswer.ts'
import { synthesisHistory } from './synthesisHistory.ts'

const TIMEOUT_MS = 30_000

/** Makes one line of each paragraph. The next one explains the query, and a line that ends with a colon leads to it. */
const joinLines = (text: string) => text.split('\n').map(line => line.trim()).join('\n').replace(/(?<!\n|[:：]\**)\n(?!\n)/g, ' ')

/** Lets a model write a search query; what that costs is booked on the split. */
export function useSynthesizedQueryGenerator(conversationId: string, chatSplitId: string) {
  const { streamOneOffMessage } = useOneOffMessageStreaming({ conversationId, chatSplitId })

  /** One line of text, which may be empty. */
  function generateQuery(request: SynthesisRequest): Promise<Result<string>> {
    const { originalQuery, modelInfo, synthesizePrompt, signal } = request
    const timeout = new AbortController()
    const timer = setTimeout(() => timeout.abort(new Error('Timed out while synthesizing query')), TIMEOUT_MS)
    const abortSignal = AbortSignal.any([timeout.signal, ...signal ? [signal] : []])
    return Result.from(async () => {
      logDebug('Generating synthesized RTD query using %o', modelInfo.id)
      const messages = await synthesisHistory(request, `${synthesizePrompt}\nUser request: ${originalQuery}\n\n${USE_TAGS}`)
      const answer = await untilAborted(streamOneOffMessage({ messages, modelInfo, abortSignal, takesPart: true }), abortSignal)
      return readTaggedLine(joinLines(answer.unwrap().message))
    }).finally(() => clearTimeout(timer))
  }

  return { generateQuery }
}
