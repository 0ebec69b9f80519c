/*
 * Takes conversations out of the database first and then out of the tree on screen, so a failed
 * deletion or archiving leaves the tree as it was. Deletions stop replies that are still being
 * written before any row goes; archiving does not. The caller shares the state kept here: which
 * splits stream in which conversation, the list of archived conversations, and whether that list
 * is shown.
 */
import type { ConversationTextRow } from '../schema/schema.ts'
import type { ShownTree } from './shownTree.ts'
import { useEventBus } from '@vueuse/core'
import { and, eq, isNull } from 'drizzle-orm'
import { ref, shallowRef } from 'vue'
import { stopJobsWritingInto } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { Result } from '#ui/core/result.ts'
import { archiveConversationTexts, deleteConversationTexts } from '../conversations/conversationTexts.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTexts } from '../schema/schema.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { deleteLiveConversationsOfProject } from './projectRows.ts'

/** Deletes and archives conversations, and takes them out of the tree. */
export function useConversationRemoval({ findProject, removeConversationNodes }: ShownTree) {
  // Shallow, so a change is noticed only when the whole array is replaced.
  const archivedConversations = shallowRef<ConversationTextRow[]>([])
  const isArchiveShown = ref(false)
  const streamingSplitIds = ref<Record<string, string[]>>({})

  /** Stops replies whose conversations are about to be deleted: what they still write would be lost. */
  async function stopReplies(isStopped: (conversationId: string) => boolean): Promise<void> {
    // The predicate lets callers pick conversations by id or by their place in the tree.
    // Conversations with an empty list add nothing, and without any split no event is sent.
    // Background jobs are stopped separately below, even when nothing is streaming here.
    const growing = Object.keys(streamingSplitIds.value).filter(isStopped).flatMap(id => streamingSplitIds.value[id] ?? [])
    if (growing.length > 0)
      useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds: growing })
    await stopJobsWritingInto(isStopped)
  }

  async function deleteConversationNodes(ids: string[]): Promise<Result<ConversationTextRow[]>> {
    if (ids.length === 0)
      return Result.ok([])
    await stopReplies(id => ids.includes(id))
    const deleted = await deleteConversationTexts(ids)
    if (deleted.isOk)
      removeConversationNodes(ids)
    return deleted
  }

  async function deleteConversationNode(id: string): Promise<Result<ConversationTextRow[]>> {
    await stopReplies(other => other === id)
    const deleted = await deleteConversationTexts([id])
    if (deleted.isErr)
      return deleted
    // A deletion may succeed without returning a row. That counts as a failure here, while
    // deleteConversationNodes hands on the empty list.
    if (!deleted.value[0])
      return Result.err(new Error('Failed to delete conversation text'))
    // A row without a project belongs to the orphanage project.
    const project = findProject(deleted.value[0].projectId ?? DEFAULT_ORPHANAGE_PROJECT_ID)
    if (!project)
      return Result.err(new Error('Project node not found'))
    removeConversationNodes([id])
    return deleted
  }

  async function archiveConversationNodes(ids: string[]): Promise<Result<string[]>> {
    if (ids.length === 0)
      return Result.ok([])
    const archived = await archiveConversationTexts(ids, toDatabaseTimestamp(new Date()))
    if (archived.isErr)
      return Result.err(archived.error)
    // Goes by the rows that came back and not by the ids asked for.
    removeConversationNodes(archived.value.map(({ id }) => id))
    if (isArchiveShown.value) {
      // Taken out first, so that a conversation already listed does not appear twice.
      const others = archivedConversations.value.filter(({ id }) => !ids.includes(id))
      // Vapor conversations are archived and their ids returned, but the list leaves them out. The
      // latest archived comes first, and a row without a time goes last.
      archivedConversations.value = [...archived.value.filter(({ type }) => type !== CONVERSATION_TEXT_TYPE_VAPOR), ...others]
        .sort((a, b) => (b.archivedAt ?? '').localeCompare(a.archivedAt ?? ''))
    }
    return Result.ok(archived.value.map(({ id }) => id))
  }

  const liveConversationIdsOf = async (projectId: string) => {
    const { id, archivedAt } = schemaConversationTexts
    // Archived conversations are left out, so archiving a whole project does not give them a new
    // time.
    const rows = await getWorkspaceDb().select({ id }).from(schemaConversationTexts).where(
      and(eq(schemaConversationTexts.projectId, projectId), isNull(archivedAt)),
    )
    return rows.map(row => row.id)
  }

  /** The project's own conversations; those of its child projects stay. */
  async function deleteAllConversationsUnderProject(projectId: string) {
    const node = findProject(projectId)
    if (!node)
      return { deletedCount: 0, activeConversationRemoved: false }
    // Compares the direct children alone, which leaves replies in child projects running.
    await stopReplies(id => node.children.some(({ key }) => key === id))
    const ids = (await deleteLiveConversationsOfProject(projectId)).map(({ id }) => id)
    removeConversationNodes(ids)
    return { deletedCount: ids.length, activeConversationRemoved: ids.includes(openConversationId.value ?? '') }
  }

  return {
    archivedConversations,
    isArchiveShown,
    streamingSplitIds,
    /** While the list has entries, the tree shows the conversation as streaming. */
    setConversationStreamingSplitIds: (id: string, splitIds: string[]) => {
      // Replaces the former list. An empty one leaves stopReplies nothing to send for this
      // conversation.
      streamingSplitIds.value[id] = splitIds
    },
    stopReplies,
    forceStopConversationStreaming: (_conversationId: string, splitIds: string[]) => useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds }),
    deleteConversationNode,
    deleteConversationNodes,
    archiveConversationNodes,
    archiveAllConversationsUnderProject: async (projectId: string) => archiveConversationNodes(await liveConversationIdsOf(projectId)),
    deleteAllConversationsUnderProject,
  }
}
