import type { LanguageModelV4, LanguageModelV4CallOptions, LanguageModelV4Content, LanguageModelV4FinishReason, LanguageModelV4StreamPart, LanguageModelV4Usage } from '@ai-sdk/provider'
import type { ResponseHandler } from '@ai-sdk/provider-utils'
import type { OllamaServer } from './ollamaServer.ts'
import { EmptyResponseBodyError, InvalidResponseDataError, JSONParseError } from '@ai-sdk/provider'
import { combineHeaders, createJsonResponseHandler, extractResponseHeaders, postJsonToApi } from '@ai-sdk/provider-utils'
import { z } from 'zod'
import { generateId } from '#ui/core/generateId.ts'
import { reasonOfRefusal } from '../call/refusals/describeModelError.ts'
import { chooseContextSize, forgetContextSize, lowerContextSize } from './ollamaContextSize.ts'
import { messageOfOllamaError, ollamaErrorSchema, ollamaFailedResponseHandler } from './ollamaErrors.ts'
import { convertToOllamaMessages, prepareOllamaTools } from './ollamaMessages.ts'
import { classifyFunctionCallsPrefix, StreamedToolCallParser } from './streamedToolCallParser.ts'

const toolCallsSchema = z.array(z.object({ id: z.string().optional(), function: z.object({ name: z.string(), arguments: z.record(z.string(), z.any()) }) }))
  .nullish()

const endOfReply = {
  created_at: z.string(),
  done: z.literal(true),
  done_reason: z.string().nullish(),
  eval_count: z.number().default(0),
  eval_duration: z.number().optional(),
  load_duration: z.number().optional(),
  model: z.string(),
  prompt_eval_count: z.number().optional(),
  prompt_eval_duration: z.number().optional(),
  total_duration: z.number().optional(),
}

const replySchema = z.object({
  ...endOfReply,
  message: z.object({
    role: z.string(),
    content: z.string(),
    images: z.array(z.string()).nullish(),
    thinking: z.string().optional(),
    tool_calls: toolCallsSchema,
  }),
})

const pieceSchema = z.object({
  role: z.string(),
  content: z.string(),
  thinking: z.string().optional(),
  tool_calls: toolCallsSchema,
  tool_name: z.string().optional(),
})

const chunkSchema = z.discriminatedUnion('done', [
  z.object({ created_at: z.string(), done: z.literal(false), message: pieceSchema, model: z.string() }),
  // The last piece may hold text that the server kept back until it knew the whole reply.
  z.object({ ...endOfReply, message: pieceSchema.optional() }),
])

type Chunk = z.infer<typeof chunkSchema>
type ToolCalls = z.infer<typeof toolCallsSchema>

function mapOllamaFinishReason(
  { finishReason, hasToolCalls }: { finishReason: string | null | undefined, hasToolCalls: boolean },
): 'tool-calls' | 'stop' | 'length' | 'other' {
  if (finishReason === 'length')
    return 'length'
  if (finishReason !== 'stop')
    return 'other'
  return hasToolCalls ? 'tool-calls' : 'stop'
}

/** The server's options by the names that the program's model parameters have. */
const SERVER_OPTIONS: Record<string, string> = {
  numCtx: 'num_ctx',
  maxOutputTokens: 'num_predict',
  temperature: 'temperature',
  topP: 'top_p',
  topK: 'top_k',
  minP: 'min_p',
  seed: 'seed',
  stopSequences: 'stop',
  presencePenalty: 'presence_penalty',
  frequencyPenalty: 'frequency_penalty',
  repeatPenalty: 'repeat_penalty',
  repeatLastN: 'repeat_last_n',
  mirostat: 'mirostat',
  mirostatTau: 'mirostat_tau',
  mirostatEta: 'mirostat_eta',
  numGpu: 'num_gpu',
  numThread: 'num_thread',
}

export function toServerOptions(params: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(SERVER_OPTIONS).flatMap(([key, name]) => params[key] === undefined ? [] : [[name, params[key]]]))
}

function finishReasonOf(raw: string | null | undefined, hasToolCalls: boolean): LanguageModelV4FinishReason {
  return { unified: mapOllamaFinishReason({ finishReason: raw ?? 'stop', hasToolCalls }), raw: raw ?? 'stop' }
}

function usageOf({ prompt_eval_count: input = 0, eval_count: output }: { prompt_eval_count?: number, eval_count: number }): LanguageModelV4Usage {
  return {
    inputTokens: { total: input, noCache: undefined, cacheRead: undefined, cacheWrite: undefined },
    outputTokens: { total: output, text: undefined, reasoning: undefined },
  }
}

function toToolCallParts(calls: ToolCalls) {
  return (calls ?? []).map(call =>
    ({ type: 'tool-call' as const, toolCallId: call.id ?? generateId(), toolName: call.function.name, input: JSON.stringify(call.function.arguments) }))
}

type ParsedLine = { chunk: Chunk } | { error: unknown }

