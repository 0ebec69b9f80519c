import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { resolveEffectiveUserQuery } from '#ui/chat/request/effectiveUserQuery.ts'

type TextNode = MessageNode & { content: MessagePart[] }

/** The user's message that a turn answers, and what it asks for. */
export function resolvePrompt(lineageMessageNodes: MessageNode[], requestedQuery?: string) {
  // Only the root holds a system prompt, and it is no part of a lineage that is answered.
  const resolved = resolveEffectiveUserQuery({ lineageMessageNodes: lineageMessageNodes as TextNode[], requestedQuery })
  return { ...resolved, prompt: resolved.lastVisibleUserNode ?? resolved.lastUserNode }
}
