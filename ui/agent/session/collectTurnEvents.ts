import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { AgentModeTurnEvent } from './turnEvents.ts'
import { generateId } from '#ui/core/generateId.ts'

export const isOpenCall = ({ toolCall }: AgentModeTurnEvent) => toolCall !== undefined && toolCall.status !== 'completed' && toolCall.status !== 'failed'

/** Puts together what an agent tells in one turn. Events are replaced and never changed, so that a screen sees which are new. */
export function createTurnCollector(idOfCall: (toolId: string) => string = generateId) {
  let events: AgentModeTurnEvent[] = []
  let isNewText = false
  let lastMessageId: string | undefined
  const placesOfCalls = new Map<string, number>()
  const changedCalls = new Set<number>()

  function add(event: Omit<AgentModeTurnEvent, 'id' | 'sequence'>, id = generateId()): void {
    events.push({ ...event, id, sequence: events.length })
  }

  /** Goes on with the last event if it is of the same sort. */
  function grow(type: 'assistant_output' | 'thought', text: string, timestamp: number, subject = ''): void {
    if (!text)
      return
    const last = events.at(-1)
    const isSame = last?.type === type && !isNewText && (!subject || last.thought?.subject === subject)
    isNewText = false
    const content = isSame ? last.content + text : text
    const thought = type === 'thought' ? { thought: { subject: isSame ? last.thought!.subject : subject, description: content } } : {}
    if (isSame)
      events[events.length - 1] = { ...last, content, ...thought }
    else
      add({ type, content, timestamp, ...thought })
  }

  function putCall(place: number, event: AgentModeTurnEvent): void {
    events[place] = event
    changedCalls.add(place)
  }

  function apply(update: ACPStreamUpdate): void {
    const { timestamp } = update
    if (update.type === 'agent_message') {
      const { messageId = lastMessageId } = update
      isNewText ||= messageId !== lastMessageId
      lastMessageId = messageId
      return grow('assistant_output', update.content, timestamp)
    }
    if (update.type === 'thought')
      return grow('thought', update.thought.description, timestamp, update.thought.subject)
    // Text after a change of plan is another paragraph.
    isNewText = update.type === 'plan'
    if (update.type !== 'tool_call')
      return
    const { toolCall } = update
    const place = placesOfCalls.get(toolCall.toolId) ?? events.length
    if (place === events.length)
      add({ type: 'tool_call', content: toolCall.toolName, timestamp }, idOfCall(toolCall.toolId))
    putCall(place, { ...events[place]!, content: toolCall.toolName, toolCall })
    placesOfCalls.set(toolCall.toolId, place)
  }

  return {
    events: () => events,
    apply(updates: readonly ACPStreamUpdate[]): AgentModeTurnEvent[] {
      events = [...events]
      updates.forEach(apply)
      return events
    },
    /** The agent says no more: calls that are still open have failed, but for those that it leaves running after a turn that ended well. */
    close(isDone: boolean, errorMessage?: string): AgentModeTurnEvent[] {
      events = [...events]
      events.forEach((event, place) =>
        isOpenCall(event)
        && putCall(place, { ...event, toolCall: { ...event.toolCall!, status: isDone && event.toolCall!.status === 'executing' ? 'completed' : 'failed' } }),
      )
      if (errorMessage)
        add({ type: 'error', content: errorMessage, timestamp: Date.now() })
      return events
    },
    /** The calls that have changed since the last time. */
    takeChangedCalls(): AgentModeTurnEvent[] {
      const changed = [...changedCalls].map(place => events[place]!)
      changedCalls.clear()
      return changed
    },
    /** Puts back calls that could not be stored: the next write tries them again. */
    putBackCalls: (calls: readonly AgentModeTurnEvent[]) => calls.forEach(({ sequence }) => changedCalls.add(sequence!)),
  }
}
