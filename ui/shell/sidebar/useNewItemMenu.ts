import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { NewItemKind, NewItemType } from './newItemKinds.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed } from 'vue'
import { useRouter } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useVaporModeStore } from '#ui/chat/session/vaporModeStore.ts'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { openConversationId } from '#ui/core/openConversation.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { availableKinds, NEW_ITEM_KINDS } from './newItemKinds.ts'

interface NewItemMenuOptions {
  /** Where new items go; without it the project of the open conversation, or the default one. */
  projectId?: string
  additionalMenuItems?: MenuItem[]
  onCreateProject?: () => void
}

/** The kinds of conversations that can be started, and the menu that offers them. */
export function useNewItemMenu(options: () => NewItemMenuOptions = () => ({})) {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const projects = useConversationTextProjectsStore()
  const vapor = useVaporModeStore()
  /** By the open conversation: one also leaves the mode by opening another one. */
  const isVaporMode = computed(() => session.activeConversation.isVapor)
  const { closeAfterNavigation } = useShellSidebar()
  const lastType = useLocalStorage<string>('shellNewItem.lastType', 'conversation')
  const kinds = availableKinds()

  /** The kind of the open conversation, else the one chosen last. */
  const selectedPrimaryAction = computed(() => {
    const isKindOpen = ({ flag }: NewItemKind) => flag !== undefined && session.activeConversation[flag]
    const openType = openConversationId.value && (NEW_ITEM_KINDS.find(isKindOpen)?.type ?? 'conversation')
    return kinds.find(({ type }) => type === openType) ?? kinds.find(({ type }) => type === lastType.value) ?? kinds[0]!
  })

  async function startConversation(type: NewItemType, projectId = options().projectId): Promise<void> {
    lastType.value = type
    const activeProjectId = openConversationId.value ? session.activeConversation.projectId : undefined
    const query = kinds.find(kind => kind.type === type)?.query
    await router.push(conversationRoute({
      projectId: projectId ?? await projects.resolveProjectIdForNewConversation({ activeProjectId }),
      query: query ? { t: query } : undefined,
    }))
    closeAfterNavigation()
  }

  const menuItems = computed<MenuItem[]>(() => {
    const { additionalMenuItems = [], onCreateProject } = options()
    return [
      { label: `${t('project.createRootProject')}...`, icon: 'tabler:folder-plus', command: onCreateProject },
      { separator: true },
      ...kinds.map(({ type, icon, label }): MenuItem => ({ label: t(label), icon, command: () => void startConversation(type) })),
      ...(additionalMenuItems.length ? [{ separator: true }, ...additionalMenuItems] : []),
      { separator: true },
      isVaporMode.value
        ? { label: t('studio3.conversation.create.exitVaporMode'), icon: 'tabler:droplet-minus', command: () => void vapor.exitVaporMode() }
        : { label: t('studio3.conversation.create.enterVaporMode'), icon: 'tabler:droplet', command: () => void vapor.enterVaporMode() },
    ]
  })

  return { selectedPrimaryAction, menuItems, isVaporMode, startConversation }
}
