import type { AssistantModelMessage, ModelMessage, ToolModelMessage } from 'ai'
import type { MessagePart, ToolCallPart } from '#ui/data/schema/messageParts.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { adaptStoredMessageContent } from '#ui/data/conversations/messageContent.ts'
import { openingOf } from '#ui/models/call/request/ownPrompts.ts'
import { repairToolCallIds } from '#ui/models/thinking/repairToolCallIds.ts'
import { toAssistantPartGroups, toToolResultOutput } from './assistantParts.ts'

/** Vendors refuse blank texts. */
const isAccepted = (part: MessagePart) => part.type !== 'text' || part.text.trim() !== ''

/** The result of a call that was cut off. Without a result the model would repeat the call, and vendors refuse it. */
const UNKNOWN_RESULT = { type: 'error-text', value: 'The result is not known. The call may have taken effect.' }

/** A vendor's own search also gives the text of each page encrypted. As a part of a tool's result no model can read that, but it is paid for. */
function withoutEncryptedPages(output: unknown): unknown {
  return JSON.parse(JSON.stringify(output, (key, value: unknown) => key === 'encryptedContent' ? undefined : value))
}

/** The names that all vendors take. Some services call their own search otherwise, and small models invent tools. */
const TOOL_NAME = /^[\w-]{1,64}$/

function withPlainName(part: MessagePart): MessagePart {
  if (part.type !== 'tool-call' || TOOL_NAME.test(part.toolName))
    return part
  return { ...part, toolName: part.toolName.replace(/[^\w-]/g, '_').slice(0, 64) || 'tool', providerOptions: undefined }
}

/** A reply in a form that all models take. Thoughts and seals are for the model that wrote them, and some vendors take only short ids. */
function asToldToOthers(parts: MessagePart[], nextCallId: () => string): MessagePart[] {
  return parts.map(part => ({ ...part, ...part.type === 'tool-call' && { toolCallId: nextCallId() }, providerOptions: undefined }))
}

/** An earlier reply, in which each call of a tool is followed by its result. `nextCallId` is missing where the model gets the reply as it was. */
export function assistantMessages(node: MessageNode, nextCallId?: () => string): ModelMessage[] {
  const stored = adaptStoredMessageContent(node.content).filter(isAccepted).map(withPlainName)
  const repaired = repairToolCallIds({ toolCalls: [], toolResults: [], messageParts: stored }).messageParts
  const messageParts = nextCallId ? asToldToOthers(repaired, nextCallId) : repaired
  const calls = new Map(messageParts.filter((part): part is ToolCallPart => part.type === 'tool-call').map(part => [part.toolCallId, part]))
  // Reasoning is worth sending only where its vendor gave something to recognise it by.
  const includeReasoning = messageParts.some(part => part.type === 'reasoning' && part.providerOptions)
  return toAssistantPartGroups(messageParts, { includeReasoning }).flatMap(({ assistantParts }) => {
    const reply: AssistantModelMessage = { role: ASSISTANT_ROLE, content: assistantParts }
    const call = assistantParts.at(-1)
    if (call?.type !== 'tool-call')
      return [reply]
    const { output = UNKNOWN_RESULT, providerExecuted } = calls.get(call.toolCallId)!
    const result: ToolModelMessage = {
      role: 'tool',
      content: [{
        type: 'tool-result',
        toolCallId: call.toolCallId,
        toolName: call.toolName,
        output: toToolResultOutput(providerExecuted ? withoutEncryptedPages(output) : output),
      }],
    }
    return [reply, result]
  })
}

/** Tells who wrote a reply when another persona, or none, is asked now. */
export function withWriter(messages: ModelMessage[], node: MessageNode, streamingNode: MessageNode | undefined): ModelMessage[] {
  const writer = node.extras?.personaContext
  const isOther = streamingNode && writer?.name && writer.id !== streamingNode.extras?.personaContext?.id
  return isOther && messages.length > 0 ? [{ role: USER_ROLE, content: openingOf(writer.name) }, ...messages] : messages
}
