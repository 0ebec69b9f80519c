import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { resolveEffectiveUserQuery } from '#ui/chat/request/effectiveUserQuery.ts'
import { selectScopedNodes } from '#ui/chat/request/scopedMessages.ts'
import { isComment } from '#ui/chat/send/modelContext.ts'
import { isPersonaComment } from '#ui/chat/tree/messageNode.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'

type TextNode = MessageNode & { content: MessagePart[] }

/** The user's message that a turn answers, and what it asks for. */
export function resolvePrompt(lineageMessageNodes: MessageNode[], requestedQuery?: string) {
  // Only the root holds a system prompt, and it is no part of a lineage that is answered.
  const resolved = resolveEffectiveUserQuery({ lineageMessageNodes: lineageMessageNodes as TextNode[], requestedQuery })
  return { ...resolved, prompt: resolved.lastVisibleUserNode ?? resolved.lastUserNode }
}

/** What to search for. A persona that comments on a reply is prompted by its own instructions: for it, this is what the user has asked before. */
export function findQuestion({ extraContext, lineageMessageNodes }: Pick<MiddlewareContext, 'extraContext' | 'lineageMessageNodes'>): string {
  const { visibleUserQuery } = resolvePrompt(lineageMessageNodes)
  if (!isComment(extraContext))
    return visibleUserQuery
  /** Not a persona's instructions, which stand above its comment, or its examples. */
  function isQuestion(node: MessageNode): boolean {
    const reply = lineageMessageNodes[lineageMessageNodes.indexOf(node) + 1]
    return getMessageContentText(node.content).trim() !== visibleUserQuery && !node.extras?.isFewShotPrompt && !(reply && isPersonaComment(reply, node))
  }
  // A question above a context shield is no longer to be searched for.
  const { nodes } = selectScopedNodes({ ...extraContext, lineageMessageNodes })
  return resolvePrompt(nodes.filter(isQuestion)).visibleUserQuery || visibleUserQuery
}
