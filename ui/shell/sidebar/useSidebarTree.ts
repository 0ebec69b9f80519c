import type { TreeFlags } from '#ui/core/treeNodes.ts'
import type { GroupNode, SidebarNode } from './sidebarTree.ts'
import { useLocalStorage } from '@vueuse/core'
import { storeToRefs } from 'pinia'
import { computed, watch } from 'vue'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { collectTreeLineage } from '#ui/core/treeNodes.ts'
import { fetchArchivedConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'
import { ARCHIVE_GROUP, arrangeProjects, buildArchiveGroup, buildRecentGroup, RECENT_GROUP } from './sidebarTree.ts'
import { useTreeDisplayStore } from './treeDisplayStore.ts'
import { tellFailure } from './treeFeedback.ts'

/** The nodes of the conversation tree: pinned and recent ones, the projects, the archive. */
export function useSidebarTree() {
  const projects = useConversationTextProjectsStore()
  const sidebar = useSidebarConversationsStore()
  const displayStore = useTreeDisplayStore()
  const { display, bookmarksOnly } = storeToRefs(displayStore)
  const { showEmptyFolders } = storeToRefs(useSettingsStore())
  const groupExpansion = useLocalStorage<TreeFlags>('shellSidebar.expandedGroups', { [RECENT_GROUP]: true })

  const expandedKeys = computed<TreeFlags>(() => ({ ...projects.expandedKeys, ...groupExpansion.value }))

  const recentGroup = computed<GroupNode | undefined>(previous => display.value.showRecents && !bookmarksOnly.value
    ? buildRecentGroup({ ...sidebar.lists, nodes: projects.treeData, label: t('studio3.conversation.pinnedRecent') }, previous)
    : undefined)
  // Opening a conversation changes the recent ones, and must not arrange thousands of others anew.
  const pinnedIds = computed(() => sidebar.lists.pinnedIds)
  const projectNodes = computed(() => arrangeProjects(projects.treeData, {
    display: display.value,
    pinnedIds: new Set(pinnedIds.value),
    expandedKeys: expandedKeys.value,
    bookmarksOnly: bookmarksOnly.value,
    showEmptyProjects: showEmptyFolders.value,
  }))
  const archiveGroup = computed(() => display.value.showArchive && !bookmarksOnly.value
    ? buildArchiveGroup(projects.archivedConversations, t('studio3.conversation.archive'))
    : undefined)
  const nodes = computed<SidebarNode[]>(() => [recentGroup.value, ...projectNodes.value, archiveGroup.value].filter(node => node !== undefined))

  /** The row of the open conversation: in its project if that is expanded, else in the open lists. What nobody sees is not selected: it would be archived or moved with the rows that are. */
  const openKeys = computed<TreeFlags>(() => {
    const id = openConversationId.value
    if (!id)
      return {}
    const above = collectTreeLineage(id, projects.treeData, false)
    return above.length && above.every(({ key }) => expandedKeys.value[key])
      ? { [id]: true }
      : { [`recent:${id}`]: expandedKeys.value[RECENT_GROUP] === true, [`archived:${id}`]: expandedKeys.value[ARCHIVE_GROUP] === true }
  })

  async function load(): Promise<void> {
    await Promise.all([projects.ensureLoaded(), sidebar.ensureLoaded(), displayStore.load()])
  }

  // Reads the archive when it is first opened: it may be large.
  watch(() => groupExpansion.value[ARCHIVE_GROUP] && display.value.showArchive && !projects.isArchiveShown, async (isWanted) => {
    if (!isWanted)
      return
    const archived = await fetchArchivedConversationTexts()
    if (archived.isErr)
      return tellFailure('archiveLoadFailed', archived.error)
    projects.archivedConversations = archived.value
    projects.isArchiveShown = true
  }, { immediate: true })

  return {
    nodes,
    expandedKeys,
    openKeys,
    load,
    toggleGroup(key: string): void {
      groupExpansion.value = { ...groupExpansion.value, [key]: !groupExpansion.value[key] }
    },
  }
}
