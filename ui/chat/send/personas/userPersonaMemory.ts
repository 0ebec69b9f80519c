/*
 * Divides the memories of a user persona between the request and a tool. The request carries their
 * metadata and the tool's name, while the texts stay in a map by memory id, from which the tool
 * answers. Both halves are built from the same memories, so an id in the metadata is also a key of
 * the map, unless that memory has no text at all.
 */
import type { Tool } from 'ai'
import type { UserPersonaRow } from '#ui/data/schema/schema.ts'
import type { UserPersonaContext } from '../../request/requestContext.ts'
import { z } from 'zod'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'

/**
 * Limits only the ids listed in an answer; a memory beyond the first twenty is still found by its
 * id.
 */
const LISTED_IDS = 20

/**
 * Stored memories are cast to this shape without a check, so the code that reads them has to cope
 * with absent fields.
 */
interface Memory {
  id: string
  title?: string
  summary?: string | null
  tags?: string[]
  priority?: string | number
  updatedAt?: string
  confidence?: number
  detail?: string | null
  pairs?: { key?: string, value?: string }[] | null
  label?: string
  value?: string
}

/**
 * Drops null and undefined but keeps 0, false and empty strings: { id: 'a', summary: null,
 * confidence: 0 } becomes { id: 'a', confidence: 0 }.
 */
const present = (record: Record<string, unknown>) => Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && value !== undefined))

/** What a request tells of the user: the memories by name only, their texts are fetched when the model asks. */
export function toUserPersonaContext({ id, name, description, avatarImageDataUrl, avatarIconName, memories }: UserPersonaRow): UserPersonaContext {
  return present({
    id,
    name,
    description,
    avatarImageDataUrl,
    avatarIconName,
    memoryMetadata: ((memories ?? []) as Memory[]).map(({ id, title, summary, tags, priority, updatedAt, confidence }) =>
      present({ id, title, summary, tags, priority, updatedAt, confidence }),
    ),
    retrievalToolName: USER_PERSONA_MEMORY_TOOL,
  })
}

/**
 * Turns 'Pet ' and ' cat' into 'Pet: cat'. With one side blank the other stands alone without a
 * colon, and with both blank the line is empty and gets filtered out.
 */
const pairLine = (key = '', value = '') => [key.trim(), value.trim()].filter(Boolean).join(': ')

/** Memory id to everything that is remembered under it. */
export function buildUserPersonaMemoryDetails({ memories }: Pick<UserPersonaRow, 'memories'>): Record<string, string> {
  return Object.fromEntries(((memories ?? []) as Memory[]).flatMap(({ id, detail, pairs, label, value }) => {
    const pairLines = (pairs ?? []).map(pair => pairLine(pair.key, pair.value)).filter(Boolean)
    // Label and value count only when no pair gave a line. A detail 'Likes tea' with the pair Pet
    // and cat gives two lines, and a label beside them is left out.
    const labelLine = pairLines.length === 0 && label && value ? pairLine(label, value) : ''
    const text = [detail?.trim(), ...pairLines, labelLine].filter(Boolean).join('\n')
    return text ? [[id, text]] : []
  }))
}

/**
 * The order is the precedence: when a call fills several of these fields, the first that isn't
 * blank is taken.
 */
const IDENTIFIER_FIELDS = ['memoryId', 'memory_id', 'id', 'title', 'memoryTitle', 'memory_title']

/** Models name the one argument in many ways. */
function extractMemoryIdentifier(input: unknown): string | undefined {
  if (typeof input === 'string')
    return input.trim() || undefined
  // The first entry that yields an identifier wins, at any depth: [' ', { id: ' m1 ' }] gives
  // 'm1'.
  if (Array.isArray(input))
    return input.map(extractMemoryIdentifier).find(Boolean)
  const fields = (input ?? {}) as Record<string, unknown>
  return IDENTIFIER_FIELDS.map(name => fields[name]).map(value => typeof value === 'string' ? value.trim() : '').find(Boolean)
}

export function createUserPersonaMemoryTool(detailsById: Record<string, string>): Tool {
  const text = z.string().optional()
  // Every field is optional and unknown ones pass, so a call with odd or no arguments still
  // reaches execute and gets an answer the model can act on.
  return {
    description: 'Fetches detailed user persona memory text by memory ID when concise metadata is insufficient.',
    inputSchema: z.looseObject(Object.fromEntries(IDENTIFIER_FIELDS.map(name => [name, text]))),
    execute(input: unknown) {
      const identifier = extractMemoryIdentifier(input)
      const answer = { memoryId: identifier ?? null, detail: null, availableMemoryIds: Object.keys(detailsById).slice(0, LISTED_IDS) }
      if (answer.availableMemoryIds.length === 0)
        return { ...answer, error: 'No detailed memories are available for this user persona.' }
      if (!identifier)
        return { ...answer, error: 'No memory identifier was provided.' }
      // A plain lookup would also find inherited members, such as for the identifier
      // 'constructor'.
      const detail = Object.hasOwn(detailsById, identifier) ? detailsById[identifier] : null
      return detail ? { ...answer, detail } : { ...answer, error: `No detailed memory found for id "${identifier}".` }
    },
  }
}
