/*
 * Shortens a conversation that is over a token budget, estimating tokens from the number of
 * characters. A conversation that fits comes back untouched. Otherwise one of two strategies sets
 * a leading system message aside and picks the other messages that fit: one gives up the middle,
 * the other the oldest. If none fits, the system message and the latest one share the budget, with
 * their texts cut where needed. Tool calls and results that were parted from each other are
 * removed last, so that step has to stay behind the picking.
 */
import type { ModelMessage } from 'ai'
import { CUT_MARK } from '#ui/models/call/refusals/shortenPrompt.ts'

type TruncationStrategy = 'truncate-middle' | 'truncate-old' | 'none'

const CHARACTERS_PER_TOKEN = 3
/** What a message costs beside its text. */
const MESSAGE_OVERHEAD = 4
const LEAST_CUT_TOKENS = 100

const tokensOfText = (text: string) => Math.ceil(text.length / CHARACTERS_PER_TOKEN)

/**
 * Parts without a text, such as pictures and tool calls, count as nothing here, so estimateTokens
 * sees less in such a message than exactTokens, which measures the whole content as JSON.
 */
function readableText(content: unknown): string {
  if (typeof content === 'string')
    return content
  if (Array.isArray(content))
    return content.map(part => typeof part === 'string' ? part : (part as { text?: string }).text ?? '').filter(Boolean).join(' ')
  const { text } = (content ?? {}) as { text?: unknown }
  return typeof text === 'string' ? text : JSON.stringify(content) ?? ''
}

const storedText = ({ content }: ModelMessage) => typeof content === 'string' ? content : JSON.stringify(content)

export function estimateTokens(messages: readonly ModelMessage[]): number {
  return messages.reduce((sum, { content }) => sum + tokensOfText(readableText(content)) + MESSAGE_OVERHEAD, 0)
}

const exactTokens = (message: ModelMessage) => tokensOfText(storedText(message)) + MESSAGE_OVERHEAD

type CutText = (text: string, tokens: number) => string

const cutMiddle: CutText = (text, tokens) => {
  if (tokensOfText(text) <= tokens)
    return text
  const half = Math.max(Math.floor((tokens * CHARACTERS_PER_TOKEN - CUT_MARK.length) / 2), 0)
  // Counting from text.length matters when half is 0: slice(-0) would return the whole text
  // instead of an empty end.
  return text.slice(0, half) + CUT_MARK + text.slice(text.length - half)
}

const cutOld: CutText = (text, tokens) => {
  if (tokensOfText(text) <= tokens)
    return text
  return CUT_MARK + text.slice(text.length - Math.max(tokens * CHARACTERS_PER_TOKEN - CUT_MARK.length, 0))
}

const withText = (message: ModelMessage, content: string) => ({ ...message, content }) as ModelMessage

/** Takes messages from the front while they fit. */
function takeWhileFitting(messages: readonly ModelMessage[], budget: number): ModelMessage[] {
  let left = budget
  // Stops at the first message that overdraws the budget, so the result has no gaps: with a budget
  // of 100 and costs of 40, 70 and 10, just the first is taken, although the third would still
  // fit.
  const end = messages.findIndex(message => (left -= exactTokens(message)) < 0)
  return end < 0 ? [...messages] : messages.slice(0, end)
}

/** One message too long for the whole budget loses a piece of its text. */
function cutLargest(kept: ModelMessage[], budget: number, cut: CutText, leastOthers: number): ModelMessage[] {
  const others = kept.filter(({ role }) => role !== 'system')
  if (estimateTokens(kept) <= budget || others.length < leastOthers)
    return kept
  const largest = others.reduce((a, b) => exactTokens(b) > exactTokens(a) ? b : a)
  if (typeof largest.content !== 'string')
    return kept
  const rest = estimateTokens(kept.filter(message => message !== largest))
  // The text keeps room for at least 100 tokens, even past the budget: with 500 allowed and 450
  // used by the rest, 46 would be left, but the cut goes to 100.
  const tokens = Math.max(budget - rest - MESSAGE_OVERHEAD, LEAST_CUT_TOKENS)
  return kept.map(message => message === largest ? withText(largest, cut(largest.content as string, tokens)) : message)
}

function cutLastMessage(last: ModelMessage, tokens: number, cut: CutText, keepsOtherContent: boolean): ModelMessage {
  // A tool message goes through whole, since a plain text cannot be its content. Other content in
  // parts is flattened to its text when cut, which loses pictures, unless keepsOtherContent is
  // set; then it stays whole, even over the budget.
  if (exactTokens(last) <= tokens || last.role === 'tool' || (typeof last.content !== 'string' && keepsOtherContent))
    return last
  return withText(last, cut(readableText(last.content), tokens - MESSAGE_OVERHEAD))
}

