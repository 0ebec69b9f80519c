import type { ImagePart, UserModelMessage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { lastReportOf } from '../call/lastReportOf.ts'
import { textAtEnd } from '../call/reply/replyEnd.ts'
import { timeFor } from '../call/timeFor.ts'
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
  /** Of a provider's model; one of the user's own gets more (`timeFor`). */
  timeoutMs?: number
  timeoutErrorMessage?: string
  /** The whole text so far. */
  onTextChunk?: (text: string) => void
  /** The caller can use half an answer, too. */
  takesPart?: boolean
  /** Somebody waits for the answer: a provider that takes no more requests for the moment is asked again. */
  isPatient?: boolean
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
  const { modelInfo, systemPrompt, temperature, maxOutputTokens, abortSignal, onTextChunk, takesPart, isPatient } = request
  const ask = (limit?: number) => untilAborted(lastReportOf([{ role: 'system', content: systemPrompt }, toUserMessage(request)], {
    modelInfo: { ...modelInfo, advancedModelParams: { ...modelInfo.advancedModelParams, temperature, maxOutputTokens: limit } },
    abortSignal: signal,
    tools: {},
    isPatient,
    onGenerate: ({ parts }) => onTextChunk?.(getMessageContentText(parts)),
  }), signal)

  /** Nothing where the server refuses so high a limit, or runs out of time. */
  async function askWithRoom() {
    const reply = await ask(LEAST_FOR_THINKING).catch(() => abortSignal?.throwIfAborted())
    return reply?.error ? undefined : reply
  }

  const model = `${modelInfo.providerId}::${modelInfo.id}`
  const isLow = maxOutputTokens !== undefined && maxOutputTokens < LEAST_FOR_THINKING
  const known = isLow && foundThinking.has(model) ? await askWithRoom() : undefined
  if (known)
    return textAtEnd(known, takesPart)
  const first = await ask(maxOutputTokens)
  const { finishReason, parts } = first
  const isFullOfThoughts = finishReason === 'length' && parts[0]?.type !== 'text' && !(takesPart && getMessageContentText(parts))
  const second = isLow && isFullOfThoughts ? await askWithRoom() : undefined
  if (second)
    foundThinking.add(model)
  return textAtEnd(second ?? first, takesPart)
}

/** Asks a model one question outside of any chat. Throws what went wrong; ends with the signal or when the time is over. */
export async function generateTextOnce(request: GenerateTextOnceRequest): Promise<string> {
  const { abortSignal, timeoutMs = 0, timeoutErrorMessage = 'The model took too long to answer' } = request
  abortSignal?.throwIfAborted()
  await untilUnlocked(abortSignal)
  const timeout = new AbortController()
  const timer = timeoutMs > 0 ? setTimeout(() => timeout.abort(new Error(timeoutErrorMessage)), timeFor(request.modelInfo, timeoutMs)) : undefined
  const signal = AbortSignal.any([timeout.signal, ...abortSignal ? [abortSignal] : []])
  try {
    return await run(request, signal)
  }
  finally {
    clearTimeout(timer)
  }
}
