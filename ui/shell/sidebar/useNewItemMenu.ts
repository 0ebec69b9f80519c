/*
 * Starts conversations, imports them, and builds the menu that offers both beside creating
 * projects and switching vapor mode. Starting and importing both ask `findProject` for their
 * target, and do so at the click, so a project chosen after the menu was built still counts. The
 * kind started last is kept in local storage, from which the primary action is derived while no
 * conversation is open. Options come as a getter: read inside the computed menu, they rebuild it
 * when reactive values in them change.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed } from 'vue'
import { useRouter } from 'vue-router'
import { importConversationInto } from '#ui/chat/conversationActions/importConversationInto.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useVaporModeStore } from '#ui/chat/session/vaporModeStore.ts'
import { kindOfFlags, startableKinds } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findTreeNode } from '#ui/core/treeNodes.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { findProjectForNewConversation } from './findProjectForNewConversation.ts'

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
  /** By the open conversation: opening another one also ends the mode. */
  const isVaporMode = computed(() => session.activeConversation.isVapor)
  const { closeAfterNavigation } = useShellSidebar()
  const lastType = useLocalStorage<string>('shellNewItem.lastType', 'conversation')
  const kinds = startableKinds()

  /** The kind of the open conversation, else the one chosen last. */
  const selectedPrimaryAction = computed(() => {
    const open = openConversationId.value ? kindOfFlags(session.activeConversation) : undefined
    // With no conversation open, `open?.id` is undefined and matches no kind, so the stored one is
    // tried. An open or stored kind that cannot be started falls through in the same way, in the
    // end to the first kind. The `!` relies on at least one kind being startable.
    return kinds.find(({ id }) => id === open?.id) ?? kinds.find(({ id }) => id === lastType.value) ?? kinds[0]!
  })

  // The default is evaluated at each call and also applies when `undefined` is passed, as the
  // menu's own entries do through `startConversation`.
  const findProject = async (projectId = options().projectId): Promise<string> => projectId ?? findProjectForNewConversation()

  async function startConversation(id: string, projectId?: string): Promise<void> {
    // Remembered before the navigation, so the choice stays even if finding a project or the
    // navigation fails.
    lastType.value = id
    // A kind without a mnemonic starts without a query.
    const mnemonic = kinds.find(kind => kind.id === id)?.mnemonic
    await router.push(conversationRoute({
      projectId: await findProject(projectId),
      query: mnemonic ? { t: mnemonic } : undefined,
    }))
    // Reached only after the navigation has settled; a rejection above leaves the sidebar as it
    // is.
    closeAfterNavigation()
  }

  /** Imports to where new conversations go, which works even without any project. */
  async function importConversation(): Promise<void> {
    const id = await findProject()
    // An id that is not in the loaded tree gets the name for conversations without a project.
    importConversationInto({ id, name: findTreeNode(id, projects.treeData, 'project')?.label ?? t('project.orphanageProjectName') })
  }

  const menuItems = computed<MenuItem[]>(() => {
    const { additionalMenuItems = [], onCreateProject } = options()
    // Without `onCreateProject` the first entry is still listed, but has no command. The
    // additional items bring their own separator, so that an empty list does not leave two in a
    // row.
    return [
      { label: t('dotted', { label: t('project.createRootProject') }), icon: 'tabler:folder-plus', command: onCreateProject },
      { separator: true },
      ...kinds.map(({ id, icon, label }): MenuItem => ({ label: t(label), icon, command: () => void startConversation(id) })),
      { label: t('studio3.conversation.actions.importConversation'), icon: 'tabler:file-import', command: () => void importConversation() },
      ...(additionalMenuItems.length ? [{ separator: true }, ...additionalMenuItems] : []),
      { separator: true },
      isVaporMode.value
        ? { label: t('studio3.conversation.create.exitVaporMode'), icon: 'tabler:droplet-minus', command: () => void vapor.exitVaporMode() }
        : { label: t('studio3.conversation.create.enterVaporMode'), icon: 'tabler:droplet', command: () => void vapor.enterVaporMode() },
    ]
  })

  return { kinds, selectedPrimaryAction, menuItems, isVaporMode, startConversation }
}
