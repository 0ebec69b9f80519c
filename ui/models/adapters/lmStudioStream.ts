type JsonRecord = Record<string, unknown>

export type NativeResponseConverter = (response: { responseBody: JsonRecord, fallbackModelId: string, maxOutputTokens?: unknown }) => JsonRecord

export const isJsonRecord = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null && !Array.isArray(value)

const EVENT_BOUNDARY = /\r\n\r\n|\n\n|\r\r/

function parseEvent(text: string): { name?: string, data: string } {
  const lines = text.split(/\r\n|\n|\r/)
  const valuesOf = (field: string) => lines.filter(line => line.startsWith(`${field}:`)).map(line => line.slice(field.length + 1).replace(/^ /, ''))
  return { name: valuesOf('event').at(-1), data: valuesOf('data').join('\n') }
}

function toArgumentText(value: unknown): string {
  if (typeof value === 'string')
    return value
  try {
    return JSON.stringify(value) ?? ''
  }
  catch {
    return String(value)
  }
}

/** Re-encodes the server's own events as the chunks of an OpenAI chat completion. */
export function convertNativeStream(
  { modelId: requestedModelId, convertResponse }: { modelId: string, convertResponse: NativeResponseConverter },
): TransformStream<string, string> {
  const created = Math.floor(Date.now() / 1000)
  let modelId = requestedModelId
  let rest = ''
  let toolCallCount = 0
  let isFirstChunk = true
  let hasEnded = false
  type Controller = TransformStreamDefaultController<string>

  function sendChunk(controller: Controller, delta: JsonRecord, finishReason: string | null = null, usage?: unknown) {
    const choice = { index: 0, delta: isFirstChunk ? { role: 'assistant', ...delta } : delta, finish_reason: finishReason }
    isFirstChunk = false
    controller.enqueue(
      `data: ${JSON.stringify({ id: `chatcmpl-${created}`, object: 'chat.completion.chunk', created, model: modelId, choices: [choice], usage })}\n\n`,
    )
  }

  function end(controller: Controller) {
    if (hasEnded)
      return
    hasEnded = true
    controller.enqueue('data: [DONE]\n\n')
    controller.terminate()
  }

  function startToolCall(controller: Controller, { tool }: JsonRecord) {
    const index = toolCallCount++
    sendChunk(controller, { tool_calls: [{ index, id: `call_${index}`, type: 'function', function: { name: tool, arguments: '' } }] })
  }

  function finishChat(controller: Controller, payload: JsonRecord) {
    const converted = convertResponse({ responseBody: isJsonRecord(payload.result) ? payload.result : payload, fallbackModelId: modelId })
    if (typeof converted.model === 'string')
      modelId = converted.model
    const [choice] = Array.isArray(converted.choices) ? converted.choices : []
    const reason = isJsonRecord(choice) && typeof choice.finish_reason === 'string' ? choice.finish_reason : 'stop'
    sendChunk(controller, {}, reason, isJsonRecord(converted.usage) ? converted.usage : undefined)
    end(controller)
  }

  const handlers: Record<string, (controller: Controller, payload: JsonRecord) => void> = {
    'chat.start': (_, { model_instance_id: id }) => {
      if (typeof id === 'string')
        modelId = id
    },
    'reasoning.delta': (controller, { content }) => content && sendChunk(controller, { reasoning: content }),
    'message.delta': (controller, { content }) => content && sendChunk(controller, { content }),
    'tool_call.start': startToolCall,
    'tool_call.arguments': (controller, payload) => {
      if (toolCallCount === 0)
        startToolCall(controller, payload)
      sendChunk(controller, { tool_calls: [{ index: toolCallCount - 1, function: { arguments: toArgumentText(payload.arguments) } }] })
    },
    'chat.end': finishChat,
    // The client library reads an error from a chunk of this form.
    'error': (controller, { error }) => controller.enqueue(`data: ${JSON.stringify({ error: isJsonRecord(error) ? error : { message: String(error) } })}\n\n`),
  }

  function handleEvent(text: string, controller: Controller) {
    const { name, data } = parseEvent(text)
    if (hasEnded || !data)
      return
    if (data === '[DONE]')
      return end(controller)
    let payload: unknown
    try {
      payload = JSON.parse(data)
    }
    catch {
      return
    }
    if (isJsonRecord(payload))
      handlers[name ?? String(payload.type)]?.(controller, payload)
  }

  return new TransformStream({
    transform(text, controller) {
      const events = (rest + text).split(EVENT_BOUNDARY)
      rest = events.pop()!
      events.forEach(event => handleEvent(event, controller))
    },
    flush(controller) {
      handleEvent(rest, controller)
      end(controller)
    },
  })
}
