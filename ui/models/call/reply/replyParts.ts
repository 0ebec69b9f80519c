import type { MessagePart, ReasoningPart, TextPart, ToolCallPart } from '#ui/data/schema/messageParts.ts'
import { tryStringifyJson } from '#ui/core/json.ts'
import { isVornInternalToolName } from '../internalToolNames.ts'
import { joinHalves } from './joinHalves.ts'
import { sanitizeModelText } from './sanitizeModelText.ts'

interface ToolEvent {
  toolCallId?: string
  toolName: string
  input?: unknown
  providerOptions?: Record<string, unknown>
  providerMetadata?: Record<string, unknown>
  providerExecuted?: boolean
  /** The tool does not take the model's input, which may not even be JSON. */
  invalid?: boolean
}

/** Brings a tool call into the list or completes the one that is there; the program's own tools leave no trace. */
function upsertToolCallPart(parts: MessagePart[], event: ToolEvent, output?: unknown): ToolCallPart | undefined {
  const { toolCallId, toolName, providerExecuted } = event
  // Providers refuse a conversation in which a tool was called with anything but a record.
  const input = event.invalid && typeof event.input !== 'object' ? {} : event.input
  if (!toolCallId || isVornInternalToolName(toolName))
    return undefined
  const replayData = event.providerOptions ?? event.providerMetadata
  let part = parts.find((candidate): candidate is ToolCallPart => candidate.type === 'tool-call' && candidate.toolCallId === toolCallId)
  if (!part) {
    part = { type: 'tool-call', toolCallId, toolName, input }
    parts.push(part)
  }
  if (output !== undefined)
    part.output = output
  if (input !== undefined)
    part.input = input
  if (replayData && !part.providerOptions)
    part.providerOptions = replayData
  if (typeof providerExecuted === 'boolean')
    part.providerExecuted = providerExecuted
  return part
}

/** What a model is told of a tool that failed, and what the reader of the reply sees. Vendors report a failure of their own tools as a record. */
function toolErrorOutput(error: unknown) {
  return {
    type: 'error-text',
    value: error instanceof Error ? error.message : typeof error === 'string' ? error : tryStringifyJson(error) ?? String(error),
  }
}

/** Azure leaves a finished search at the status "searching", which its adapter takes for a failure. */
function isFinishedSearch({ providerExecuted, error }: ToolEvent & { error: unknown }) {
  return providerExecuted === true && (error as { status?: unknown } | null)?.status === 'searching'
}

export interface ReasoningOutput { text: string, providerMetadata?: Record<string, unknown> }

/** The growing content of one reply. A continued reply begins with what it already has, and its last text goes on. */
export function createReplyParts(existing: MessagePart[] = []) {
  const parts = existing.map(part => ({ ...part }))
  const last = parts.at(-1)
  const continuedText = last?.type === 'text' ? last : undefined
  const withRest = joinHalves(continuedText?.text ?? '')
  let rest = ''
  let openText = continuedText
  let openReasoning: ReasoningPart | undefined
  let startedAt = 0
  /** What each reasoning carried for sending it back to its provider. */
  const reasoningOutputs: ReasoningOutput[] = []

  const closeOpenParts = () => {
    openText = undefined
    openReasoning = undefined
  }

  return {
    parts,
    reasoningOutputs,

    addText(delta: string): { part: TextPart, partDelta: string } {
      const partDelta = sanitizeModelText(delta)
      if (openText && openText === continuedText) {
        // What the model thought before it went on stands above the text, which may go on once more.
        if (parts.at(-1) !== openText)
          parts.push(...parts.splice(parts.indexOf(openText), 1))
        rest += partDelta
        openText.text = withRest(rest)
      }
      else if (openText) {
        openText.text += partDelta
      }
      else {
        startedAt = performance.now()
        parts.push(openText = { type: 'text', text: partDelta })
      }
      return { part: openText, partDelta }
    },

    endText() {
      openText = undefined
    },

    /** Some models leave out the mark with which their reasoning begins; only its end tells what the text was. */
    turnTextIntoReasoning(): void {
      const position = parts.findIndex(part => part === openText)
      if (!openText || openText === continuedText)
        return
      parts[position] = { type: 'reasoning', text: openText.text, reasoningTimeInMs: performance.now() - startedAt }
      reasoningOutputs.push({ text: openText.text })
      openText = undefined
    },

    startReasoning(): ReasoningPart {
      startedAt = performance.now()
      // Text after the reasoning begins a new part. Only when a reply is continued, its old text goes on.
      if (openText !== continuedText)
        openText = undefined
      openReasoning = { type: 'reasoning', text: '' }
      parts.push(openReasoning)
      reasoningOutputs.push({ text: '' })
      return openReasoning
    },

    /** Passes over a piece when no reasoning is open. */
    addReasoning(delta: string): { part: ReasoningPart, partDelta: string } | undefined {
      if (!openReasoning)
        return undefined
      const partDelta = sanitizeModelText(delta)
      openReasoning.text += partDelta
      openReasoning.reasoningTimeInMs = performance.now() - startedAt
      return { part: openReasoning, partDelta }
    },

    endReasoning(): boolean {
      const part = openReasoning
      if (!part)
        return false
      part.reasoningTimeInMs = performance.now() - startedAt
      reasoningOutputs.at(-1)!.text = part.text
      openReasoning = undefined
      return true
    },

    /** Providers send a reasoning's signature with any of its events. */
    noteReasoningMetadata(providerMetadata: Record<string, unknown> | undefined) {
      const output = reasoningOutputs.at(-1)
      if (output && providerMetadata)
        output.providerMetadata = { ...output.providerMetadata, ...providerMetadata }
    },

    addToolCall(event: ToolEvent): ToolCallPart | undefined {
      closeOpenParts()
      return upsertToolCallPart(parts, event)
    },

    addToolResult: (event: ToolEvent, output: unknown) => upsertToolCallPart(parts, event, output),

    /** The input of the call is kept: the one in an error may be anything that the model wrote. */
    addToolError: (event: ToolEvent & { error: unknown }) =>
      upsertToolCallPart(parts, { ...event, input: undefined }, isFinishedSearch(event) ? {} : toolErrorOutput(event.error)),
  }
}

export type ReplyParts = ReturnType<typeof createReplyParts>
