/*
 * Offers the quick actions that start something new and carries them out. The list is fixed, but
 * actions for kinds of conversations that cannot start here are filtered out. Running an action
 * first closes open surfaces, then either opens the editor for a root project or goes to the route
 * of a new conversation, and at last closes the sidebar drawer.
 */
import { computed, nextTick } from 'vue'
import { useRouter } from 'vue-router'
import { kindOfMnemonic } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { answerOf } from '#ui/core/room.ts'

export interface QuickAction {
  id: string
  /** Message key. */
  label: string
  icon: string
  /**
   * Decides what happens: "createRootProject" opens the editor, and any other value leads to a new
   * conversation.
   */
  actionId: string
  /** Kind of conversation, as the address of a new one names it. */
  mode?: string
}

const action = (actionId: string, label: string, icon: string, mode?: string): QuickAction => ({ id: `action:${actionId}`, label, icon, actionId, mode })

const QUICK_ACTIONS = [
  action('newConversation', 'conversation.newConversation', 'tabler:message-plus'),
  action('newAgentSession', 'agentMode.newAgentSession', 'IconAgentMode', 'cd'),
  action('newCrewConversation', 'crew.newCrewConversation', 'tabler:users-group', 'crew'),
  action('newPersonaConversation', 'persona.newPersonaConversation', 'tabler:user-scan', 'pm'),
  action('newMediaSession', 'mediaStudio.newSession', 'tabler:photo-video', 'is'),
  action('newForgeCanvas', 'forge.newForgeCanvas', 'tabler:writing', 'fc'),
  action('createRootProject', 'project.createRootProject', 'tabler:folder-plus'),
]

/**
 * A mode that no kind answers to is not startable, so its action disappears from the list.
 */
function isStartable(mode: string): boolean {
  const kind = kindOfMnemonic(mode)
  return kind !== undefined && (isRunningAsApp || !kind.isDesktopOnly)
}

/** What starts something new, from every page. */
export function useEasyAccess() {
  const flags = useUiFlags()
  const router = useRouter()

  async function openRootProjectEditor(): Promise<void> {
    // Vue joins changes made in the same tick. Without the wait, an editor flag that is already
    // true would go to false and back unnoticed, and nothing would open again.
    flags.isCreateRootProjectVisible.value = false
    await nextTick()
    flags.isCreateRootProjectVisible.value = true
  }

  async function executeItem({ item }: { item: QuickAction }): Promise<void> {
    // Comes before the action, so that an editor opened by it is not closed again by this call.
    flags.closeCommandPaletteNavigableSurfaces()
    if (item.actionId === 'createRootProject')
      await openRootProjectEditor()
    else
      await router.push(conversationRoute({ projectId: await answerOf('findProjectForNewConversation')?.(), query: item.mode ? { t: item.mode } : undefined }))
    flags.isSidebarDrawerVisible.value = false
  }

  return {
    /** Without kinds of conversations that this build cannot show. */
    builtinItems: computed(() => QUICK_ACTIONS.filter(({ mode }) => !mode || isStartable(mode))),
    executeItem,
  }
}
