/*
 * Translates chat completions to the form of LM Studio's own chat endpoint and its answers back,
 * without sending anything itself. On the way out, message contents are flattened to plain text,
 * system messages go into a prompt of their own, and the other turns become labelled paragraphs of
 * one transcript. On the way back, text and reasoning are gathered from several possible shapes of
 * an answer into two lists and joined. Both directions leave out fields that have no value.
 */
import { isRecord } from '#shared/isRecord.ts'

type JsonRecord = Record<string, unknown>

const isText = (value: unknown): value is string => typeof value === 'string'
/**
 * Drops only null and undefined: false, 0 and empty texts stay, so `store: false` and a
 * temperature of 0 get through.
 */
function withoutMissing(record: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null))
}

const IMAGE_TYPES = ['image_url', 'input_image', 'image']
const TEXT_TYPES = ['text', 'input_text', 'output_text', 'reasoning', 'output_reasoning']

/**
 * An empty result means that the part has nothing to show; `flattenContent` then leaves out its
 * line.
 */
function lineOfPart(part: unknown): string {
  if (isText(part))
    return part
  if (!isRecord(part))
    return ''
  const type = String(part.type)
  if (TEXT_TYPES.includes(type) && isText(part.text))
    return part.text
  if (IMAGE_TYPES.includes(type))
    return '[Image]'
  if (type === 'tool_result' && part.result !== undefined)
    return `[Tool Result] ${JSON.stringify(part.result)}`
  return isText(part.content) ? part.content : ''
}

function flattenContent(content: unknown): string {
  if (isText(content))
    return content.trim()
  // A text part 'Look' followed by an image gives 'Look\n[Image]'.
  if (Array.isArray(content))
    return content.map(lineOfPart).filter(Boolean).join('\n').trim()
  if (!isRecord(content))
    return ''
  if (isText(content.text) || isText(content.content))
    return String(content.text ?? content.content).trim()
  return IMAGE_TYPES.includes(String(content.type)) ? '[Image]' : JSON.stringify(content)
}

/**
 * Arguments that are text already go in as they are, since encoding them again would escape their
 * quotes. Without a name the id stands in, and a call that is no record becomes '[Tool Call]
 * unknown_tool'.
 */
function lineOfToolCall(call: unknown): string {
  const { id, function: called } = isRecord(call) ? call : {}
  const { name, arguments: input } = isRecord(called) ? called : {}
  const args = input === undefined || input === null ? '' : ` args=${isText(input) ? input : JSON.stringify(input)}`
  return `[Tool Call] ${name ?? id ?? 'unknown_tool'}${id ? ` id=${id}` : ''}${args}`
}

/**
 * Gives a list, so that a message may add no paragraph or several: an assistant's text and each of
 * its tool calls get one of their own. System messages add none here because they travel in
 * `system_prompt`. A message without a role counts as the user's.
 */
function transcriptOf(message: JsonRecord): string[] {
  const text = flattenContent(message.content)
  switch (message.role ?? 'user') {
    case 'system':
      return []
    case 'assistant': {
      const calls = Array.isArray(message.tool_calls) ? message.tool_calls.map(lineOfToolCall) : []
      return [text, ...calls].filter(Boolean).map(line => `Assistant: ${line}`)
    }
    case 'tool':
    case 'function':
      return [`Tool(${message.tool_call_id ?? message.name ?? 'unknown'}): ${text || '[No Content]'}`]
    default:
      return text ? [`User: ${text}`] : []
  }
}

/** A chat-completions request in the form of LM Studio's own chat endpoint, which takes the conversation as one text. */
export function convertOpenAICompatibleChatRequestToLmStudioRequest(body: JsonRecord): JsonRecord {
  // Entries that are no records must go first: taking `role` out of null would throw.
  const messages = Array.isArray(body.messages) ? body.messages.filter(isRecord) : []
  const systemLines = messages.filter(({ role }) => role === 'system').map(({ content }) => flattenContent(content)).filter(Boolean)
  return withoutMissing({
    model: body.model,
    input: messages.flatMap(transcriptOf).join('\n\n'),
    system_prompt: systemLines.length > 0 ? systemLines.join('\n\n') : undefined,
    max_output_tokens: body.max_tokens ?? body.max_completion_tokens,
    temperature: body.temperature,
    top_p: body.top_p,
    reasoning: body.reasoning_effort === 'none' ? 'off' : body.reasoning_effort,
    stream: body.stream === true ? true : undefined,
    // Else the server keeps a copy of every conversation.
    store: false,
  })
}

const FINISH_REASONS: Record<string, string> = {
  maxPredictedTokensReached: 'length',
  max_tokens: 'length',
  length: 'length',
  toolCalls: 'tool_calls',
  tool_calls: 'tool_calls',
  content_filter: 'content_filter',
}

/** An answer of LM Studio's own chat endpoint as a chat completion. */
export function convertLmStudioNativeChatResponseToOpenAICompatibleResponse(
  { responseBody: body, fallbackModelId, maxOutputTokens }: { responseBody: JsonRecord, fallbackModelId: string, maxOutputTokens?: unknown },
): JsonRecord {
  const texts: string[] = []
  const reasonings: string[] = []
  // Ignores whatever is no text, so callers may pass fields unchecked: an item's `content` can be
  // a text or a list of parts.
  const add = (text: unknown, type?: unknown) => {
    if (isText(text))
      (type === 'reasoning' || type === 'output_reasoning' ? reasonings : texts).push(text)
  }
  add(body.output_text)
  if (isRecord(body.assistant_response)) {
    add(body.assistant_response.content)
    add(body.assistant_response.reasoning, 'reasoning')
  }
  for (const item of Array.isArray(body.output) ? body.output.filter(isRecord) : []) {
    add(item.text, item.type)
    add(item.content, item.type)
    if (Array.isArray(item.content))
      item.content.filter(isRecord).forEach(part => add(part.text, part.type))
  }

  // The first of the two that is a record counts alone; their figures are not mixed.
  const usage = [body.usage, body.stats].find(isRecord)
  const prompt = usage?.prompt_tokens ?? usage?.input_tokens
  const completion = usage?.completion_tokens ?? usage?.output_tokens ?? usage?.total_output_tokens
  // The server does not say why a reply ended, so its length has to tell.
  const isCutOff = maxOutputTokens !== undefined && Number(completion) >= Number(maxOutputTokens)
  const created = typeof body.created === 'number' ? body.created : Math.floor(Date.now() / 1000)
  const modelInfo = isRecord(body.model_info) ? body.model_info : {}
  // An answer without reasoning gets no `reasoning` field, but its empty `content` stays. With 2
  // prompt and 3 completion tokens the total is 5; if a count is missing, the sum is NaN and the
  // total is left out. A known finish reason goes before the guess from the length: 100 tokens at
  // a limit of 100 give 'length', 99 give 'stop'.
  return withoutMissing({
    id: body.id ?? body.response_id ?? `chatcmpl-${created}`,
    object: 'chat.completion',
    created,
    model: modelInfo.id ?? body.model ?? fallbackModelId,
    choices: [{
      index: 0,
      message: withoutMissing({ role: 'assistant', content: texts.join(''), reasoning: reasonings.join('') || undefined }),
      finish_reason: FINISH_REASONS[String(body.finish_reason)] ?? (isCutOff ? 'length' : 'stop'),
    }],
    usage: usage && withoutMissing({
      prompt_tokens: prompt,
      completion_tokens: completion,
      total_tokens: usage.total_tokens ?? (Number(prompt) + Number(completion) || undefined),
    }),
  })
}
