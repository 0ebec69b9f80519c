import type { ModelMessage } from 'ai'
import { estimateTokens, truncateConversation } from '#ui/chat/request/truncateConversation.ts'

type Message = ModelMessage & { content: string }

/** Brings what was said down to a number of tokens. The oldest goes first; the last question always stays, and of long texts beginning and end. */
export function shortenTalk(messages: Message[], tokens: number): { messages: Message[], isShortened: boolean } {
  // Counts all messages as recent, so that the oldest are dropped.
  const fit = (some: Message[], maxTokensToKeep: number) =>
    truncateConversation(some, { strategy: 'truncate-middle', maxTokensToKeep, preserveRecentMessages: some.length }).messages as Message[]
  const place = messages.findLastIndex(({ role }) => role === 'user')
  const answers = messages.length - place - 1
  if (estimateTokens(messages) <= tokens)
    return { messages, isShortened: false }
  if (place < 0 || answers === 0)
    return { messages: fit(messages, tokens), isShortened: true }
  const question = fit([messages[place]!], Math.floor(tokens / 2))
  const others = fit(messages.toSpliced(place, 1), tokens - estimateTokens(question))
  const first = others[0]?.role === 'system' ? 1 : 0
  return { messages: others.toSpliced(Math.max(first, others.length - answers), 0, ...question), isShortened: true }
}
