import type { LanguageModelV4CallOptions, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { isRecord } from '#shared/isRecord.ts'
import { generateId } from '#ui/core/generateId.ts'

const PREFIX_LIMIT = 128
const OPENING_TAG = '<function_calls>'
const OPENING = /^\s*<\s*function_calls\b/i
const CLOSING = /<\/function_calls>/gi

interface WrittenToolCall {
  id: string
  type: 'function'
  function: { name: string, arguments: string }
}

/** Whether a text begins with the tag that opens written tool calls, or may still do so. */
export function classifyFunctionCallsPrefix(text: string): 'match' | 'possible-prefix' | 'no-match' {
  const start = text.trimStart().toLowerCase()
  if (start.startsWith(OPENING_TAG))
    return 'match'
  return OPENING_TAG.startsWith(start) ? 'possible-prefix' : 'no-match'
}

const ENTITIES = [['&quot;', '"'], ['&apos;', '\''], ['&lt;', '<'], ['&gt;', '>'], ['&amp;', '&']] as const

function decodeEntities(text: string): string {
  const characters = text.replace(/&#(\d+);/g, (_, code: string) => Number(code) <= 0x10FFFF ? String.fromCodePoint(Number(code)) : '')
  return ENTITIES.reduce((decoded, [entity, character]) => decoded.replaceAll(entity, character), characters)
}

function attributesOf(text: string): Record<string, string> {
  const pairs = text.matchAll(/([a-z_][\w.-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi)
  return Object.fromEntries([...pairs].map(([, name, double, single]) => [name!, decodeEntities(double ?? single ?? '')]))
}

function parseValue(raw: string, isString: boolean): unknown {
  const text = decodeEntities(raw).trim()
  if (isString)
    return text
  if (text === 'true' || text === 'false')
    return text === 'true'
  if (/^-?\d+(?:\.\d+)?$/.test(text))
    return Number(text)
  if (/^(?:\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) {
    try {
      return JSON.parse(text)
    }
    catch {
      return text
    }
  }
  return text
}

function parseParameters(content: string): Record<string, unknown> {
  const elements = content.matchAll(/<parameter\b([^>]*)>([\s\S]*?)<\/parameter>/gi)
  return Object.fromEntries([...elements].flatMap(([, attributeText, value]) => {
    const attributes = attributesOf(attributeText!)
    return attributes.name ? [[attributes.name, parseValue(value!, attributes.string === 'true')]] : []
  }))
}

/** Finds the tool calls that models without native ones write at the beginning of a response, as XML or JSON. */
export class StreamedToolCallParser {
  toolCalls: WrittenToolCall[] = []
  detectedToolCall = false
  /** The written calls are over: what follows is ordinary text. */
  isBlockClosed = false
  private readonly names: Set<string>
  private isSettled: boolean
  private format?: 'xml' | 'json'
  private text = ''
  private pendingText = ''

  constructor(tools: LanguageModelV4CallOptions['tools'] = []) {
    this.names = new Set(tools.flatMap(tool => tool.type === 'function' ? [tool.name] : []))
    this.isSettled = this.names.size === 0
  }

  /** Answers whether the piece belongs to a written call and is not to be shown. */
  parse(delta: string): boolean {
    this.pendingText = ''
    if (!this.detectedToolCall) {
      this.detect(delta)
      if (!this.detectedToolCall)
        return false
    }
    else {
      if (this.isBlockClosed)
        return false
      this.text += delta
    }
    if (this.format === 'json') {
      this.parseJson()
      return false
    }
    const end = [...this.text.matchAll(CLOSING)].at(-1)
    if (end) {
      const length = end.index + end[0].length
      this.pendingText = this.text.slice(length)
      this.text = this.text.slice(0, length)
      this.isBlockClosed = true
      this.parseXml()
    }
    return true
  }

  /** What followed the end of a written block in the same piece. */
  consumePendingTextDelta(): string {
    const text = this.pendingText
    this.pendingText = ''
    return text
  }

  /** The text of a written block in which no known call was found: it is part of the answer after all. */
  consumeUnusedText(): string {
    if (this.format === 'xml' && !this.isBlockClosed)
      this.parseXml()
    if (this.format !== 'xml' || this.toolCalls.length > 0)
      return ''
    const text = this.text
    this.text = ''
    return text
  }

  finish(controller: { enqueue: (part: LanguageModelV4StreamPart) => void }): 'tool-calls' | 'stop' {
    if (this.format === 'xml')
      this.parseXml()
    else if (this.format === 'json')
      this.parseJson()
    for (const { id, function: { name, arguments: input } } of this.toolCalls)
      controller.enqueue({ type: 'tool-call', toolCallId: id, toolName: name, input })
    return this.detectedToolCall && this.toolCalls.length > 0 ? 'tool-calls' : 'stop'
  }

  private detect(delta: string): void {
    if (this.isSettled || (!this.text && !delta.trim()))
      return
    this.text += this.text ? delta : delta.trimStart()
    const start = this.text.slice(0, PREFIX_LIMIT)
    if (OPENING.test(start))
      this.format = 'xml'
    else if (/^[{[]/.test(start))
      this.format = 'json'
    else if (!'<function_calls'.startsWith(start.toLowerCase()))
      this.isSettled = true
    this.detectedToolCall = this.format !== undefined
  }

  private parseXml(): void {
    const calls = this.text.matchAll(/<invoke\b[^>]+?\bname\s*=\s*(?:"([^"]*)"|'([^']*)')[^>]*>([\s\S]*?)<\/invoke>/gi)
    this.toolCalls = [...calls].flatMap(([, double, single, content], index) => {
      const name = double ?? single ?? ''
      return this.names.has(name) ? [this.callOf(name, parseParameters(content!), index)] : []
    })
  }

  private parseJson(): void {
    // Most pieces end within the JSON, and parsing the whole text for each would be useless.
    if (!/[}\]]\s*$/.test(this.text.slice(-32)))
      return
    let parsed: unknown
    try {
      parsed = JSON.parse(this.text)
    }
    catch {
      return
    }
    const calls = [parsed].flat().filter(isRecord).filter(({ name, parameters, ...others }) =>
      typeof name === 'string' && this.names.has(name) && isRecord(parameters) && Object.keys(others).length === 0)
    this.toolCalls = calls.map(({ name, parameters }, index) => this.callOf(name as string, parameters as Record<string, unknown>, index))
  }

  /** A call that was found before keeps its id. */
  private callOf(name: string, parameters: Record<string, unknown>, index: number): WrittenToolCall {
    const earlier = this.toolCalls[index]
    return {
      id: earlier?.function.name === name ? earlier.id : generateId(),
      type: 'function',
      function: { name, arguments: JSON.stringify(parameters) },
    }
  }
}
