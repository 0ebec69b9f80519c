/*
 * Turns an agent's events into what the database keeps and back again. Text, thoughts and errors
 * are stored with the message, while tool calls go to rows of their own; both readers give the
 * same event type, so their results can be joined and put in order by sortTurnEvents. Reading
 * takes stored values as unknown and checks most of them, because older layouts must still open: a
 * damaged entry is dropped or gets a default instead of throwing.
 */
import type { ACPFileDiff, ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ConversationTextMessageToolCallsRow } from '#ui/data/schema/schema.ts'
import type { AgentModeMessageData, AgentModeTurnEvent } from './turnEvents.ts'
import { generateId } from '#ui/core/generateId.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'

type StoredEvent = NonNullable<AgentModeMessageData['turnEvents']>[number]

const asText = (value: unknown) => typeof value === 'string' ? value : undefined
/**
 * NaN and infinite values count as missing, since a comparison with NaN would upset the sorting.
 */
const asNumber = (value: unknown) => typeof value === 'number' && Number.isFinite(value) ? value : undefined
/**
 * Whatever is no plain record, arrays included, becomes an empty one, so that reading a property
 * from it cannot throw.
 */
const asRecord = (value: unknown) => (typeof value === 'object' && value !== null && !Array.isArray(value) ? value : {}) as Record<string, unknown>
const asList = (value: unknown) => Array.isArray(value) ? value as unknown[] : []

/** Nothing for what the user wrote, and for messages of other chats. */
export function dataOfReply({ extras }: Pick<MessageNode, 'extras'>): AgentModeMessageData | undefined {
  const data = extras?.agentModeData as AgentModeMessageData | undefined
  return data?.messageType === 'agent' ? data : undefined
}

export function sortTurnEvents(events: readonly AgentModeTurnEvent[]): AgentModeTurnEvent[] {
  // An event without a sequence comes after the numbered ones of the same moment.
  const sequenceOf = ({ sequence }: AgentModeTurnEvent) => asNumber(sequence) ?? Number.MAX_SAFE_INTEGER
  // The id settles what time and sequence leave equal, so the result does not hang on the order of
  // the input, which itself stays unchanged.
  return events.toSorted((a, b) => a.timestamp - b.timestamp || sequenceOf(a) - sequenceOf(b) || (a.id < b.id ? -1 : 1))
}

/** What a message itself keeps of its turn. */
export function toStoredEvents(events: readonly AgentModeTurnEvent[]): StoredEvent[] {
  // Taking toolCall out also removes the key where it is undefined. An error's text is written
  // twice, as content and as error; readStoredEvents prefers the latter.
  return events.filter(({ type }) => type !== 'tool_call').map(({ toolCall, ...event }) => ({
    ...event,
    ...event.type === 'error' && { error: event.content },
  }))
}

export function readStoredEvents(data: unknown): AgentModeTurnEvent[] {
  return asList(asRecord(data).turnEvents).map(asRecord).flatMap((stored, place): AgentModeTurnEvent[] => {
    // Without a stored time the place in the list serves as one: three such events get 0, 1 and 2
    // and so keep their order, but sort before events with a real time.
    const event = {
      id: asText(stored.id)?.trim() || generateId(),
      timestamp: asNumber(stored.timestamp) ?? place,
      sequence: asNumber(stored.sequence),
      content: asText(stored.content) ?? '',
    }
    if (stored.type === 'assistant_output')
      return [{ ...event, type: stored.type }]
    if (stored.type === 'error')
      return [{ ...event, type: stored.type, content: asText(stored.error) ?? event.content }]
    if (stored.type !== 'thought')
      return []
    const { subject: stated, description } = asRecord(stored.thought)
    // Older versions wrote this word for thoughts without a subject.
    const subject = stated === 'Thinking' ? '' : stated
    // The description wins over the content, and both fields of the event then carry the same
    // text.
    const content = asText(description) ?? event.content
    return [{ ...event, type: stored.type, content, thought: { subject: asText(subject) ?? '', description: content } }]
  })
}

