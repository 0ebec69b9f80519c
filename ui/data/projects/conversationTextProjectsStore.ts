/*
 * Holds the tree of projects and conversations and changes it after the database has accepted a
 * write. Small changes adjust single nodes, whereas moving or deleting a project reads the whole
 * tree anew. The removal functions work on the same tree object, so both see the same nodes.
 * Callers that need the tree wait for ensureLoaded, which shares one first load between them.
 * Changes that affect what a conversation inherits are also told over the event bus, after the
 * tree has been brought up to date.
 */
import type { ConversationTextProjectRow, ConversationTextRow } from '../schema/schema.ts'
import type { NewProject } from './projectRows.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { collectTreeLineage, isTreeNodeBelow } from '#ui/core/treeNodes.ts'
import { fetchChatSplitsOfConversation, updateConversationTextChatSplit } from '../conversations/chatSplits.ts'
import { fetchConversationTextById, updateConversationText } from '../conversations/conversationTexts.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { SPLIT_CHOICES } from '../schema/splitChoices.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { useSettingsStore } from '../settings/settingsStore.ts'
import { useConversationRemoval } from './conversationRemoval.ts'
import { inheritOptions, isInherited } from './inheritedOptions.ts'
import { createConversationTextProject, deleteProjectSubtree, fetchConversationTextProject, updateProjectRow } from './projectRows.ts'
import { fetchConversationTextProjectsTree } from './projectTree.ts'
import { createShownTree } from './shownTree.ts'