/** Nothing of the conversation fits whole: the system message and the latest one share the budget. */
function keepLatestOnly(system: ModelMessage | undefined, last: ModelMessage, budget: number, cut: CutText, keepsOtherContent: boolean): ModelMessage[] {
  if (system && exactTokens(system) + exactTokens(last) <= budget)
    return [system, last]
  const systemShare = system ? Math.floor(budget * 0.3) : 0
  const lastShare = budget - systemShare - 2 * MESSAGE_OVERHEAD
  if (typeof system?.content !== 'string')
    return [cutLastMessage(last, lastShare, cut, keepsOtherContent)]
  // With a budget of 1000 the system message may take 300 and the latest one 692. A system message
  // of 120 leaves 180 unused, so the latest gets 872.
  const unused = systemShare - exactTokens(system)
  return unused >= 0
    ? [system, cutLastMessage(last, lastShare + unused, cut, true)]
    : [withText(system, cut(system.content, systemShare - MESSAGE_OVERHEAD)), cutLastMessage(last, lastShare, cut, keepsOtherContent)]
}

interface Cutting { messages: readonly ModelMessage[], budget: number, preserveRecentMessages: number }

function splitSystem(messages: readonly ModelMessage[]) {
  return messages[0]?.role === 'system' ? { system: messages[0], others: messages.slice(1) } : { others: messages }
}

function truncateMiddle({ messages, budget, preserveRecentMessages }: Cutting): ModelMessage[] {
  const { system, others } = splitSystem(messages)
  const forOthers = budget - (system ? exactTokens(system) : 0)
  const split = Math.max(others.length - preserveRecentMessages, 0)
  const [older, recent] = [others.slice(0, split), others.slice(split)]
  const forOlder = forOthers - estimateTokens(recent)
  // Older messages are taken from the front, so the gap falls between them and the recent ones.
  // When the recent ones alone use up the budget, the older are all dropped, and the recent are
  // picked newest first and then put back in order.
  const conversation = forOlder > 0
    ? [...estimateTokens(older) <= forOlder ? older : takeWhileFitting(older, forOlder), ...recent]
    : takeWhileFitting(recent.toReversed(), forOthers).toReversed()
  const last = messages.at(-1)!
  if (conversation.length === 0 && last.role !== 'system')
    return keepLatestOnly(system, last, budget, cutMiddle, false)
  return cutLargest([...system ? [system] : [], ...conversation], budget, cutMiddle, 1)
}

function truncateOld({ messages, budget }: Cutting): ModelMessage[] {
  const { system, others } = splitSystem(messages)
  const conversation = takeWhileFitting(others.toReversed(), budget - (system ? exactTokens(system) : 0)).toReversed()
  const last = messages.at(-1)!
  // A conversation that is nothing but a system message goes on to cutLargest, which hands it back
  // whole because it never cuts that role.
  if (conversation.length === 0 && last.role !== 'system')
    return keepLatestOnly(system, last, budget, cutOld, true)
  return cutLargest([...system ? [system] : [], ...conversation], budget, cutOld, 2)
}

/** A tool's result without its call, and a call without its result, are refused by most servers. */
function dropHalfToolCalls(messages: ModelMessage[]): ModelMessage[] {
  const idsOf = (type: string) =>
    new Set(
      messages.flatMap(({ content }) =>
        Array.isArray(content) ? content.flatMap(part => part.type === type && 'toolCallId' in part ? [part.toolCallId] : []) : [],
      ),
    )
  const [calls, results] = [idsOf('tool-call'), idsOf('tool-result')]
  return messages.flatMap((message) => {
    if (!Array.isArray(message.content))
      return [message]
    // Parts without a call id, such as text beside a dropped call, stay; a message left with no
    // parts goes.
    const content = message.content.filter(part => !('toolCallId' in part) || (calls.has(part.toolCallId) && results.has(part.toolCallId)))
    return content.length > 0 ? [{ ...message, content } as ModelMessage] : []
  })
}

/** Brings a conversation down to a number of tokens, judged by its length. */
export function truncateConversation(
  messages: ModelMessage[],
  { strategy, maxTokensToKeep, preserveRecentMessages = 2 }: { strategy: TruncationStrategy, maxTokensToKeep: number, preserveRecentMessages?: number },
) {
  const originalTokenCount = estimateTokens(messages)
  if (strategy === 'none' || originalTokenCount <= maxTokensToKeep || messages.length === 0)
    return { messages, originalTokenCount, truncatedTokenCount: originalTokenCount, wasTruncated: false, strategy }
  const cutting = { messages, budget: maxTokensToKeep, preserveRecentMessages }
  const truncated = dropHalfToolCalls(strategy === 'truncate-old' ? truncateOld(cutting) : truncateMiddle(cutting))
  return { messages: truncated, originalTokenCount, truncatedTokenCount: estimateTokens(truncated), wasTruncated: true, strategy }
}
