import type { AgentModeTurnEvent } from '../session/turnEvents.ts'

const PART_LENGTH = 10
const CALL_HEIGHT = 24
const LINE_HEIGHT = 24
const LINE_LENGTH = 72

/** Cuts a turn into parts that come onto the page one by one. A part in which nothing has changed stays the same. */
export function cutIntoParts(events: readonly AgentModeTurnEvent[], before: readonly AgentModeTurnEvent[][] = []): AgentModeTurnEvent[][] {
  return Array.from({ length: Math.ceil(events.length / PART_LENGTH) }, (_, index) => {
    const part = events.slice(index * PART_LENGTH, (index + 1) * PART_LENGTH)
    const last = before[index]
    return last?.length === part.length && part.every((event, place) => event === last[place]) ? last : part
  })
}

/** About how high a part will be. */
export function expectedPartHeight(events: readonly AgentModeTurnEvent[]): number {
  return events.reduce(
    (height, { type, content }) => height + (type === 'assistant_output' ? 12 + LINE_HEIGHT * Math.ceil(content.length / LINE_LENGTH) : CALL_HEIGHT),
    0,
  )
}
