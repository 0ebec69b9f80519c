import type { ModelMessage } from 'ai'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { flattenMessageContentToText } from '#ui/data/conversations/messageContent.ts'

export interface PlainChatMessage { role: 'system' | 'user' | 'assistant', content: string }

/** A conversation as plain texts, for a model that is asked about it. What a tool said belongs to the assistant's turn. */
export function toPlainChatMessages(messages: readonly ModelMessage[]): PlainChatMessage[] {
  return messages.flatMap(({ role, content }): PlainChatMessage[] => {
    const text = (typeof content === 'string' ? content : flattenMessageContentToText(content as MessagePart[])).trim()
    if (!text)
      return []
    return [role === 'tool' ? { role: 'assistant', content: `[Tool context]\n${text}` } : { role, content: text }]
  })
}
