/*
 * Turns a model's loosely named arguments into the text of one memory, or into a message that
 * lists the available ids.
 */
import type { UserPersonaMemoryPayload } from '#shared/channels/agents.ts'

const LISTED_MEMORIES = 20

/** Models name the arguments in many ways. */
export const MEMORY_ARGUMENTS = {
  memoryId: 'Memory ID from USER_MEMORY_METADATA.',
  memory_id: 'Alias for memoryId.',
  id: 'Alias for memoryId.',
  memoryTitle: 'Optional memory title when ID is unavailable.',
  memory_title: 'Alias for memoryTitle.',
  title: 'Alias for memoryTitle.',
}

const keyOf = (title: string) => title.trim().toLowerCase()

/** What the model gets to read: a memory, or which ones there are. */
export function findMemory({ detailsById, titlesById = {} }: UserPersonaMemoryPayload, input: Record<string, unknown> = {}): string {
  const firstOf = (...names: (keyof typeof MEMORY_ARGUMENTS)[]) =>
    names.map(name => input[name]).map(value => typeof value === 'string' ? value.trim() : '').find(Boolean)
  // A blank title must go, because every string includes the empty one and it would match any
  // request.
  const titles = Object.entries(titlesById).filter(([id, title]) => title.trim() && Object.hasOwn(detailsById, id))
  const title = keyOf(firstOf('memoryTitle', 'memory_title', 'title') ?? '')
  // Exact titles win over partial ones, which count in both directions: "my favourite tea in the
  // morning" contains "favourite tea" and gives m1.
  const byTitle = title
    && (titles.find(([, other]) => keyOf(other) === title) ?? titles.find(([, other]) => keyOf(other).includes(title) || title.includes(keyOf(other))))?.[0]
  // A given id decides alone: if it is unknown, the title is not tried.
  const id = firstOf('memoryId', 'memory_id', 'id') ?? byTitle
  if (id && Object.hasOwn(detailsById, id))
    return detailsById[id]!
  const known = Object.keys(detailsById).slice(0, LISTED_MEMORIES).map(id => titlesById[id]?.trim() ? `${id} (${titlesById[id].trim()})` : id)
  return `${id ? `No user persona memory found for "${id}".` : 'Provide a memory identifier.'} Available memories: ${known.join(', ') || 'none'}`
}
