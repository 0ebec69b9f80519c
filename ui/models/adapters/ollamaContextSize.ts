import type { OllamaSettings } from './ollamaSettings.ts'
import { z } from 'zod'
import { logWarn } from '#ui/core/log/log.ts'

/** What a server takes on an ordinary machine when it is not asked for more; with much graphics memory it takes more by itself. */
const DEFAULT_SIZE = 4096
const REPLY_TOKENS = 2048
const BYTES_PER_TOKEN = 3
const TOKENS_PER_PICTURE = 1500

/** The last size that was asked for, by server and model. */
const asked = new Map<string, number>()
const keyOf = (baseURL: string | undefined, modelId: string) => `${baseURL} ${modelId}`

/** What each server takes by itself. */
const ownSizes = new Map<string | undefined, Promise<number>>()

/** For a model that could not be loaded with it, as for want of memory: shorter prompts can do with less. */
export const forgetContextSize = (baseURL: string | undefined, modelId: string) => asked.delete(keyOf(baseURL, modelId))

const loadedModelsSchema = z.object({ models: z.array(z.object({ name: z.string(), context_length: z.number().optional() })) })

interface ContextQuestion {
  server: OllamaSettings
  modelId: string
  messages: { images?: string[] }[]
  tools?: unknown
  replyTokens?: number
  /** The most that the model was made for. */
  maxContextSize?: number | null
  signal?: AbortSignal
}

/** The context that the model is loaded with, if it is and the server tells. */
async function findLoadedSize({ server, modelId, signal }: ContextQuestion): Promise<number | undefined> {
  const { baseURL, headers, fetch = globalThis.fetch } = server
  const response = await fetch(`${baseURL}/ps`, { headers, signal })
  const { data } = loadedModelsSchema.safeParse(response.ok ? await response.json() : undefined)
  return data?.models.find(({ name }) => name === modelId || name === `${modelId}:latest`)?.context_length
}

/** Loads the model, which is needed anyway, as the server does it by itself. */
async function findOwnSize(question: ContextQuestion): Promise<number> {
  const { server: { baseURL, headers, fetch = globalThis.fetch }, modelId, signal } = question
  await (await fetch(`${baseURL}/generate`, { method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body: JSON.stringify({ model: modelId }), signal })).text()
  return await findLoadedSize(question) ?? DEFAULT_SIZE
}

/** What the model has or would get without being asked for more: less would load it anew for nothing. */
async function findPresentSize(question: ContextQuestion): Promise<number> {
  const { baseURL } = question.server
  try {
    const loaded = await findLoadedSize(question)
    if (loaded)
      return loaded
    if (!ownSizes.has(baseURL))
      ownSizes.set(baseURL, findOwnSize(question))
    return await ownSizes.get(baseURL)!
  }
  catch (error) {
    question.signal?.throwIfAborted()
    ownSizes.delete(baseURL)
    logWarn('A server does not tell the context of its models', baseURL, error)
    return DEFAULT_SIZE
  }
}

/**
 * The context that holds a prompt and its reply; nothing as long as the smallest one does.
 * The server loads the model anew for every other size, so there are few of them, and they never shrink.
 */
export async function chooseContextSize(question: ContextQuestion): Promise<number | undefined> {
  const { server: { baseURL }, modelId, messages, tools, replyTokens = REPLY_TOKENS, maxContextSize } = question
  const text = JSON.stringify([messages.map(({ images, ...message }) => message), tools])
  const pictures = messages.reduce((sum, { images = [] }) => sum + images.length, 0)
  const needed = new TextEncoder().encode(text).length / BYTES_PER_TOKEN + pictures * TOKENS_PER_PICTURE + replyTokens
  const key = keyOf(baseURL, modelId)
  if (needed <= DEFAULT_SIZE && !asked.has(key))
    return undefined
  const present = asked.get(key) ?? await findPresentSize(question)
  const size = needed <= present ? present : Math.max(present, Math.min(2 ** Math.ceil(Math.log2(needed)), maxContextSize || Infinity))
  asked.set(key, size)
  return size
}
