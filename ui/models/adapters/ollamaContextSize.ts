/** What a server takes on an ordinary machine when it is not asked for more. */
const DEFAULT_SIZE = 4096
const REPLY_TOKENS = 2048
const BYTES_PER_TOKEN = 3
const TOKENS_PER_PICTURE = 1500

/** The last size that was asked for, by server and model. */
const asked = new Map<string, number>()
const keyOf = (baseURL: string | undefined, modelId: string) => `${baseURL} ${modelId}`

/** For a model that could not be loaded with it, as for want of memory: shorter prompts can do with less. */
export const forgetContextSize = (baseURL: string | undefined, modelId: string) => asked.delete(keyOf(baseURL, modelId))

interface ContextQuestion {
  baseURL?: string
  modelId: string
  messages: { images?: string[] }[]
  tools?: unknown
  replyTokens?: number
  /** The most that the model was made for. */
  maxContextSize?: number | null
}

/**
 * The context that holds a prompt and its reply; nothing as long as the server's own does.
 * The server loads the model anew for every other size, so there are few of them, and they never shrink.
 */
export function chooseContextSize({ baseURL, modelId, messages, tools, replyTokens = REPLY_TOKENS, maxContextSize }: ContextQuestion): number | undefined {
  const text = JSON.stringify([messages.map(({ images, ...message }) => message), tools])
  const pictures = messages.reduce((sum, { images = [] }) => sum + images.length, 0)
  const needed = new TextEncoder().encode(text).length / BYTES_PER_TOKEN + pictures * TOKENS_PER_PICTURE + replyTokens
  const key = keyOf(baseURL, modelId)
  const before = asked.get(key)
  if (needed <= DEFAULT_SIZE && !before)
    return undefined
  const size = Math.max(before ?? 0, Math.min(2 ** Math.ceil(Math.log2(needed)), maxContextSize || Infinity))
  asked.set(key, size)
  return size
}
