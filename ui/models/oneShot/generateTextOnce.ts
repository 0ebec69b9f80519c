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

async function run(request: GenerateTextOnceRequest, abortSignal: AbortSignal): Promise<string> {
  const { modelInfo, systemPrompt, temperature, maxOutputTokens, onTextChunk, takesPart } = request
  const end = await lastReportOf([{ role: 'system', content: systemPrompt }, toUserMessage(request)], {
    modelInfo: { ...modelInfo, advancedModelParams: { ...modelInfo.advancedModelParams, temperature, maxOutputTokens } },
    abortSignal,
    tools: {},
    onGenerate: ({ parts }) => onTextChunk?.(getMessageContentText(parts)),
  })
  return textAtEnd(end, takesPart)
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
    return await untilAborted(run(request, signal), signal)
  }
  finally {
    clearTimeout(timer)
  }
}
