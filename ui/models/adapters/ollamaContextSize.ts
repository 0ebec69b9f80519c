import type { OllamaServer } from './ollamaServer.ts'
import { useLocalStorage } from '@vueuse/core'
import { z } from 'zod'
import { SYSTEM_INFO_IPC_CHANNELS } from '#shared/channels/systemInfo.ts'
import { withTag } from '#shared/engines/ollamaName.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { isThisMachine } from '#ui/core/texts/webAddresses.ts'

/** The context that a server gives a model by itself on an ordinary machine; with much graphics memory it gives more. */
const DEFAULT_SIZE = 4096
/** The least that a server with much graphics memory gives by itself. */
const LARGE_SIZE = 32_768
const REPLY_TOKENS = 2048
const BYTES_PER_TOKEN = 3
const TOKENS_PER_PICTURE = 1500
/** From 24 GB on a server gives more by itself; cards of that size report a little less. */
const MUCH_GRAPHICS_MEMORY = 23 * 1024 ** 3
/** How much of a shared memory the graphics card gets. */
const GRAPHICS_SHARE = 0.7

/** The last size that the program asked for, by server and model. */
const asked = new Map<string, number>()
const keyOf = (baseURL: string, modelId: string) => `${baseURL} ${modelId}`

/** The most that a server is asked for once it had no memory for more, by server and model. */
const affordable = new Map<string, number>()

/** Servers that give no more than `DEFAULT_SIZE` by themselves. To find out, a model is loaded once more than needed. */
const ordinaryServers = useLocalStorage('vornOrdinaryOllamaServers', new Set<string>())
/** Servers are stored by a digest: the address may hold a token, which a locked workspace must not show. */
const markOf = async (baseURL: string) => new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(baseURL))).toHex()

/** For a model that could not be loaded with its size, as for want of memory: shorter prompts need less. */
export const forgetContextSize = (baseURL: string, modelId: string) => asked.delete(keyOf(baseURL, modelId))

/** Notes that a server has no memory for a context: from now on it is asked for half of it at most. False where less would not help. */
export function lowerContextSize(baseURL: string, modelId: string, refused: number): boolean {
  const key = keyOf(baseURL, modelId)
  // Another chat may have learned meanwhile that even less is too much.
  if (refused > DEFAULT_SIZE)
    affordable.set(key, Math.min(affordable.get(key) ?? Infinity, Math.max(refused / 2, DEFAULT_SIZE)))
  else
    affordable.delete(key)
  return refused > DEFAULT_SIZE
}

/** Many models take each digit for a token of its own. */
function tokensOf(text: string): number {
  const others = text.replace(/\d+/g, '')
  return text.length - others.length + new TextEncoder().encode(others).length / BYTES_PER_TOKEN
}

const loadedModelsSchema = z.object({ models: z.array(z.object({ name: z.string(), context_length: z.number().optional() })) })

interface ContextQuestion {
  server: OllamaServer
  modelId: string
  messages: { images?: string[] }[]
  tools?: unknown
  replyTokens?: number
  /** The largest context that the model was made for. */
  maxContextSize?: number | null
  signal?: AbortSignal
}

/** The context that the model is loaded with, if it is and the server tells. */
async function findLoadedSize({ server, modelId, signal }: ContextQuestion): Promise<number | undefined> {
  const { baseURL, headers, fetch = globalThis.fetch } = server
  const response = await fetch(`${baseURL}/ps`, { headers, signal })
  const { data } = loadedModelsSchema.safeParse(response.ok ? await response.json() : undefined)
  return data?.models.find(({ name }) => withTag(name) === withTag(modelId))?.context_length
}

/** Whether a server gives only `DEFAULT_SIZE`, as far as that is known without loading a model. Loading takes long, and is useless if the prompt needs more anyway. */
async function isOrdinary(baseURL: string): Promise<boolean> {
  if (ordinaryServers.value.has(await markOf(baseURL)))
    return true
  const machine = isThisMachine(baseURL) ? await globalThis.desktopApi?.get(SYSTEM_INFO_IPC_CHANNELS.GET_SYSTEM_INFO) : undefined
  const sizes = machine?.data?.gpuInfo.gpus.map(({ vram, vramDynamic }) => vram * (vramDynamic ? GRAPHICS_SHARE : 1))
  return sizes !== undefined && sizes.reduce((sum, size) => sum + size, 0) < MUCH_GRAPHICS_MEMORY
}

/** Loads the model, which is needed anyway, without naming a size, and reads which one the server gave it. */
async function findOwnSize(question: ContextQuestion): Promise<number> {
  const { server: { baseURL, headers, fetch = globalThis.fetch }, modelId, maxContextSize, signal } = question
  const answer = await fetch(`${baseURL}/generate`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify({ model: modelId }),
    signal,
  })
  await answer.text()
  const size = await findLoadedSize(question) ?? DEFAULT_SIZE
  // Old models have no larger context on any server, so they tell nothing about this one.
  if (answer.ok && size <= DEFAULT_SIZE && (maxContextSize || Infinity) > DEFAULT_SIZE)
    ordinaryServers.value.add(await markOf(baseURL))
  return size
}

/** The context that the model has, or would get by itself. Asking for less would load it anew for nothing. */
async function findPresentSize(question: ContextQuestion): Promise<number> {
  const { server: { baseURL }, modelId, signal } = question
  try {
    const loaded = await findLoadedSize(question)
    // Between the requests for ever smaller contexts, the model would be loaded in vain each time.
    if (loaded === undefined)
      return affordable.has(keyOf(baseURL, modelId)) || await isOrdinary(baseURL) ? DEFAULT_SIZE : await findOwnSize(question)
    // The server may have got more memory since. A size below that was asked for, perhaps by an earlier run of the program.
    if (loaded >= LARGE_SIZE)
      ordinaryServers.value.delete(await markOf(baseURL))
    return loaded
  }
  catch (error) {
    signal?.throwIfAborted()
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
  const needed = tokensOf(text) + pictures * TOKENS_PER_PICTURE + replyTokens
  const key = keyOf(baseURL, modelId)
  if (needed <= DEFAULT_SIZE && !asked.has(key))
    return undefined
  const found = asked.has(key) ? 0 : await findPresentSize(question)
  // Another chat may have asked for a larger context meanwhile.
  const present = Math.max(found, asked.get(key) ?? 0)
  const largest = Math.min(maxContextSize || Infinity, affordable.get(key) ?? Infinity)
  const size = needed <= present ? present : Math.max(present, Math.min(2 ** Math.ceil(Math.log2(needed)), largest))
  asked.set(key, size)
  return size
}
