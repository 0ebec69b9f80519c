/*
 * Ties the router, a keyboard shortcut and two shared flags to the shell. The path decides which
 * conversation counts as open, and the sidebar is told of it. The shortcut and the project flag
 * lead the other way, from a wish of the user to an action. All of it is registered once in the
 * caller's setup; a second call would register the guard and the watchers twice.
 */
import { storeToRefs } from 'pinia'
import { watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { conversationIdOfPath } from '#ui/core/conversations/conversationRoute.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useKeySequenceEasterEgg } from '#ui/kit/celebrations/useKeySequenceEasterEgg.ts'
import { useKeyboardShortcuts } from '#ui/kit/shortcuts/useKeyboardShortcuts.ts'
import { useShellNavigation } from '#ui/kit/studio/useShellNavigation.ts'
import { useSidebarConversationsStore } from '../sidebar/sidebarConversationsStore.ts'
import { useNewItemMenu } from '../sidebar/useNewItemMenu.ts'

/** What has to follow the address or the user's keys on every page. Called once, by the root component. */
export function useFrameWiring(): void {
  const route = useRoute()
  const router = useRouter()
  const sidebar = useSidebarConversationsStore()
  const { startConversation } = useNewItemMenu()
  const { closeCommandPaletteNavigableSurfaces, isCreateRootProjectVisible, isPageCovered, openShellProjectEditor } = useUiFlags()
  const { trackNavigation } = useShellNavigation()

  // The guard passes on what trackNavigation returns, and the router would take false or a
  // location as an answer to the navigation.
  router.beforeEach((to, from) => trackNavigation(from.fullPath, to.fullPath))

  // Runs synchronously, so openConversationId has changed before the code after a change of the
  // path goes on.
  watch(() => conversationIdOfPath(route.path), (id) => {
    openConversationId.value = id
    if (id)
      void sidebar.noteOpened(id)
  }, { immediate: true, flush: 'sync' })

  // Holds for every field without a `spellcheck` of its own.
  watch(storeToRefs(useSettingsStore()).isSpellcheckEnabled, isOn => document.documentElement.spellcheck = isOn, { immediate: true })

  useKeySequenceEasterEgg().enable()
  useKeyboardShortcuts().onTrigger('general.new-conversation', () => {
    if (isPageCovered.value)
      return
    closeCommandPaletteNavigableSurfaces()
    void startConversation('conversation')
  })

  // Set by places that cannot open the project editor themselves.
  watch(isCreateRootProjectVisible, (isWanted) => {
    if (!isWanted)
      return
    // Taken back at once, so that the next request is a change again and wakes this watcher.
    isCreateRootProjectVisible.value = false
    openShellProjectEditor({ originPath: route.fullPath, startConversationOnCreate: true })
  })
}
