/*
 * Makes conversations usable as sources of a knowledge stack: it lists them by project, counts
 * their messages and writes one out as Markdown. The listing reads projects and conversations in
 * one go and builds the tree in memory, where names, paths and lineages are added. The export
 * reads a single conversation with its chats and also returns its last activity and the order of
 * its chats, with which a caller can tell later whether it has changed.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import { and, count, eq, inArray, isNull, sql } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { fetchChatSplitsWithMessagesByConversationId, inSplitOrder } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { isNotVapor } from '#ui/data/projects/projectTree.ts'
import { schemaConversationTextChatSplits as chatSplits, schemaConversationTextMessages as messages, schemaConversationTextProjects, schemaConversationTexts } from '#ui/data/schema/schema.ts'

/**
 * The path names all projects from the top down, and the count covers the project's own
 * conversations without those of projects below it.
 */
export interface ProjectOption { id: string, name: string, path: string, conversationCount: number }
export interface ConversationOption {
  id: string
  title: string
  projectId: string
  projectName: string
  projectPath: string
  /** The ids of its project and of all projects above. */
  projectLineage: string[]
  /**
   * Null sorts behind every conversation that has a time.
   */
  lastActivityAt: string | null
  chatSplitsOrder: string[] | null
  isArchived: boolean
}

/** All projects, each below its parent, and all conversations that are kept, the latest first. */
export function listConversationSourceOptions(
  { withArchived = false } = {},
): Promise<Result<{ projects: ProjectOption[], conversations: ConversationOption[] }>> {
  // Failures of either query, and of the work on the rows, end up in the Result.
  return Result.from(async () => {
    const db = getWorkspaceDb()
    const { id, title, projectId, lastActivityAt, chatSplitsOrder, archivedAt } = schemaConversationTexts
    // Reads few columns, since followed projects ask for them whenever somebody has written something.
    const conversationQuery = db.select({ id, title, projectId, lastActivityAt, chatSplitsOrder, archivedAt }).from(schemaConversationTexts).where(
      and(isNotVapor, withArchived ? undefined : isNull(archivedAt)),
    )
    // Neither query depends on the other, so they run side by side.
    const [storedProjects, conversationRows] = await Promise.all([db.select().from(schemaConversationTextProjects), conversationQuery])
    // Names are settled before the walk, since each one also becomes part of the paths of all
    // projects below.
    const projectRows = storedProjects.map(row => ({ ...row, name: folderName(row) }))
    const conversationsOf = Map.groupBy(conversationRows, ({ projectId }) => projectId)
    const known = new Set(projectRows.map(({ id }) => id))
    // A project whose parent is not among the rows moves to the top level. Otherwise the walk
    // would not reach it, and it would be missing from the options together with everything below
    // it.
    const childrenOf = Map.groupBy(projectRows, ({ projectParentId }) => projectParentId && known.has(projectParentId) ? projectParentId : null)
    const projects: ProjectOption[] = []
    const conversations: ConversationOption[] = []

    // Goes down the tree depth first, so each parent stands directly before its descendants.
    // Conversations are picked up through their project and take over its path and lineage.
    function walk(parentId: string | null, above: ConversationTextProjectRow[]): void {
      for (const project of childrenOf.get(parentId) ?? [] as ConversationTextProjectRow[]) {
        const { id, name } = project
        // Makes a new list for each project, so that neighbours do not end up in each other's
        // lineage. For 'Drafts' below 'Work' the path becomes 'Work / Drafts'.
        const lineage = [...above, project]
        const path = lineage.map(({ name }) => name).join(' / ')
        const projectLineage = lineage.map(({ id }) => id)
        const own = conversationsOf.get(id) ?? []
        projects.push({ id, name, path, conversationCount: own.length })
        conversations.push(
          ...own.map(({ id: conversationId, title, lastActivityAt, chatSplitsOrder, archivedAt }) => ({
            id: conversationId,
            title: title || t('conversation.untitled'),
            projectId: id,
            projectName: name,
            projectPath: path,
            projectLineage,
            lastActivityAt,
            chatSplitsOrder,
            isArchived: archivedAt !== null,
          })),
        )
        walk(id, lineage)
      }
    }
    // Starts with null, the key under which projects without a known parent were grouped.
    walk(null, [])
    // Projects keep the order of the walk, while conversations are sorted across all projects. The
    // comparison gives 1 when the first time is the earlier one, which puts later times in front.
    // Equal times give 0 and stay in the order of the walk, as the sort is stable.
    return {
      projects,
      conversations: conversations.toSorted(({ lastActivityAt: one }, { lastActivityAt: other }) =>
        Number((one ?? '') < (other ?? '')) - Number((one ?? '') > (other ?? '')),
      ),
    }
  })
}

