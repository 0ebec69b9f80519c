/*
 * Converts one old session with its chats and messages into a bundle of rows with new ids; the
 * caller writes it. For each chat toConversationBundle calls addMessages and then adds the split,
 * and both append to the same bundle. Old ids serve only as keys to the new ones, so a reference
 * that leads nowhere is dropped instead of copied. The messages must come oldest first, since
 * their order decides the parents in chats without branches, the order of the splits and the dates
 * that are filled in.
 */
import type { ConversationBundle } from '#ui/data/exchange/conversationBundle.ts'
import type { ResponseMetrics } from '#ui/data/schema/messageRecords.ts'
import type { AttachmentRow, ConversationTextChatSplitRow, ConversationTextMessageRow, ConversationTextProjectRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { OldRow } from './oldDatabase.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { parseWorkspaceJsonColumn } from '#ui/data/database/parseWorkspaceJsonColumn.ts'
import { emptyBundle } from '#ui/data/exchange/conversationBundle.ts'
import { toDatabaseTimestamp, toPreciseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { dateOf, modelIdOf, numberOf, recordOf, recordsOf, textOf } from './oldValues.ts'

/**
 * All of one session: messages holds those of all its chats together, told apart by chat_id.
 */
export interface OldConversation {
  session: OldRow<'sessions'>
  chats: OldRow<'chats'>[]
  /** The oldest first. */
  messages: OldRow<'messages'>[]
}

interface Place {
  project: ConversationTextProjectRow
  /**
   * Comes from outside because it remembers files across conversations.
   */
  attachmentsOf: (value: unknown) => AttachmentRow[]
}

const NANOSECONDS = 1e9

/**
 * An empty record gives null instead of metrics full of zeros. The time to the first token is
 * divided by 1000, so 850 becomes 0.85 seconds. The speed is tokens per nanosecond times 1e9: 120
 * tokens in 4e9 give 30 per second.
 */
function metricsOf(value: unknown): ResponseMetrics | null {
  const { options, eval_count: tokens, prompt_eval_count: promptTokens, time_to_first_token: firstToken, eval_duration: duration } = recordOf(value)
  if (Object.keys(recordOf(value)).length === 0)
    return null
  return {
    modelParams: recordOf(options),
    completionTokens: numberOf(tokens),
    promptTokens: numberOf(promptTokens),
    timeToFirstResponseInSec: numberOf(firstToken) / 1000,
    // Without a duration the speed is unknown.
    tokensPerSec: numberOf(duration) > 0 ? numberOf(tokens) / numberOf(duration) * NANOSECONDS : 0,
  }
}

function sourceOf(old: Record<string, unknown>): RTDSource {
  return {
    id: textOf(old.id),
    title: textOf(old.title),
    favicon: textOf(old.favicon),
    domain: textOf(old.domain),
    snippet: textOf(old.snippet),
    siteName: textOf(old.site_name),
    url: textOf(old.link),
    displayedLink: textOf(old.displayed_link),
    isSelected: true,
  }
}

/**
 * Each message with the one that it answers, a parent before its children. What names a parent that is gone
 * begins a branch of its own. Before there were branches no message named one: they were said one after the other,
 * up to the last answer without a parent, also where the chat went on later.
 */
function inTreeOrder(messages: OldRow<'messages'>[]): { message: OldRow<'messages'>, parentId?: string }[] {
  const keyOf = ({ id }: OldRow<'messages'>) => textOf(id)
  const hasBranches = messages.some(({ branch_parent_id: parent }) => parent)
  // With u1, a1, u2, a2 without parents and then u3 naming a2, this is 3, so the first four are
  // chained one to the next. A later user message without a parent lies beyond it and begins a
  // branch. If no such answer exists it is -1, and nothing is chained.
  const lastPlain = hasBranches ? messages.findLastIndex(({ branch_parent_id: parent, role }) => !parent && role !== 'user') : messages.length
  const above = new Map(messages.slice(0, lastPlain + 1).map((message, index) => [message, messages[index - 1]]))
  // A parent that the message names goes before its predecessor. The empty object stands for no
  // predecessor, since keyOf reads only the id.
  const parentIdOf = (message: OldRow<'messages'>) => message.branch_parent_id ? textOf(message.branch_parent_id) : keyOf(above.get(message) ?? {})

  const byId = new Map(messages.map(message => [keyOf(message), message]))
  const placed = new Map<string, { message: OldRow<'messages'>, parentId?: string }>()
  for (const message of messages) {
    // Climbs from the message to its ancestors until one is placed, missing or already in this
    // chain. Without the last check, messages that name each other as parents would keep the loop
    // going forever.
    const chain = new Set<typeof message>()
    for (let next: typeof message | undefined = message; next && !placed.has(keyOf(next)) && !chain.has(next); next = byId.get(parentIdOf(next)))
      chain.add(next)
    // Reversed, so that the topmost is placed first: for C under B under A the chain C, B, A is
    // placed as A, B, C. A parent that is not placed by now is gone or part of a circle, and the
    // message becomes a root.
    for (const next of [...chain].reverse()) {
      const parentId = parentIdOf(next)
      placed.set(keyOf(next), { message: next, parentId: placed.has(parentId) ? parentId : undefined })
    }
  }
  return [...placed.values()]
}

function addMessages(bundle: ConversationBundle, chatSplitId: string, old: OldRow<'messages'>[], begin: Date, attachmentsOf: Place['attachmentsOf']): void {
  // Given in the order of time, so that branches keep theirs.
  const ids = new Map(old.map(({ id }) => [textOf(id), generateId()]))
  // A message without a readable date takes that of the one handled before it, and the first takes
  // the start of the conversation.
  let date = begin
  for (const { message, parentId } of inTreeOrder(old)) {
    date = dateOf(message.created_at) ?? date
    const attachments = attachmentsOf(message.attachments)
    const sources = recordsOf(message.real_time_data_sources).map(sourceOf)
    // Sources get a row of their own, to which the message points; without sources there is
    // neither row nor id.
    const rtdId = sources.length > 0 ? generateId() : null
    const { previous, current } = recordOf(message.prompt_response_metrics)
    if (rtdId)
      bundle.realTimeData.push({ id: rtdId, provider: 'legacy', synthesizedQuery: null, sources, extras: null })
    bundle.attachments.push(...attachments)
    // Any role but 'user' becomes 'assistant', an empty text gives an empty content list, and a
    // root has null as its parent.
    bundle.messages.push({
      id: ids.get(textOf(message.id))!,
      chatSplitId,
      branchParentId: ids.get(parentId ?? '') ?? null,
      role: message.role === 'user' ? 'user' : 'assistant',
      content: textOf(message.text) ? [{ type: 'text', text: textOf(message.text) }] : [],
      modelInfo: { id: modelIdOf(message.model_name), providerId: '' },
      attachments: attachments.length > 0 ? attachments.map(({ id }) => ({ id, isSelected: true })) : null,
      responseMetricsInfo: previous || current ? { previous: metricsOf(previous), current: metricsOf(current) } : null,
      rtdId,
      createdAt: toPreciseDatabaseTimestamp(date),
      updatedAt: toDatabaseTimestamp(date),
    } as ConversationTextMessageRow)
  }
}

/**
 * Keeps one row for each id, at the place of its first mention.
 */
const withoutRepeats = <T extends { id: string }>(rows: T[]): T[] => [...new Map(rows.map(row => [row.id, row])).values()]

/** The same conversation as rows of today, with the dates that it had. */
export function toConversationBundle({ session, chats, messages }: OldConversation, { project, attachmentsOf }: Place): ConversationBundle {
  // Without a date of its own the session begins with the first message that has one, or else now.
  const begin = dateOf(session.created_at) ?? messages.map(message => dateOf(message.created_at)).find(Boolean) ?? new Date()
  // Starting from begin keeps the last activity from lying before the start. Messages without a
  // date count as 0 and change nothing.
  const latest = messages.reduce((latest, message) => Math.max(latest, dateOf(message.created_at)?.getTime() ?? 0), begin.getTime())
  const splitIds = new Map(chats.map(({ id }) => [textOf(id), generateId()]))
  const order = parseWorkspaceJsonColumn(session.splits_order)
  // Ids in splits_order without a chat are dropped: b, x, a with only the chats a and b gives the
  // new ids of b and a. If the column holds no array, the chats stay in the order in which they
  // were read.
  const bundle = emptyBundle({
    id: generateId(),
    title: textOf(session.title).trim() || t('conversation.untitled'),
    type: null,
    projectId: project.id,
    chatSplitsOrder: Array.isArray(order) ? order.flatMap(id => splitIds.get(textOf(id)) ?? []) : [...splitIds.values()],
    createdAt: toDatabaseTimestamp(begin),
    lastActivityAt: toDatabaseTimestamp(new Date(latest)),
  } as ConversationTextRow)

  // A chat begins with its project's prompt and then keeps its own.
  const systemPrompt = project.systemPrompt && { text: project.systemPrompt.text }
  // Grouping keeps the order within each chat, so addMessages still gets the oldest first.
  const byChat = Map.groupBy(messages, ({ chat_id: chatId }) => textOf(chatId))
  // A chat without messages gives -1 and is handled first. Chats whose last messages stand at 7
  // and 4 are handled as 4, then 7.
  const lastOf = (chatId: string) => messages.findLastIndex(({ chat_id: id }) => textOf(id) === chatId)
  // The message that is written last tells when the conversation was last used.
  for (const [chatId, id] of [...splitIds].sort(([a], [b]) => lastOf(a) - lastOf(b))) {
    // Marks where this chat's attachments begin in the shared list, so that the split names only
    // what addMessages appended for it.
    const before = bundle.attachments.length
    addMessages(bundle, id, byChat.get(chatId) ?? [], begin, attachmentsOf)
    const attachments = withoutRepeats(bundle.attachments.slice(before)).map(({ id }) => ({ id, isSelected: true }))
    bundle.splits.push(
      {
        id,
        conversationId: bundle.conversation.id,
        systemPrompt,
        attachments: attachments.length > 0 ? attachments : null,
        createdAt: toDatabaseTimestamp(begin),
      } as ConversationTextChatSplitRow,
    )
  }
  // A file named in two chats is in the list twice by now. Both splits keep their reference, while
  // the row itself is given once.
  return { ...bundle, attachments: withoutRepeats(bundle.attachments) }
}