/** The tree of projects and conversations, in the database and on screen alike. */
export const useConversationTextProjectsStore = defineStore('conversationTextProjectsStore', () => {
  const settings = useSettingsStore()
  const tree = createShownTree()
  const { treeData, expandedKeys, findProject, findConversation, showChangedProject, changeConversationNode } = tree
  const { insertConversationTextProjectInProjectTree, insertConversationTextInProjectTree, removeConversationNodes } = tree
  const removal = useConversationRemoval(tree)
  const { archivedConversations, isArchiveShown, stopReplies } = removal
  const defaultProjectId = ref<string | null>(null)
  // The number rises with each request, so asking for the same conversation twice still gives a
  // new value.
  const revealRequest = ref<{ conversationId: string, requestId: number }>()
  const isLoaded = ref(false)

  // Reads everything anew even when it is loaded already, as is needed after a change to the
  // projects. Callers content with what is there use ensureLoaded.
  async function forceLoadProjects(): Promise<void> {
    tree.showProjects(await fetchConversationTextProjectsTree())
    defaultProjectId.value = await settings.findSetting<string | null>(SETTINGS_KEYS.DEFAULTS.PROJECT_ID, null)
    // Whatever has changed the projects may also have archived conversations, so the archive is read anew when it is shown again.
    if (isLoaded.value)
      isArchiveShown.value = false
    // Set last, so whoever sees it true can rely on both the tree and the default project. A first
    // load that fails leaves it false.
    isLoaded.value = true
  }

  /** At the start several callers ask at once, and there may be thousands of conversations. */
  const loadOnce = shareRun(forceLoadProjects)
  async function ensureLoaded(): Promise<void> {
    if (!isLoaded.value)
      await loadOnce()
  }

  /** Opens the projects above a conversation and asks the tree to scroll to it. */
  async function revealConversationNode(conversationId: string): Promise<boolean> {
    // Before the first load the tree has no nodes, and the search below would miss conversations
    // that exist.
    await ensureLoaded()
    if (!findConversation(conversationId))
      return false
    // Projects that are open already are left out, which saves a write for each of them.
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

  // "Misc" has a name in each language.
  watch(i18n.global.locale, async () => {
    // Before the first load there is no node to rename. A row that cannot be read, for example
    // because "Misc" has not been made yet, leaves the tree as it is.
    const misc = isLoaded.value ? (await fetchConversationTextProject(DEFAULT_ORPHANAGE_PROJECT_ID)).unwrap(row => row, () => undefined) : undefined
    if (misc)
      showChangedProject(misc)
  })

  // A name equal to the label on screen counts as unchanged and is not written. If the node is
  // labelled 'Misc' and a form sends 'Misc' with a new prompt, only the prompt goes to the row.
  async function updateConversationTextProject(id: string, { name, ...changes }: Partial<NewProject>): Promise<Result<ConversationTextProjectRow>> {
    // What "Misc" is called in this language stays out of its row.
    const updated = await updateProjectRow(id, name === findProject(id)?.label ? changes : { ...changes, name })
    if (updated.isOk)
      showChangedProject(updated.value)
    return updated
  }

  async function setDefaultProjectForNewConversations(id: string | null): Promise<void> {
    // Set before the write, so new conversations follow the choice at once.
    defaultProjectId.value = id
    await settings.setSetting(SETTINGS_KEYS.DEFAULTS.PROJECT_ID, id, false)
  }

  /** Tells of all projects at once: the open conversation may lie below them, and a new conversation is in no tree yet. */
  const tellOfProjects = () => useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({})

  /** Answers whether the open conversation was deleted with the project. */
  async function deleteProjectNode(id: string): Promise<boolean> {
    if (defaultProjectId.value === id)
      await setDefaultProjectForNewConversations(null)
    // Finds the conversations at any depth through the tree, which still shows the project at this
    // point. Replies have to stop before their rows are deleted.
    await stopReplies(conversationId => isTreeNodeBelow(conversationId, id, treeData.value))
    await deleteProjectSubtree(id)
    // Has to be worked out before the reload: the tree on screen still holds the deleted branch,
    // and afterwards the open conversation could not be found below it.
    const wasOpenInside = openConversationId.value !== undefined && isTreeNodeBelow(openConversationId.value, id, treeData.value)
    await forceLoadProjects()
    tellOfProjects()
    return wasOpenInside
  }

  // A null target means the top level. Both projects are looked up in the tree, so before the
  // first load this ends in an error.
  async function moveProjectNode(id: string, targetId: string | null): Promise<Result<void>> {
    if (id === targetId)
      return Result.err(new Error('Cannot move a project into itself'))
    if (!findProject(id) || (targetId && !findProject(targetId)))
      return Result.err(new Error('Project or target not found'))
    // With B inside A, moving A into B would make each the parent of the other, and neither could
    // be reached from the root any more.
    if (targetId && isTreeNodeBelow(targetId, id, treeData.value))
      return Result.err(new Error('Cannot move a project into its own descendant'))
    const moved = await updateProjectRow(id, { projectParentId: targetId })
    if (moved.isOk) {
      // A project takes its whole branch along, so the tree is read anew instead of moving single
      // nodes.
      await forceLoadProjects()
      tellOfProjects()
    }
    return moved.map(() => undefined)
  }

  // The order from the root down matters: of several models the one nearest to the conversation
  // wins, and prompts are joined step by step. If the root chooses a model and its child none, the
  // root's model is handed on.
  async function collectInheritedOptions(projectId: string) {
    await ensureLoaded()
    return inheritOptions(collectTreeLineage(projectId, treeData.value).map(({ data }) => data as ConversationTextProjectRow))
  }

  async function moveConversationToProject(conversationId: string, projectId: string): Promise<Result<ConversationTextRow>> {
    // Read before the update, because afterwards the row would name the new project and the former
    // one could not be compared.
    const stored = (await fetchConversationTextById(conversationId)).unwrap(row => row, () => undefined)
    const [before, now] = await Promise.all([stored?.projectId ?? '', projectId].map(collectInheritedOptions))
    const moved = await updateConversationText(conversationId, { projectId })
    if (moved.isOk) {
      for (const split of await fetchChatSplitsOfConversation(conversationId, ['id', 'systemPrompt', 'extras', ...SPLIT_CHOICES])) {
        // Without an answer no choices change. rtdInfo is taken aside because it is written only
        // when it is null: an answer that switches it off is kept, one with a value is dropped.
        const { rtdInfo, ...choices } = await answerOf('changedChoices')?.(split, before!, now!) ?? {}
        // A chat whose own prompt equals the one inherited before takes over the new project's.
        // Where the former project gave 'Be brief', a chat with 'Be brief' follows, and one with
        // 'Be brief and kind' keeps its text. A chat without a prompt follows too if the former
        // project had none.
        await updateConversationTextChatSplit(split.id, {
          ...choices,
          // Web search may cost money, so a move never switches it on.
          ...rtdInfo === null && { rtdInfo },
          // A persona joins its text to the new prompt with its next answer.
          ...isInherited(split, before!.inheritedSystemPrompt) && { systemPrompt: now!.inheritedSystemPrompt, extras: { promptBeforePersona: undefined } },
        })
      }
      // The node changes its parent, so it is taken out and put in again from the updated row.
      removeConversationNodes([conversationId])
      await insertConversationTextInProjectTree(moved.value)
      useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({ projectId, conversationId })
    }
    return moved
  }

  /** The project that a new conversation goes to: the given one, the chosen default, or "Misc", which is made with the first conversation in it. */
  async function resolveProjectIdForNewConversation({ activeProjectId }: { activeProjectId?: string | null } = {}): Promise<string> {
    await ensureLoaded()
    // The first id that is in the tree wins, so a default whose project is gone is passed over.
    // "Misc" is answered without a look at the tree, since it may not exist yet.
    return [activeProjectId, defaultProjectId.value].find(id => id && findProject(id)) ?? DEFAULT_ORPHANAGE_PROJECT_ID
  }

  useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(({ conversationId, lastActivityAt }) => {
    // Events for conversations that are not in the tree are ignored, as are those without a time
    // or with the time already shown, which spares a needless change to the tree.
    const shown = findConversation(conversationId)
    if (shown && lastActivityAt && shown.data.lastActivityAt !== lastActivityAt)
      changeConversationNode(conversationId, { lastActivityAt })
  })

  return {
    treeData,
    expandedKeys,
    defaultProjectId,
    revealRequest,
    isLoaded,
    ...removal,
    ensureLoaded,
    forceLoadProjects,
    insertConversationTextProjectInProjectTree,
    insertConversationTextInProjectTree,
    revealConversationNode,
    saveConversationTextProject,
    updateConversationTextProject,
    deleteProjectNode,
    removeConversationNodes,
    collectInheritedOptions,
    moveProjectNode,
    promoteProjectToRoot: (projectId: string) => moveProjectNode(projectId, null),
    moveConversationToProject,
    // The node follows only after the row has changed. Null takes the type away again.
    convertConversationText: async (id: string, type: 'forgeCanvas' | null) => {
      const converted = await updateConversationText(id, { type })
      if (converted.isOk)
        changeConversationNode(id, { type })
      return converted
    },
    setDefaultProjectForNewConversations,
    clearDefaultProjectForNewConversations: () => setDefaultProjectForNewConversations(null),
    resolveProjectIdForNewConversation,
    // Changes the node alone and writes nothing to the database. The other extras are copied,
    // because the object given here would otherwise hold the bookmark and nothing else.
    updateConversationNodeBookmarkedStatus: (id: string, isBookmarked: boolean) =>
      changeConversationNode(id, { extras: { ...findConversation(id)?.data.extras, isBookmarked } }),
    updateConversationTextNodeTitle(id: string, title: string): void {
      changeConversationNode(id, { title })
      // The title may be on show in the archive as well. The list is shallow, so it is replaced by
      // a new array instead of being changed in place.
      archivedConversations.value = archivedConversations.value.map(row => row.id === id ? { ...row, title } : row)
    },
  }
})
