import type { ImagePart, UserModelMessage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { untilAborted } from '../call/untilAborted.ts'
import { useMessageStreaming } from '../call/useMessageStreaming.ts'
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
  onFinishReason?: (reason: string) => void
}

function toUserMessage({ userMessage, userImageDataUrls = [] }: GenerateTextOnceRequest): UserModelMessage {
  const images = userImageDataUrls.filter(Boolean).map((image): ImagePart => ({ type: 'image', image }))
  return { role: 'user', content: images.length > 0 ? [{ type: 'text', text: userMessage }, ...images] : userMessage }
}

function run(request: GenerateTextOnceRequest, abortSignal: AbortSignal): Promise<string> {
  const { modelInfo, systemPrompt, temperature, maxOutputTokens, onTextChunk, onFinishReason } = request
  return new Promise((resolve, reject) => {
    useMessageStreaming().start([{ role: 'system', content: systemPrompt }, toUserMessage(request)], {
      modelInfo: { ...modelInfo, advancedModelParams: { ...modelInfo.advancedModelParams, temperature, maxOutputTokens } },
      abortSignal,
      tools: {},
      onGenerate({ status, parts, finishReason, error }) {
        const text = getMessageContentText(parts)
        if (status === 'streaming')
          onTextChunk?.(text)
        if (finishReason)
          onFinishReason?.(finishReason)
        if (status === 'error' || finishReason === 'error')
          reject(error ?? new Error('Model request failed during streaming.'))
        else if (status === 'finishedStreaming' || status === 'finishedGenerating')
          resolve(text)
      },
    }).then(() => reject(abortSignal.reason ?? new Error('Model request failed during streaming.')), reject)
  })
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