/** One JSON object stands on each line; a server reports its errors in the same way. */
function parseLine(line: string): ParsedLine {
  let value: unknown
  try {
    value = JSON.parse(line)
  }
  catch (cause) {
    return { error: new JSONParseError({ text: line, cause }) }
  }
  const chunk = chunkSchema.safeParse(value)
  if (chunk.success)
    return { chunk: chunk.data }
  const failure = ollamaErrorSchema.safeParse(value)
  return { error: failure.success ? new Error(messageOfOllamaError(failure.data)) : new InvalidResponseDataError({ data: value }) }
}

/** A connection that is lost on the way is a reply without its end, whatever the network calls it. */
function untilLost(body: ReadableStream<Uint8Array<ArrayBuffer>>, signal: AbortSignal | undefined): ReadableStream<Uint8Array<ArrayBuffer>> {
  const reader = body.getReader()
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        done ? controller.close() : controller.enqueue(value)
      }
      catch (error) {
        controller.error(
          signal?.aborted ? error : new InvalidResponseDataError({ data: undefined, message: 'The connection was lost in the middle of the reply.' }),
        )
      }
    },
    cancel: reason => reader.cancel(reason),
  })
}

function splitLines(): TransformStream<string, ParsedLine> {
  let rest = ''
  const send = (line: string, controller: TransformStreamDefaultController<ParsedLine>) => {
    if (line.trim())
      controller.enqueue(parseLine(line))
  }
  return new TransformStream({
    transform(text, controller) {
      const lines = (rest + text).split('\n')
      rest = lines.pop()!
      lines.forEach(line => send(line, controller))
    },
    flush: controller => send(rest, controller),
  })
}

const JSON_CALL_STARTS = ['{"name":', '{"parameters":', '[{"name":', '[{"parameters":']

/** A response that may turn out to be a written tool call is not shown yet. */
function mayBecomeToolCall(text: string): boolean {
  if (classifyFunctionCallsPrefix(text) !== 'no-match')
    return true
  const start = text.slice(0, 128).replace(/\s/g, '')
  return JSON_CALL_STARTS.some(known => known.startsWith(start) || start.startsWith(known))
}

/** Turns the server's lines into the client library's events. */
function convertChunks(tools: LanguageModelV4CallOptions['tools']): TransformStream<ParsedLine, LanguageModelV4StreamPart> {
  type Controller = TransformStreamDefaultController<LanguageModelV4StreamPart>
  const parser = new StreamedToolCallParser(tools)
  const canWriteCalls = tools?.some(({ type }) => type === 'function') ?? false
  let open: { type: 'text' | 'reasoning', id: string } | undefined
  let count = 0
  let held = ''
  let isPlainText = !canWriteCalls
  let hasToolCalls = false
  let hasEnded = false

  function closePart(controller: Controller) {
    if (open)
      controller.enqueue({ type: `${open.type}-end`, id: open.id })
    open = undefined
  }

  function write(controller: Controller, type: 'text' | 'reasoning', delta: string) {
    if (!delta)
      return
    if (open?.type !== type) {
      closePart(controller)
      open = { type, id: `${type}-${count++}` }
      controller.enqueue({ type: `${type}-start`, id: open.id })
    }
    controller.enqueue({ type: `${type}-delta`, id: open.id, delta })
  }

  function addText(controller: Controller, delta: string) {
    if (parser.parse(delta)) {
      held = ''
      const following = parser.consumePendingTextDelta()
      if (parser.isBlockClosed)
        write(controller, 'text', parser.consumeUnusedText() + following)
      isPlainText ||= parser.isBlockClosed
      return
    }
    held += delta
    if (!isPlainText && mayBecomeToolCall(held))
      return
    isPlainText = true
    write(controller, 'text', held)
    held = ''
  }

  return new TransformStream({
    transform(line, controller) {
      if (hasEnded)
        return
      if ('error' in line) {
        hasEnded = true
        controller.enqueue({ type: 'error', error: line.error })
        return
      }
      const { chunk } = line
      const { thinking, content, tool_calls: toolCalls } = chunk.message ?? {}
      write(controller, 'reasoning', thinking ?? '')
      if (content)
        addText(controller, content)
      for (const call of toToolCallParts(toolCalls)) {
        closePart(controller)
        controller.enqueue(call)
        hasToolCalls = true
      }
      if (!chunk.done)
        return
      hasEnded = true
      if (parser.toolCalls.length === 0)
        write(controller, 'text', parser.consumeUnusedText() + held)
      closePart(controller)
      hasToolCalls = parser.finish(controller) === 'tool-calls' || hasToolCalls
      controller.enqueue({ type: 'response-metadata', modelId: chunk.model, timestamp: new Date(chunk.created_at) })
      controller.enqueue({ type: 'finish', usage: usageOf(chunk), finishReason: finishReasonOf(chunk.done_reason, hasToolCalls) })
      // The reply is over, though the server may keep the connection open.
      controller.terminate()
    },
    flush(controller) {
      if (!hasEnded)
        controller.enqueue({ type: 'error', error: new InvalidResponseDataError({ data: undefined, message: 'The response ended without its end mark.' }) })
    },
  })
}

