/*
 * Writes the prompt with which a persona of a crew goes on, and works out from a branch which
 * question a search should use. The resolver knows that prompt only by its opening words and
 * `CREW_GOES_ON`, so the builder and the check below must change together.
 */
import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import { flattenMessageContentToText } from '#ui/data/conversations/messageContent.ts'
import { CREW_GOES_ON } from '#ui/models/call/request/ownPrompts.ts'
import { isUserPrompt } from '../tree/messageNode.ts'

type LineageNode = Pick<ConversationTextMessageRow, 'role' | 'content' | 'extras'>

/** What a persona of a crew is told instead of a prompt of the user's. `resolveEffectiveUserQuery` knows it by its words. */
export function buildCrewContinuationPrompt(name = 'Assigned Persona'): string {
  return `Respond as "${name}". ${CREW_GOES_ON} Do not repeat the user's original request. Do not imitate any other persona's style or directives.`
}

const isContinuationPrompt = (text: string) => text.startsWith('Respond as "') && text.includes(CREW_GOES_ON)

/** The question that a search should answer: never the prompt that a crew writes to itself. */
export function resolveEffectiveUserQuery<N extends LineageNode>(
  { lineageMessageNodes, requestedQuery: requested }: { lineageMessageNodes: N[], requestedQuery?: string },
) {
  const userNodes = Array.isArray(lineageMessageNodes) ? lineageMessageNodes.filter(({ role }) => role === 'user') : []
  const textOf = (node?: N) => flattenMessageContentToText(node?.content).trim()
  const lastUserNode = userNodes.at(-1)
  const lastVisibleUserNode = userNodes.findLast(isUserPrompt)

  // Without a visible prompt the last user message serves, hidden or not.
  const visibleUserQuery = textOf(lastVisibleUserNode ?? lastUserNode)
  const requestedQuery = requested?.trim() ?? ''
  // Catches a hidden message of other wording: with 'first' visible, 'x' hidden behind it and 'x'
  // requested, the search gets 'first'.
  const repeatsHidden = requestedQuery !== '' && requestedQuery === textOf(lastUserNode) && requestedQuery !== visibleUserQuery
  // A request is replaced only if the last user message is hidden and there is a visible text to
  // use instead.
  const didSanitizeRequestedQuery = lastUserNode !== undefined && !isUserPrompt(lastUserNode) && visibleUserQuery !== ''
    && (isContinuationPrompt(requestedQuery) || repeatsHidden)
  return {
    lastUserNode,
    lastVisibleUserNode,
    visibleUserQuery,
    requestedQuery,
    effectiveQuery: requestedQuery && !didSanitizeRequestedQuery ? requestedQuery : visibleUserQuery,
    didSanitizeRequestedQuery,
  }
}