export async function findProjectName(projectId: string | null): Promise<string | undefined> {
  const { id, name } = schemaConversationTextProjects
  // Without an id no query is made. That case and an id that matches no row both end in undefined.
  const [project] = projectId ? await getWorkspaceDb().select({ id, name }).from(schemaConversationTextProjects).where(eq(id, projectId)) : []
  return project && folderName(project)
}

/** How many messages each of these conversations holds. */
export async function countMessages(conversationIds: string[]): Promise<(conversationId: string) => number> {
  // All ids travel as one JSON parameter that SQLite unpacks again, so a long list does not run
  // into the limit on bound parameters.
  const wanted = sql`(SELECT value FROM json_each(${JSON.stringify(conversationIds)}))`
  const { conversationId } = chatSplits
  // Messages belong to chats and chats to conversations, hence the join. A conversation without
  // messages yields no row.
  const rows = await getWorkspaceDb()
    .select({ conversationId, total: count() })
    .from(chatSplits)
    .innerJoin(messages, eq(messages.chatSplitId, chatSplits.id))
    .where(inArray(conversationId, wanted))
    .groupBy(conversationId)
  const totals = new Map(rows.map(row => [row.conversationId, row.total]))
  // Fills in the 0 for conversations that gave no row, and also for ids that were not asked about.
  return id => totals.get(id) ?? 0
}

/**
 * Messages with these visibilities are left out of the export.
 */
const HIDDEN = ['hidden', 'isolatedContextHidden']

/** Tells whether the order of the chats has changed. */
export const hashOfSplitOrder = (order: readonly string[] | null): string => (order ?? []).join(',')

/** One conversation with all its chats, as a stack reads it. */
export async function exportConversationAsMarkdown(
  conversationId: string,
  branchMode = 'all',
): Promise<{ content: string, lastActivityAt: string | null, chatSplitsOrderHash: string }> {
  // A read that fails and a conversation that is gone are separate cases; the second gets a
  // translated message.
  const conversation = (await fetchConversationTextById(conversationId)).unwrap()
  if (!conversation)
    throw new Error(t('knowledgeStack.problems.conversationGone'))
  // Other modes are only logged: the export takes in all chats whatever was asked for.
  if (branchMode !== 'all')
    logDebug('[ks2] branch mode fallback to all', { conversationId, branchMode })
  // The saved order decides which chat becomes 'Split 1', so a new order changes the text even
  // when no message did.
  const splits = inSplitOrder(await fetchChatSplitsWithMessagesByConversationId(conversationId), conversation.chatSplitsOrder)
  const lines = [`# Conversation: ${conversation.title?.trim() || 'Untitled Conversation'}`]
  for (const [index, { systemPrompt, messages }] of splits.entries()) {
    lines.push('', `## Split ${index + 1}`)
    const instructions = systemPrompt?.text?.trim()
    if (instructions)
      lines.push('', 'System Prompt:', instructions)
    for (const message of messages) {
      const { role, visibility } = message
      // A hidden message becomes an empty text and is dropped by the same check as a blank one, so
      // neither leaves a heading behind.
      const text = HIDDEN.includes(visibility ?? '') ? '' : textOfMessage(message).trim()
      if (text)
        lines.push('', role === 'assistant' ? 'Assistant:' : 'User:', text)
    }
  }
  // The hash joins the ids, so ['a', 'b'] gives 'a,b', and a missing order gives the same as an
  // empty one. It comes from the same row that ordered the text above, so the two belong together.
  return { content: lines.join('\n').trim(), lastActivityAt: conversation.lastActivityAt, chatSplitsOrderHash: hashOfSplitOrder(conversation.chatSplitsOrder) }
}