/** A model of a server that speaks Ollama's chat protocol. */
export function createOllamaChatModel(modelId: string, params: Record<string, unknown>, server: OllamaServer): LanguageModelV4 {
  const { baseURL, headers, fetch } = server

  async function prepareBody(options: LanguageModelV4CallOptions) {
    const { warnings, ...tools } = prepareOllamaTools(options)
    const { think = params.think, keep_alive, keepAlive = keep_alive, options: ownOptions, ...otherOptions } = options.providerOptions?.ollama ?? {}
    const { responseFormat } = options
    const messages = convertToOllamaMessages(options.prompt)
    const serverOptions: Record<string, unknown> = { ...toServerOptions({ ...params, ...withoutBlanks(options) }), ...otherOptions, ...ownOptions as object }
    /** Stays open where the user has set a size, which is never changed. */
    let chosenSize: number | undefined
    serverOptions.num_ctx ??= chosenSize = await chooseContextSize({
      server,
      modelId,
      messages,
      tools: tools.tools,
      replyTokens: options.maxOutputTokens,
      maxContextSize: params.maxContextSize as number | undefined,
      signal: options.abortSignal,
    })
    const body = {
      model: modelId,
      messages,
      ...tools,
      format: responseFormat?.type === 'json' ? responseFormat.schema ?? 'json' : undefined,
      think,
      keep_alive: keepAlive,
      options: serverOptions,
      // Otherwise the server silently leaves out the beginning of a prompt that is too long.
      truncate: false,
    }
    return { body, warnings, chosenSize }
  }

  /** Asks again with a smaller context where the server has no memory for a larger one: how much is free, it does not tell. */
  async function ask<T>(options: LanguageModelV4CallOptions, stream: boolean, successfulResponseHandler: ResponseHandler<T>) {
    for (let refused = Infinity; ;) {
      const { body, warnings, chosenSize = 0 } = await prepareBody(options)
      try {
        const { value, responseHeaders } = await postJsonToApi({
          url: `${baseURL}/chat`,
          headers: combineHeaders(headers, options.headers),
          body: { ...body, stream },
          abortSignal: options.abortSignal,
          fetch,
          successfulResponseHandler,
          failedResponseHandler(failure) {
            if (failure.response.status >= 500)
              forgetContextSize(baseURL, modelId)
            return ollamaFailedResponseHandler(failure)
          },
        })
        return { value, responseHeaders, warnings, request: { body } }
      }
      catch (error) {
        if (reasonOfRefusal(error) !== 'tooLittleMemory' || chosenSize >= refused || !lowerContextSize(baseURL, modelId, chosenSize))
          throw error
        refused = chosenSize
      }
    }
  }

  return {
    specificationVersion: 'v4',
    provider: 'ollama.chat',
    modelId,
    supportedUrls: {},

    async doGenerate(options) {
      const { value, responseHeaders, warnings, request } = await ask(options, false, createJsonResponseHandler(replySchema))
      const { content: text, thinking, tool_calls: nativeCalls } = value.message
      const parser = new StreamedToolCallParser(options.tools)
      const writtenCalls: LanguageModelV4Content[] = []
      const isWritten = parser.parse(text)
      const ownText = isWritten ? parser.consumeUnusedText() + parser.consumePendingTextDelta() : text
      parser.finish({ enqueue: part => writtenCalls.push(part as LanguageModelV4Content) })
      const shownText = isWritten || writtenCalls.length === 0 ? ownText : ''
      const calls = [...toToolCallParts(nativeCalls), ...writtenCalls]
      return {
        content: [
          ...thinking ? [{ type: 'reasoning' as const, text: thinking }] : [],
          ...shownText ? [{ type: 'text' as const, text: shownText }] : [],
          ...calls,
        ],
        finishReason: finishReasonOf(value.done_reason, calls.length > 0),
        usage: usageOf(value),
        request,
        response: { modelId: value.model, timestamp: new Date(value.created_at), headers: responseHeaders },
        warnings,
      }
    },

    async doStream(options) {
      const { value: lines, responseHeaders, warnings, request } = await ask(options, true, async ({ response }) => {
        if (!response.body)
          throw new EmptyResponseBodyError()
        const text = untilLost(response.body, options.abortSignal).pipeThrough(new TextDecoderStream() as TransformStream<Uint8Array<ArrayBuffer>, string>)
        return { value: text.pipeThrough(splitLines()), responseHeaders: extractResponseHeaders(response) }
      })
      const start = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
        start: controller => controller.enqueue({ type: 'stream-start', warnings }),
      })
      return { stream: lines.pipeThrough(convertChunks(options.tools)).pipeThrough(start), request, response: { headers: responseHeaders } }
    },
  }
}

const withoutBlanks = (options: object) => Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined))
