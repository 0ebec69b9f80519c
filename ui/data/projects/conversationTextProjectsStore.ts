import type { ConversationTextProjectRow, ConversationTextRow } from '../schema/schema.ts'
import type { NewProject } from './projectRows.ts'
import type { ConversationNode, ConversationTreeNode, ProjectNode } from './projectTree.ts'
import { useEventBus } from '@vueuse/core'
import { and, eq, isNull } from 'drizzle-orm'
import { defineStore } from 'pinia'
import { ref, shallowRef, watch } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { stopJobsWritingInto } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { changeTreeNode, collectTreeLineage, findTreeNode, isTreeNodeBelow } from '#ui/core/treeNodes.ts'
import { fetchChatSplitsOfConversation, updateConversationTextChatSplit } from '../conversations/chatSplits.ts'
import { archiveConversationTexts, deleteConversationTexts, fetchConversationTextById, updateConversationText } from '../conversations/conversationTexts.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTexts } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { useSettingsStore } from '../settings/settingsStore.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { inheritOptions, isInherited } from './inheritedOptions.ts'
import { createConversationTextProject, deleteLiveConversationsOfProject, deleteProjectSubtree, fetchConversationTextProject, updateProjectRow } from './projectRows.ts'
import { conversationNode, fetchConversationTextProjectsTree, isRootProject, projectNode, withConversation } from './projectTree.ts'

