/*
 * Supplies the rows for showing the open conversation in the sidebar's tree and for keeping the
 * window on top. The rows are built anew from the session and the shared on-top state at each
 * call. That state comes from the desktop process: it is read once when the module loads and again
 * after each toggle.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { promiseTimeout } from '@vueuse/core'
import { ref } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { useTreeDisplayStore } from './sidebar/treeDisplayStore.ts'

/**
 * In milliseconds, as promiseTimeout takes it.
 */
const SIDEBAR_OPENING = 250

async function showInTree(conversationId: string): Promise<void> {
  // The filter is lifted first, since a conversation without a bookmark has no place in a tree of
  // bookmarks only.
  useTreeDisplayStore().bookmarksOnly = false
  const { isSidebarVisible, toggleSidebar } = useShellSidebar()
  if (!isSidebarVisible.value) {
    toggleSidebar()
    // Waits for the list below the tree, which takes some of its room.
    await promiseTimeout(SIDEBAR_OPENING)
  }
  await useConversationTextProjectsStore().revealConversationNode(conversationId)
}

/** Whether the program's window stays above those of other programs. */
const isOnTop = ref(false)
/**
 * Stores the state and also answers it, so toggleOnTop can compare it at once.
 */
const readOnTop = async () => (isOnTop.value = await requireDesktopApi().get('window:getAlwaysOnTop'))
if (isRunningAsApp)
  void readOnTop()

async function toggleOnTop(): Promise<void> {
  const enabled = !isOnTop.value
  // The wish is not taken for the result: if true is asked for and false is read back, the tick
  // stays off and the user is told.
  await requireDesktopApi().sendAndReceive('window:setAlwaysOnTop', { enabled })
  // Some systems do not allow this.
  if (await readOnTop() !== enabled)
    tellError(t('conversationActions.alwaysOnTopRefused'))
}

/** What the frame adds to the menu of the open conversation. */
export function conversationMenu(): MenuItem[] {
  const { id, isTransient, isVapor, archivedAt } = useActiveTextConversationSession().activeConversation
  return [
    {
      label: t('conversationActions.trackInTree'),
      icon: 'tabler:list-tree',
      visible: !isTransient && !isVapor && !archivedAt,
      command: () => void showInTree(id),
    },
    {
      label: t('conversationActions.alwaysOnTop'),
      icon: 'tabler:picture-in-picture-top',
      visible: isRunningAsApp,
      checked: isOnTop.value,
      command: () => void toggleOnTop(),
    },
  ]
}
