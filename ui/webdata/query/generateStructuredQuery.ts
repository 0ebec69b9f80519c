import type { SynthesisRequest } from './synthesisHistory.ts'
import { generateText, Output } from 'ai'
import { z } from 'zod'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { prepareModelCall } from '#ui/models/call/prepareModelCall.ts'
import { saveRunUsage, startResponseClock } from '#ui/models/call/reply/modelRun.ts'
import { normalizeTokenUsage } from '#ui/models/call/reply/normalizeTokenUsage.ts'
import { createReplyParts } from '#ui/models/call/reply/replyParts.ts'
import { extractJsonFromModelText } from '#ui/models/oneShot/extractJson.ts'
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

const list = z.array(z.string()).catch([])
/** Models leave out lists that would be empty. The schema that is sent must not say so: strict services refuse one with defaults. */
const answeredQuery = structuredQuery.extend({ userQueryKeywords: list, synthesizedQueryKeywords: list, documentReferences: list })

/** How a model is asked, and its answer read. Without the form, the instructions alone ask for JSON. */
function outputIn(form: 'json' | 'text') {
  return {
    ...Output.object({ schema: structuredQuery }),
    ...form === 'text' && { responseFormat: Promise.resolve({ type: 'text' as const }) },
    parseCompleteOutput: async ({ text }: { text: string }) => answeredQuery.parse(extractJsonFromModelText(text, Object.keys(structuredQuery.shape))),
  }
}

export interface StructuredSynthesisRequest extends SynthesisRequest {
  /** "implicit" asks only for a judgement of the text, without the conversation. */
  synthesizeType: 'explicit' | 'implicit'
  conversationId: string
  chatSplitId: string
}

/** Models that have refused an answer in a given form, until the next start. Those of OpenRouter are not asked again, others without the form. */
const refusing = new Set<string>()

const TIMEOUT_MS = 30_000

const isRefusal = (error: unknown) => (error as { statusCode?: number }).statusCode === 400

/** Asks for a query together with what to look for and how much of it. */
export function generateStructuredQuery(request: StructuredSynthesisRequest): Promise<Result<StructuredQueryResult>> {
  const { originalQuery, synthesizeType, synthesizePrompt, modelInfo, signal = new AbortController().signal, conversationId, chatSplitId } = request
  const { provider } = useLanguageModelsRegistryStore().findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId })
  const isOpenRouter = provider?.metadata.providerId === 'openRouter'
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
    const clock = startResponseClock(call)
    const abortSignal = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)])
    const ask = (form: 'json' | 'text') => generateText({
      ...call.options,
      output: outputIn(form),
      ...isOpenRouter && { maxRetries: 0 },
      abortSignal,
      onEnd: () => void (form === 'text' && refusing.add(key)),
    })
    const askWithoutForm = (error: unknown) => {
      if (isOpenRouter || !isRefusal(error))
        throw error
      return ask('text')
    }
    try {
      const { output, usage: counted, response } = await (refusing.has(key) ? ask('text') : ask('json').catch(askWithoutForm))
      const usage = normalizeTokenUsage(counted)
      saveRunUsage(
        { call, signal, modelInfo, usageSource: { conversationId, chatSplitId }, replyParts: createReplyParts([]), report: () => {} },
        { usage, timing: clock.read(usage?.completionTokens), modelIdInResponse: response.modelId },
      )
      return output
    }
    catch (error) {
      abortSignal.throwIfAborted()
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