/** Each call has a row of its own, so that a change writes no others. The row bears the event's id. */
export function toToolCallRow(messageId: string, { id, timestamp, sequence, toolCall }: AgentModeTurnEvent) {
  // Only for events of type tool_call: without a toolCall this throws. What remains in rest, such
  // as title, kind, status and diffs, is stored under its own name.
  const { toolId, toolName, toolArgs, output, error, ...rest } = toolCall!
  return {
    id,
    messageId,
    extras: {},
    calls: [{
      ...rest,
      toolCallId: toolId,
      toolName,
      toolUsed: toolName,
      args: toolArgs ?? null,
      output: { result: output ?? null },
      error: error ?? null,
      callTimestamp: timestamp,
      sequence,
    }],
  }
}

/** A turn that was cut off left calls open; nobody works on them any more. What a running one had written is no result. */
function statusOf(stored: unknown, hasError: boolean, hasResult: boolean): ACPToolCallInfo['status'] {
  // A stored 'completed' holds even beside an error. 'executing' with output becomes 'failed',
  // while a missing or 'pending' status with a result and no error becomes 'completed'.
  return stored === 'completed' || (stored !== 'failed' && stored !== 'executing' && !hasError && hasResult) ? 'completed' : 'failed'
}

/** Earlier versions stored what a call had changed as its result. */
function readChanges(result: unknown): ACPFileDiff[] | undefined {
  const entries = asList(result)
  const isChange = ({ path, diff }: Record<string, unknown>) => asText(path) !== undefined && asText(diff) !== undefined
  // The length is checked because every() is true for an empty list. One entry without a diff,
  // such as a search match with only a path, makes the whole list an ordinary result.
  return entries.length > 0 && entries.map(asRecord).every(isChange) ? entries as ACPFileDiff[] : undefined
}

/** The calls of one row. Older rows hold all calls of a turn, and some of their values beside them. */
export function readToolCallRow(
  { id, calls, extras, createdAt }: Pick<ConversationTextMessageToolCallsRow, 'id' | 'calls' | 'extras' | 'createdAt'>,
): AgentModeTurnEvent[] {
  // Matched to the calls by place, so unusable entries become empty records and are not filtered
  // out, which would shift the later ones.
  const older = asList(extras?.agentModeToolCalls).map(asRecord)
  const fallbackTime = parseDatabaseTimestamp(createdAt).getTime()
  return asList(calls).map(asRecord).flatMap((call, place): AgentModeTurnEvent[] => {
    const toolId = asText(call.toolCallId)
    if (!toolId)
      return []
    const beside = older[place] ?? {}
    const given = asRecord(call.output)
    // The whole output counts as the result only if it has no result key: { lines: 2 } is later
    // shown as '{"lines":2}', but { result: null } with nothing beside it means no output.
    const output = given.result ?? beside.result ?? ('result' in given ? undefined : call.output)
    const error = call.error ?? beside.error ?? undefined
    const toolName = asText(call.toolName) ?? 'tool'
    const diffs = Array.isArray(call.diffs) ? call.diffs as ACPFileDiff[] : undefined
    const changes = diffs ? undefined : readChanges(output)
    // The first call takes the row's id, which gives a call written by toToolCallRow its event id
    // back. Further calls of an older row get the place added, as in 'row-1', to stay distinct.
    return [{
      id: place === 0 ? id : `${id}-${place}`,
      type: 'tool_call',
      content: toolName,
      timestamp: asNumber(call.callTimestamp) ?? fallbackTime,
      sequence: asNumber(call.sequence) ?? asNumber(beside.sequence),
      toolCall: {
        toolId,
        toolName,
        title: asText(call.title),
        kind: asText(call.kind),
        toolArgs: call.args ?? beside.toolArgs,
        status: statusOf(call.status ?? beside.status, Boolean(error), output !== undefined && output !== null),
        diffs: diffs ?? changes,
        output: changes || output === undefined || output === null ? undefined : asText(output) ?? JSON.stringify(output),
        error,
      },
    }]
  })
}
