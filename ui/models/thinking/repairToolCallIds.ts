/*
 * Makes tool call ids unique across three parallel lists of the same calls. One list serves as
 * reference for the new ids, which are then applied to each list by original id and position, so
 * repeated ids must occur in the same order in all of them. The inputs stay unchanged.
 */
import type { MessagePart } from '#ui/data/schema/messageParts.ts'

interface Identified { toolCallId?: string }
interface ToolCallLists<Call extends Identified, Output extends Identified> {
  toolCalls: Call[]
  toolResults: Output[]
  messageParts: MessagePart[]
}

/** Gives tool calls that share an id, or have none, ids of their own; each result keeps to its call. */
export function repairToolCallIds<Call extends Identified, Output extends Identified>({ toolCalls, toolResults, messageParts }: ToolCallLists<Call, Output>) {
  const callParts = messageParts.filter(part => part.type === 'tool-call')
  const reference: Identified[] = [toolCalls, callParts, toolResults].find(list => list.length > 0) ?? []

  const counts = new Map<string | undefined, number>()
  reference.forEach(({ toolCallId }) => counts.set(toolCallId, (counts.get(toolCallId) ?? 0) + 1))
  const taken = new Set<string>()
  const assigned = new Map<string | undefined, string[]>()
  const changes: { from?: string, to: string }[] = []

  for (const { toolCallId: from } of reference) {
    const earlier = assigned.get(from) ?? []
    let to = from ?? ''
    // Two calls with id "a" become "a-1" and "a-2"; a call without an id becomes "tool-call-1".
    // Original ids are avoided as well: if another call is already named "a-1", the two become
    // "a-2" and "a-3".
    if (!from || counts.get(from) !== 1 || taken.has(from)) {
      let occurrence = earlier.length + 1
      do
        to = `${from || 'tool-call'}-${occurrence++}`
      while (taken.has(to) || counts.has(to))
      changes.push({ from, to })
    }
    taken.add(to)
    assigned.set(from, [...earlier, to])
  }

  /** The n-th item with an id gets the n-th id that was assigned for it. */
  function rewrite<T extends Identified>(items: T[]): T[] {
    const seen = new Map<string | undefined, number>()
    return items.map((item) => {
      const position = seen.get(item.toolCallId) ?? 0
      seen.set(item.toolCallId, position + 1)
      // An item beyond the assigned ids, such as a third result for two calls, finds nothing here
      // and keeps its id.
      const toolCallId = assigned.get(item.toolCallId)?.[position]
      return toolCallId && toolCallId !== item.toolCallId ? { ...item, toolCallId } : item
    })
  }

  // Keyed by the original part object, so the rewritten calls return to their places among the
  // other parts.
  const rewrittenParts = new Map(rewrite(callParts).map((part, index) => [callParts[index], part]))
  return {
    toolCalls: rewrite(toolCalls),
    toolResults: rewrite(toolResults),
    messageParts: messageParts.map((part): MessagePart => rewrittenParts.get(part as never) ?? part),
    isRepaired: changes.length > 0,
    changes,
  }
}
