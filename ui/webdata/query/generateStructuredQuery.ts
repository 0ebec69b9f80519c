import type { SynthesisRequest } from './synthesisHistory.ts'
import { generateText, Output } from 'ai'
import { z } from 'zod'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { prepareModelCall } from '#ui/models/call/prepareModelCall.ts'
import { saveRunUsage, startResponseClock } from '#ui/models/call/reply/modelRun.ts'
import { normalizeTokenUsage } from '#ui/models/call/reply/normalizeTokenUsage.ts'
import { createReplyParts } from '#ui/models/call/reply/replyParts.ts'
import { buildStructuredQueryPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { synthesisHistory } from './synthesisHistory.ts'

const structuredQuery = z.object({
  synthesizedQuery: z.string(),
  userQueryKeywords: z.array(z.string()),
  synthesizedQueryKeywords: z.array(z.string()),
  contentContext: z.enum(['chunks', 'fullContent']),
  documentReferences: z.array(z.string()),
})

export type StructuredQueryResult = z.infer<typeof structuredQuery>

export interface StructuredSynthesisRequest extends SynthesisRequest {
  /** "implicit" asks only for a judgement of the text, without the conversation. */
  synthesizeType: 'explicit' | 'implicit'
  conversationId: string
  chatSplitId: string
}

/** Models of OpenRouter that have refused an answer in a given form; they are not asked again until the next start. */
const refusing = new Set<string>()

const TIMEOUT_MS = 30_000

const isRefusal = (error: unknown) => (error as { statusCode?: number }).statusCode === 400

/** Asks for a query together with what to look for and how much of it. */
export function generateStructuredQuery(request: StructuredSynthesisRequest): Promise<Result<StructuredQueryResult>> {
  const { originalQuery, synthesizeType, synthesizePrompt, modelInfo, signal = new AbortController().signal, conversationId, chatSplitId } = request
  const isOpenRouter = useLanguageModelsRegistryStore().findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).provider?.metadata.providerId === 'openRouter'
  const key = `${modelInfo.providerId}:${modelInfo.id}`
  return Result.from(async () => {
    // OpenRouter's own names stand for whatever model it picks.
    if (isOpenRouter && modelInfo.id.startsWith('openrouter/'))
      throw new Error('Structured query generation is disabled for OpenRouter alias models')
    if (isOpenRouter && refusing.has(key))
      throw new Error('Structured query generation is temporarily disabled for this OpenRouter model')

    logDebug('Generating structured knowledge stack query using %o', modelInfo.id)
    const isExplicit = synthesizeType === 'explicit'
    const question = `${isExplicit ? synthesizePrompt : ''}\n${await buildStructuredQueryPrompt()}\n\nUser query: "${originalQuery}"`
    const call = await prepareModelCall({
      messages: isExplicit ? await synthesisHistory(request, question) : [{ role: 'user', content: question }],
      modelInfo: { ...modelInfo, thinkingConfig: { thinkingEffort: 'no-thinking' } },
    })
    const clock = startResponseClock()
    const abortSignal = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)])
    try {
      const { output, usage: counted, response } = await generateText({ ...call.options, output: Output.object({ schema: structuredQuery }), ...isOpenRouter && { maxRetries: 0 }, abortSignal })
      const usage = normalizeTokenUsage(counted)
      saveRunUsage({ call, signal, modelInfo, usageSource: { conversationId, chatSplitId }, replyParts: createReplyParts([]), report: () => {} }, { usage, timing: clock.read(usage?.completionTokens), modelIdInResponse: response.modelId })
      return output
    }
    catch (error) {
      signal.throwIfAborted()
      if (isOpenRouter && isRefusal(error)) {
        refusing.add(key)
        logWarn('Structured knowledge stack query disabled for OpenRouter model after a 400 response', modelInfo.id)
        throw new Error('OpenRouter model rejected structured query generation')
      }
      logError('Failed to generate structured knowledge stack query', error)
      throw error
    }
  })
}
