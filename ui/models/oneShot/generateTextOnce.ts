import type { ImagePart, UserModelMessage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { lastReportOf } from '../call/lastReportOf.ts'
import { textAtEnd } from '../call/replyEnd.ts'
import { untilAborted } from '../call/untilAborted.ts'
import { untilUnlocked } from '../registry/untilUnlocked.ts'

export interface GenerateTextOnceRequest {
  /** The model with its saved parameters; those below take their place. */
  modelInfo: ModelInfo
  systemPrompt: string
  userMessage: string
  userImageDataUrls?: string[]
  temperature?: number
  maxOutputTokens?: number
  abortSignal?: AbortSignal
  timeoutMs?: number
  timeoutErrorMessage?: string
  /** The whole text so far. */
  onTextChunk?: (text: string) => void
  /** The caller can use half an answer, too. */
  takesPart?: boolean
}

function toUserMessage({ userMessage, userImageDataUrls = [] }: GenerateTextOnceRequest): UserModelMessage {
  const images = userImageDataUrls.filter(Boolean).map((image): ImagePart => ({ type: 'image', image }))
  return { role: 'user', content: images.length > 0 ? [{ type: 'text', text: userMessage }, ...images] : userMessage }
}

/** Models that think need room for it before they answer. */
export const LEAST_FOR_THINKING = 8192

/** Models of which nothing said that they think, until their thoughts filled a lower limit. */
const foundThinking = new Set<string>()

async function run(request: GenerateTextOnceRequest, signal: AbortSignal): Promise<string> {
  const { modelInfo, systemPrompt, temperature, maxOutputTokens, abortSignal, onTextChunk, takesPart } = request
  const ask = (limit?: number) => untilAborted(lastReportOf([{ role: 'system', content: systemPrompt }, toUserMessage(request)], {
    modelInfo: { ...modelInfo, advancedModelParams: { ...modelInfo.advancedModelParams, temperature, maxOutputTokens: limit } },
    abortSignal: signal,
    tools: {},
    onGenerate: ({ parts }) => onTextChunk?.(getMessageContentText(parts)),
  }), signal)

  const model = `${modelInfo.providerId}::${modelInfo.id}`
  const limit = maxOutputTokens && foundThinking.has(model) ? Math.max(maxOutputTokens, LEAST_FOR_THINKING) : maxOutputTokens
  const first = await ask(limit)
  const { finishReason, parts } = first
  const isFullOfThoughts = finishReason === 'length' && parts[0]?.type !== 'text' && !(takesPart && getMessageContentText(parts))
  if (!isFullOfThoughts || !limit || limit >= LEAST_FOR_THINKING)
    return textAtEnd(first, takesPart)
  // Some servers refuse the higher limit, and slow ones run out of time: the first reply counts then.
  const second = await ask(LEAST_FOR_THINKING).catch(() => abortSignal?.throwIfAborted())
  if (!second || second.error)
    return textAtEnd(first, takesPart)
  foundThinking.add(model)
  return textAtEnd(second, takesPart)
}

/** Asks a model one question outside of any chat. Throws what went wrong; ends with the signal or when the time is over. */
export async function generateTextOnce(request: GenerateTextOnceRequest): Promise<string> {
  const { abortSignal, timeoutMs = 0, timeoutErrorMessage = 'The model took too long to answer' } = request
  abortSignal?.throwIfAborted()
  await untilUnlocked(abortSignal)
  const timeout = new AbortController()
  const timer = timeoutMs > 0 ? setTimeout(() => timeout.abort(new Error(timeoutErrorMessage)), timeoutMs) : undefined
  const signal = AbortSignal.any([timeout.signal, ...abortSignal ? [abortSignal] : []])
  try {
    return await run(request, signal)
  }
  finally {
    clearTimeout(timer)
  }
}
