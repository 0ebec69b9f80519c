import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { NewMessage } from '#ui/data/conversations/messages.ts'
import type { AgentModeMessageData } from './turnEvents.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { deleteConversationTextMessages, saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { toPreciseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { createTurnCollector } from './collectTurnEvents.ts'
import { saveToolCalls } from './saveToolCalls.ts'
import { toStoredEvents, toToolCallRow } from './storedTurn.ts'

type HistoryMessage = NewMessage & { id: string }

interface AgentHistory { messages: HistoryMessage[], toolCalls: ReturnType<typeof toToolCallRow>[] }

/** What the program itself has put before a prompt. */
const OWN_CONTEXT = /^\u200B?\s*(?:<earlier_conversation>[\s\S]*?<\/earlier_conversation>\s*)?(?:<available_skills>[\s\S]*?<\/available_skills>\s*)?(?:Use the following user persona context[^\n]*\n<USER_PERSONA_CONTEXT>[\s\S]*?<\/USER_PERSONA_CONTEXT>\s*)?/

/** Agents tell an attachment as a piece of its own beside the prompt, in their own form. */
const OWN_ATTACHMENT = /^\s*(?:\[|<context ref=")?vorn:\/\/attachments\//

/** What the desktop process sends for a piece without text. */
const FILE = /^\[(?:Image|File)\]$/

const hasText = ({ content }: { content: string }) => !FILE.test(content) && content.replace(OWN_CONTEXT, '').trim() !== ''

/** Agents tell a prompt piece by piece. A file stands only for a prompt that has no text. */
function joinPrompts(updates: readonly ACPStreamUpdate[]): ACPStreamUpdate[] {
  const joined: ACPStreamUpdate[] = []
  for (const told of updates) {
    const update = told.type === 'user_message' && OWN_ATTACHMENT.test(told.content) ? { ...told, content: '[File]' } : told
    const last = joined.at(-1)
    if (update.type !== 'user_message' || last?.type !== 'user_message')
      joined.push(update)
    else if (!hasText(last))
      joined[joined.length - 1] = update
    else if (FILE.test(update.content))
      continue
    else if (last.messageId && last.messageId === update.messageId)
      joined[joined.length - 1] = { ...last, content: last.content + update.content }
    else
      joined.push(update)
  }
  return joined
}

/** An agent's own history as messages, one below the other. */
export function toHistory(
  updates: readonly ACPStreamUpdate[],
  chatSplitId: string,
  reply: Omit<AgentModeMessageData, 'messageType' | 'turnEvents'>,
): AgentHistory {
  const messages: HistoryMessage[] = []
  const toolCalls: AgentHistory['toolCalls'] = []
  // Agents do not tell when something was said; the order has to be kept.
  const begin = Date.now() - updates.length

  function add(message: Pick<NewMessage, 'role' | 'content'>, agentModeData: AgentModeMessageData): string {
    const id = generateId()
    messages.push({
      ...message,
      id,
      chatSplitId,
      branchParentId: messages.at(-1)?.id ?? null,
      createdAt: toPreciseDatabaseTimestamp(new Date(begin + messages.length)),
      extras: { agentModeData },
    })
    return id
  }

  function addReply(turn: readonly ACPStreamUpdate[]): void {
    const collector = createTurnCollector()
    collector.apply(turn)
    const events = collector.close(false)
    if (events.length === 0)
      return
    const id = add({ role: ASSISTANT_ROLE, content: null }, { ...reply, messageType: 'agent', turnEvents: toStoredEvents(events) })
    toolCalls.push(...collector.takeChangedCalls().map(event => toToolCallRow(id, event)))
  }

  let turn: ACPStreamUpdate[] = []
  for (const update of joinPrompts(updates)) {
    if (update.type !== 'user_message') {
      turn.push(update)
    }
    else if (update.content.trim()) {
      addReply(turn)
      turn = []
      // Some agents leave out the file for which the program's own words were sent.
      const text = hasText(update) ? update.content.replace(OWN_CONTEXT, '') : FILE.test(update.content) ? update.content : '[File]'
      add({ role: USER_ROLE, content: [{ type: 'text', text }] }, { messageType: 'user', agentId: reply.agentId })
    }
  }
  addReply(turn)
  return { messages, toolCalls }
}

/** Writes all of it or nothing. */
export async function saveHistory({ messages, toolCalls }: AgentHistory): Promise<void> {
  if (messages.length === 0)
    return
  try {
    await Result.orThrow(saveNewConversationTextMessages(messages))
    await Result.orThrow(saveToolCalls(toolCalls))
  }
  catch (error) {
    await deleteConversationTextMessages(messages.map(({ id }) => id))
    throw error
  }
}
