import type { MessagePart } from '../schema/messageParts.ts'
import type { StoredTextContent } from '../schema/messageRecords.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { splitReasoningFromText } from './reasoningText.ts'

/** A list of parts, the older text form, or a system prompt: all that is read here is the text. */
type MessageContent = MessagePart[] | { text?: string, reasoningDetails?: unknown } | null | undefined

interface ReasoningDetail { type?: string, text?: string, signature?: string, data?: string }

function partsOfReasoningDetail({ type, text = '', signature, data }: ReasoningDetail): MessagePart[] {
  if (type === 'reasoning')
    return [{ type: 'reasoning', text }]
  if (type === 'text' && signature)
    return [{ type: 'reasoning', text, providerOptions: { anthropic: { signature } } }]
  if (type === 'redacted')
    return [{ type: 'reasoning', text: '', providerOptions: { anthropic: { redactedData: data } } }]
  return []
}

/** The parts of a message that was stored in the older form, as one text. */
export function buildMessagePartsFromText({ text, reasoningDetails }: StoredTextContent): MessagePart[] {
  const details = Array.isArray(reasoningDetails) ? reasoningDetails as ReasoningDetail[] : []
  const pieces = text?.trim() ? splitReasoningFromText(text) : []
  return [...details.flatMap(partsOfReasoningDetail), ...text?.trim() && pieces.length === 0 ? [{ type: 'text' as const, text }] : pieces]
}

/** A list stays, the older text form becomes one. */
export function adaptStoredMessageContent(content: MessageContent): MessagePart[] {
  return Array.isArray(content) ? content : content ? buildMessagePartsFromText(content) : []
}

const trimmed = (value: unknown) => typeof value === 'string' ? value.trim() : ''

function renderValue(value: unknown): string {
  if (value === undefined || value === null)
    return ''
  return typeof value === 'string' ? value.trim() : JSON.stringify(value) ?? ''
}

function lineOf(part: Record<string, unknown>): string {
  const tool = (label: string, value: unknown) => {
    const name = typeof part.toolName === 'string' ? part.toolName.trim() : 'tool'
    return `[${label}: ${name}] ${renderValue(value)}`.trim()
  }
  switch (part.type) {
    case 'file': return `[File: ${trimmed(part.name) || trimmed(part.mimeType) || 'attachment'}]`
    case 'image': return trimmed(part.mediaType) ? `[Image: ${trimmed(part.mediaType)}]` : '[Image]'
    case 'tool-call': return tool('Tool call', part.input)
    case 'tool-result': return tool('Tool result', part.output)
    default: return trimmed(part.text)
  }
}

/** Everything that a message holds as plain text, files and tool calls included. */
export function flattenMessageContentToText(content: MessageContent): string {
  if (!content)
    return ''
  if (!Array.isArray(content))
    return content.text ?? ''
  return content
    .flatMap(part => typeof part === 'object' && part !== null ? [lineOf(part as unknown as Record<string, unknown>)] : [])
    .filter(Boolean)
    .join('\n')
}

/** What a list of parts says: its texts, a blank line between them. */
export function getMessageContentText(content: MessageContent): string {
  if (!Array.isArray(content))
    return content?.text ?? ''
  return content.flatMap(part => part?.type === 'text' ? [part.text] : []).join('\n\n')
}

/** What a coding agent's turn left behind, as the extras of its message keep it. */
interface AgentTurn { messageType?: unknown, turnEvents?: { type?: unknown, content?: unknown }[] | null }

/** What a coding agent said in a turn, or in a part of it. Between two outputs it has done something, so each is a paragraph of its own. */
export function textOfTurn(events: readonly { type?: unknown, content?: unknown }[]): string {
  return events
    .flatMap(event => event?.type === 'assistant_output' && typeof event.content === 'string' ? [event.content.trim()] : [])
    .filter(Boolean)
    .join('\n\n')
}

/** What a message says. The reply of a coding agent lies in the events of its turn: they are what the screen shows, so a content beside them says nothing. */
export function textOfMessage({ role, content, extras }: { role?: string, content?: MessageContent, extras?: Record<string, unknown> | null }): string {
  const { messageType, turnEvents } = (extras?.agentModeData ?? {}) as AgentTurn
  const events = role !== USER_ROLE && messageType === 'agent' && Array.isArray(turnEvents) ? turnEvents : []
  return textOfTurn(events) || getMessageContentText(content)
}