/** The tree of projects and conversations, in the database and on screen alike. */
export const useConversationTextProjectsStore = defineStore('conversationTextProjectsStore', () => {
  const settings = useSettingsStore()
  /** Thousands of nodes, so nothing watches them one by one: a change makes new ones along its path. */
  const treeData = shallowRef<ConversationTreeNode[]>([])
  const expandedKeys = ref<Record<string, boolean>>({})
  const defaultProjectId = ref<string | null>(null)
  const archivedConversations = shallowRef<ConversationTextRow[]>([])
  const isArchiveShown = ref(false)
  const revealRequest = ref<{ conversationId: string, requestId: number }>()
  const streamingSplitIds = ref<Record<string, string[]>>({})
  const isLoaded = ref(false)

  const findProject = (id: string) => findTreeNode(id, treeData.value, 'project') as ProjectNode | undefined
  const findConversation = (id: string) => findTreeNode(id, treeData.value, 'conversation') as ConversationNode | undefined

  function changeProject(id: string, change: (node: ProjectNode) => ProjectNode): void {
    treeData.value = changeTreeNode(id, treeData.value, node => change(node as ProjectNode))
  }

  async function forceLoadProjects(): Promise<void> {
    const projects = await fetchConversationTextProjectsTree()
    treeData.value = projects.map(projectNode)
    for (const { id, isExpanded } of allProjects(projects)) {
      if (isExpanded)
        expandedKeys.value[id] = true
    }
    defaultProjectId.value = await settings.findSetting<string | null>(SETTINGS_KEYS.DEFAULTS.PROJECT_ID, null)
    // Whatever has changed the projects may also have archived conversations, so the archive is read anew when it is shown again.
    if (isLoaded.value)
      isArchiveShown.value = false
    isLoaded.value = true
  }

  /** At the start several callers ask at once, and there may be thousands of conversations. */
  const loadOnce = shareRun(forceLoadProjects)
  async function ensureLoaded(): Promise<void> {
    if (!isLoaded.value)
      await loadOnce()
  }

  async function insertConversationTextProjectInProjectTree(project: ConversationTextProjectRow): Promise<void> {
    logDebug('conversationTextProjectsStore: insertConversationTextProjectInProjectTree', project.name)
    const node = projectNode({ ...project, childrenProjects: [], conversations: [] })
    if (isRootProject(project)) {
      treeData.value = [node, ...treeData.value]
      expandedKeys.value[project.id] = true
      return
    }
    if (!findProject(project.projectParentId!))
      return logError('Parent project node not found')
    changeProject(project.projectParentId!, parent => ({ ...parent, children: [node, ...parent.children], leaf: false }))
  }

  /** Adds a project that was made elsewhere, such as "Misc", which is made when something needs it. */
  async function showStoredProject(id: string): Promise<ProjectNode | undefined> {
    const stored = (await fetchConversationTextProject(id)).unwrap(row => row, () => undefined)
    if (stored && !findProject(id))
      await insertConversationTextProjectInProjectTree(stored)
    return findProject(id)
  }

  async function insertConversationTextInProjectTree(conversation: ConversationTextRow): Promise<void> {
    logDebug('conversationTextProjectsStore: insertConversationTextInProjectTree')
    if (conversation.type === CONVERSATION_TEXT_TYPE_VAPOR)
      return
    const projectId = conversation.projectId ?? DEFAULT_ORPHANAGE_PROJECT_ID
    const project = findProject(projectId) ?? await showStoredProject(projectId)
    if (!project)
      return logError('Project node not found')
    const others = project.children.filter(({ key, type }) => key !== conversation.id || type !== 'conversation')
    changeProject(project.key, node => ({ ...node, children: withConversation(others, conversation), leaf: false }))
    if (others.length === project.children.length)
      useEventBus(BUS_MESSAGES.CONVERSATION_ADDED).emit({ projectId: project.key, conversationId: conversation.id })
  }

  /** Opens the projects above a conversation and asks the tree to scroll to it. */
  async function revealConversationNode(conversationId: string): Promise<boolean> {
    await ensureLoaded()
    if (!findConversation(conversationId))
      return false
    const closed = collectTreeLineage(conversationId, treeData.value, false).map(({ key }) => key).filter(key => !expandedKeys.value[key])
    closed.forEach(key => expandedKeys.value[key] = true)
    // Stored so that the tree looks the same next time. Failures are ignored.
    await Promise.all(closed.map(key => updateProjectRow(key, { isExpanded: true })))
    revealRequest.value = { conversationId, requestId: (revealRequest.value?.requestId ?? 0) + 1 }
    return true
  }

  async function saveConversationTextProject(project: NewProject): Promise<Result<ConversationTextProjectRow>> {
    const saved = await createConversationTextProject(project)
    if (saved.isOk)
      await insertConversationTextProjectInProjectTree(saved.value)
    return saved
  }

  function showChangedProject(row: ConversationTextProjectRow): void {
    const name = folderName(row)
    changeProject(row.id, node => ({ ...node, label: name, data: { ...node.data, ...row, name } }))
  }

  // "Misc" has a name in each language.
  watch(i18n.global.locale, async () => {
    const misc = isLoaded.value ? (await fetchConversationTextProject(DEFAULT_ORPHANAGE_PROJECT_ID)).unwrap(row => row, () => undefined) : undefined
    if (misc)
      showChangedProject(misc)
  })

  async function updateConversationTextProject(id: string, { name, ...changes }: Partial<NewProject>): Promise<Result<ConversationTextProjectRow>> {
    // What "Misc" is called in this language stays out of its row.
    const updated = await updateProjectRow(id, name === findProject(id)?.label ? changes : { ...changes, name })
    if (updated.isOk)
      showChangedProject(updated.value)
    return updated
  }

  async function setDefaultProjectForNewConversations(id: string | null): Promise<void> {
    defaultProjectId.value = id
    await settings.setSetting(SETTINGS_KEYS.DEFAULTS.PROJECT_ID, id, false)
  }

  /** Stops replies whose conversations are about to be deleted: what they still write would be lost. */
  async function stopReplies(isStopped: (conversationId: string) => boolean): Promise<void> {
    const growing = Object.keys(streamingSplitIds.value).filter(isStopped).flatMap(id => streamingSplitIds.value[id] ?? [])
    if (growing.length > 0)
      useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds: growing })
    await stopJobsWritingInto(isStopped)
  }

  /** Tells of all projects at once: the open conversation may lie below them, and a new conversation is in no tree yet. */
  const tellOfProjects = () => useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({})

  /** Answers whether the open conversation was deleted with the project. */
  async function deleteProjectNode(id: string): Promise<boolean> {
    if (defaultProjectId.value === id)
      await setDefaultProjectForNewConversations(null)
    await stopReplies(conversationId => isTreeNodeBelow(conversationId, id, treeData.value))
    await deleteProjectSubtree(id)
    const wasOpenInside = openConversationId.value !== undefined && isTreeNodeBelow(openConversationId.value, id, treeData.value)
    await forceLoadProjects()
    tellOfProjects()
    return wasOpenInside
  }

  function removeConversationNodes(ids: readonly string[]): void {
    const removeBelow = (nodes: ConversationTreeNode[]): ConversationTreeNode[] => nodes
      .filter(({ key, type }) => type !== 'conversation' || !ids.includes(key))
      .map((node) => {
        const children = removeBelow(node.children)
        return { ...node, children, leaf: children.length === 0 } as ConversationTreeNode
      })
    treeData.value = removeBelow(treeData.value)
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
    if (!deleted.value[0])
      return Result.err(new Error('Failed to delete conversation text'))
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
    removeConversationNodes(archived.value.map(({ id }) => id))
    if (isArchiveShown.value) {
      const others = archivedConversations.value.filter(({ id }) => !ids.includes(id))
      archivedConversations.value = [...archived.value.filter(({ type }) => type !== CONVERSATION_TEXT_TYPE_VAPOR), ...others]
        .sort((a, b) => (b.archivedAt ?? '').localeCompare(a.archivedAt ?? ''))
    }
    return Result.ok(archived.value.map(({ id }) => id))
  }

  const liveConversationIdsOf = async (projectId: string) => {
    const { id, archivedAt } = schemaConversationTexts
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
    await stopReplies(id => node.children.some(({ key }) => key === id))
    const ids = (await deleteLiveConversationsOfProject(projectId)).map(({ id }) => id)
    removeConversationNodes(ids)
    return { deletedCount: ids.length, activeConversationRemoved: ids.includes(openConversationId.value ?? '') }
  }

  async function moveProjectNode(id: string, targetId: string | null): Promise<Result<void>> {
    if (id === targetId)
      return Result.err(new Error('Cannot move a project into itself'))
    if (!findProject(id) || (targetId && !findProject(targetId)))
      return Result.err(new Error('Project or target not found'))
    if (targetId && isTreeNodeBelow(targetId, id, treeData.value))
      return Result.err(new Error('Cannot move a project into its own descendant'))
    const moved = await updateProjectRow(id, { projectParentId: targetId })
    if (moved.isOk) {
      await forceLoadProjects()
      tellOfProjects()
    }
    return moved.map(() => undefined)
  }

  async function collectInheritedOptions(projectId: string) {
    await ensureLoaded()
    return inheritOptions(collectTreeLineage(projectId, treeData.value).map(({ data }) => data as ConversationTextProjectRow))
  }

  async function moveConversationToProject(conversationId: string, projectId: string): Promise<Result<ConversationTextRow>> {
    const stored = (await fetchConversationTextById(conversationId)).unwrap(row => row, () => undefined)
    const [before, now] = await Promise.all([stored?.projectId ?? '', projectId].map(collectInheritedOptions))
    const moved = await updateConversationText(conversationId, { projectId })
    if (moved.isOk) {
      for (const { id, systemPrompt } of await fetchChatSplitsOfConversation(conversationId, ['id', 'systemPrompt'])) {
        if (isInherited(systemPrompt, before!.inheritedSystemPrompt))
          await updateConversationTextChatSplit(id, { systemPrompt: now!.inheritedSystemPrompt })
      }
      removeConversationNodes([conversationId])
      await insertConversationTextInProjectTree(moved.value)
      useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({ projectId, conversationId })
    }
    return moved
  }

  /** The project that a new conversation goes to: the given one, the chosen default, or "Misc", which is made with the first conversation in it. */
  async function resolveProjectIdForNewConversation({ activeProjectId }: { activeProjectId?: string | null } = {}): Promise<string> {
    await ensureLoaded()
    return [activeProjectId, defaultProjectId.value].find(id => id && findProject(id)) ?? DEFAULT_ORPHANAGE_PROJECT_ID
  }

  function changeConversationNode(id: string, changes: Partial<ConversationTextRow>): void {
    treeData.value = changeTreeNode(id, treeData.value, node => conversationNode({ ...(node as ConversationNode).data, ...changes }))
  }

  useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(({ conversationId, lastActivityAt }) => {
    const shown = findConversation(conversationId)
    if (shown && lastActivityAt && shown.data.lastActivityAt !== lastActivityAt)
      changeConversationNode(conversationId, { lastActivityAt })
  })

  return {
    treeData,
    expandedKeys,
    defaultProjectId,
    archivedConversations,
    isArchiveShown,
    revealRequest,
    streamingSplitIds,
    isLoaded,
    ensureLoaded,
    forceLoadProjects,
    insertConversationTextProjectInProjectTree,
    insertConversationTextInProjectTree,
    revealConversationNode,
    saveConversationTextProject,
    updateConversationTextProject,
    deleteProjectNode,
    deleteConversationNode,
    deleteConversationNodes,
    removeConversationNodes,
    archiveConversationNodes,
    archiveAllConversationsUnderProject: async (projectId: string) => archiveConversationNodes(await liveConversationIdsOf(projectId)),
    deleteAllConversationsUnderProject,
    collectInheritedOptions,
    moveProjectNode,
    promoteProjectToRoot: (projectId: string) => moveProjectNode(projectId, null),
    moveConversationToProject,
    convertConversationText: async (id: string, type: 'forgeCanvas' | null) => {
      const converted = await updateConversationText(id, { type })
      if (converted.isOk)
        changeConversationNode(id, { type })
      return converted
    },
    setDefaultProjectForNewConversations,
    clearDefaultProjectForNewConversations: () => setDefaultProjectForNewConversations(null),
    resolveProjectIdForNewConversation,
    updateConversationNodeBookmarkedStatus: (id: string, isBookmarked: boolean) =>
      changeConversationNode(id, { extras: { ...findConversation(id)?.data.extras, isBookmarked } }),
    updateConversationTextNodeTitle(id: string, title: string): void {
      changeConversationNode(id, { title })
      archivedConversations.value = archivedConversations.value.map(row => row.id === id ? { ...row, title } : row)
    },
    /** While the list has entries, the tree shows the conversation as streaming. */
    setConversationStreamingSplitIds: (id: string, splitIds: string[]) => {
      streamingSplitIds.value[id] = splitIds
    },
    stopReplies,
    forceStopConversationStreaming: (_conversationId: string, splitIds: string[]) => useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds }),
  }
})

function allProjects(projects: readonly ProjectNode['data'][]): ProjectNode['data'][] {
  return projects.flatMap(project => [project, ...allProjects(project.childrenProjects)])
}
