/*
 * Offers built-in quick actions and keeps a list of pinned shortcuts, stored as JSON in the
 * settings. The list and the promise of its one load live outside the composable, so all callers
 * share them. Adding and removing wait for that load, then put a new list in memory and in the
 * settings. Running an action closes what the command palette has open, then shows the project
 * editor or navigates to a new conversation.
 */
import { computed, nextTick, ref } from 'vue'
import { useRouter } from 'vue-router'
import { kindOfMnemonic } from '#ui/core/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { answerOf } from '#ui/core/room.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { useUiFlags } from '#ui/core/uiFlags.ts'

export interface QuickAction {
  id: string
  type: 'action'
  /** Message key. */
  label: string
  icon: string
  actionId: string
  /** Kind of conversation, as the address of a new one names it. */
  mode?: string
}

/** A place in the program that the user keeps at hand. */
export type EasyAccessItem
  = { id: string, type: 'dialogShortcut', dialogTarget: string, dialogTabId: string, label: string, icon: string }
    | { id: string, type: 'routeShortcut', routePath: string, label: string, icon: string }

/** Whether dialogs and pages can be pinned. Pinned ones are kept while it is off. */
export const ARE_SHORTCUTS_OFFERED: boolean = false

/**
 * The id comes from the target alone, without label or icon, so pinning the same tab again under
 * another label yields an id that add already finds in the list.
 */
export const dialogShortcutId = (dialogTarget: string, tabId: string): string => `dialog:${dialogTarget}:${tabId}`
export const routeShortcutId = (routePath: string): string => `route:${routePath}`

const action = (actionId: string, label: string, icon: string, mode?: string): QuickAction => ({ id: `action:${actionId}`, type: 'action', label, icon, actionId, mode })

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
 * Merged into the room's own interface, so that answerOf knows this question and the type of its
 * answer.
 */
declare module '#ui/core/room.ts' {
  interface Answers {
    /** The project in which a new conversation belongs. */
    findProjectForNewConversation: () => Promise<string>
  }
}

/**
 * An unknown mnemonic counts as not startable; a kind for the desktop only passes just when
 * running as the app.
 */
function isStartable(mode: string): boolean {
  const kind = kindOfMnemonic(mode)
  return kind !== undefined && (isRunningAsApp || !kind.isDesktopOnly)
}

const items = ref<EasyAccessItem[]>([])
let loading: Promise<void> | undefined

/** Quick actions, and the shortcuts that the user has pinned. */
export function useEasyAccess() {
  const settings = useSettingsStore()
  const flags = useUiFlags()
  const router = useRouter()

  function loadItems(): Promise<void> {
    // The first promise is kept, so later calls share one read and cannot replace items changed
    // since then with the stored ones.
    loading ??= settings.findSettingAsJson<EasyAccessItem[]>(SETTINGS_KEYS.EASY_ACCESS_ITEMS, []).then(stored => void (items.value = stored))
    return loading
  }

  async function save(changed: EasyAccessItem[]): Promise<void> {
    // Memory changes before the write, so the new list shows at once and does not wait for the
    // settings.
    items.value = changed
    await settings.setSettingAsJson(SETTINGS_KEYS.EASY_ACCESS_ITEMS, changed)
  }

  const hasItem = ({ id }: { id: string }): boolean => items.value.some(item => item.id === id)

  async function add(item: EasyAccessItem): Promise<void> {
    // Before the load the list is empty: the check for duplicates would miss stored items, and
    // saving would overwrite them with the new one alone.
    await loadItems()
    if (!hasItem(item))
      await save([...items.value, item])
  }

  async function openRootProjectEditor(): Promise<void> {
    // If the flag is already true, setting it again would change nothing. Going through false,
    // with a tick between, lets watchers see both changes; without the tick they would collapse
    // into none.
    flags.isCreateRootProjectVisible.value = false
    await nextTick()
    flags.isCreateRootProjectVisible.value = true
  }

  // A mode travels as the query value t, so 'crew' gives t=crew, while newConversation has no mode
  // and sends no query. When nothing answers the question about the project, projectId is
  // undefined.
  async function executeItem({ item }: { item: QuickAction }): Promise<void> {
    flags.closeCommandPaletteNavigableSurfaces()
    if (item.actionId === 'createRootProject')
      await openRootProjectEditor()
    else
      await router.push(conversationRoute({ projectId: await answerOf('findProjectForNewConversation')?.(), query: item.mode ? { t: item.mode } : undefined }))
    flags.isSidebarDrawerVisible.value = false
  }

  return {
    items,
    /** Without kinds of conversations that this build cannot show. */
    builtinItems: computed(() => QUICK_ACTIONS.filter(({ mode }) => !mode || isStartable(mode))),
    loadItems,
    hasItem,
    addDialogShortcut: ({ dialogTarget, dialogTabId, label, icon }: { dialogTarget: string, dialogTabId: string, label: string, icon: string }) =>
      add({ id: dialogShortcutId(dialogTarget, dialogTabId), type: 'dialogShortcut', dialogTarget, dialogTabId, label, icon }),
    addRouteShortcut: ({ routePath, label, icon }: { routePath: string, label: string, icon: string }) =>
      add({ id: routeShortcutId(routePath), type: 'routeShortcut', routePath, label, icon }),
    removeItem: async ({ id }: { id: string }) => {
      await loadItems()
      await save(items.value.filter(item => item.id !== id))
    },
    executeItem,
  }
}
