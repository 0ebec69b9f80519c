import ui from '@nuxt/ui/vue-plugin'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { overrideAddresses } from '#shared/addresses.ts'
import App from './App.vue'
import { onDeleted } from './core/deletions.ts'
import { i18n } from './core/i18n/i18n.ts'
import { languageForNotices, useLocalePacks } from './core/i18n/useLocalePacks.ts'
import { logError } from './core/log/log.ts'
import { enterProgram, listenForSuccessors } from './core/page/activePage.ts'
import { endDoubleClicksWhereTheyBegan } from './core/page/doubleClicks.ts'
import { keepFocus } from './core/page/keptFocus.ts'
import { tellMissingParts } from './core/page/missingParts.ts'
import { listenForQuit } from './core/page/onBeforeQuit.ts'
import { routesOf } from './core/page/routes.ts'
import { runStartUpTasks } from './core/page/startUp.ts'
import { refuseStrayFiles } from './core/page/strayFiles.ts'
import { listenForUnopenedLinks } from './core/page/unopenedLinks.ts'
import { Result } from './core/result.ts'
import { additions } from './core/room.ts'
import { forgetWorkspacesInStorage } from './core/system/pageStorage.ts'
import { keepComposingKeys } from './core/typing/composingKeys.ts'
import { openDraftsOf } from './core/typing/drafts.ts'
import { keepFieldHistories } from './core/typing/fieldHistory.ts'
import { pressHeldKeysOnce } from './core/typing/heldKeys.ts'
import { listenForReplacedDatabases } from './data/database/replacedDatabases.ts'
import { openMasterDatabase } from './data/database/workspaceDb.ts'
import { useSettingsStore } from './data/settings/settingsStore.ts'
import { useWorkspacesStore } from './data/workspaces/workspacesStore.ts'
import { useAppearanceStore } from './kit/appearance/appearanceStore.ts'
import { kitPlugin } from './kit/kitPlugin.ts'
import { installDialogResize } from './kit/overlays/dialogResize.ts'
import NotAdmitted from './NotAdmitted.vue'
import { openRooms } from './rooms.ts'
import { listenForMenuRequests } from './shell/applicationMenu/menuRequests.ts'
import { installGlobalShortcuts } from './shell/globalShortcuts.ts'
import StartFailure from './StartFailure.vue'
import './kit/theme/main.css'

/** Loads the texts of notices that show in place of the program, when no setting can be read. */
async function speakToReader(): Promise<void> {
  const shown = await Result.from(() => useLocalePacks().showLocaleAtHand(languageForNotices()))
  if (shown.isErr)
    logError('The language could not be loaded', shown.error)
}

/** Nothing is read or written before this page is the one that uses the program. */
async function waitUntilAdmitted(): Promise<void> {
  const admission = await enterProgram({ takesOver: false })
  if (admission !== 'active') {
    await speakToReader()
    await new Promise<void>((resolve) => {
      const room = createApp(NotAdmitted, { isRefused: admission === 'refused', onEntered: () => resolve(room.unmount()) }).use(i18n)
      room.mount('#app')
    })
  }
  listenForSuccessors()
}

/** Safari has no `requestIdleCallback`: there the work is done at once. */
globalThis.requestIdleCallback ??= run => window.setTimeout(() => run({ didTimeout: false, timeRemaining: () => 0 }), 1)

async function start(): Promise<void> {
  keepComposingKeys()
  pressHeldKeysOnce()
  endDoubleClicksWhereTheyBegan()
  refuseStrayFiles()
  tellMissingParts()
  overrideAddresses(globalThis.desktopApi?.addresses ?? {})
  await waitUntilAdmitted()
  const app = createApp(App).use(createPinia()).use(i18n).use(ui).use(kitPlugin)
  listenForQuit()
  // Nearly every start shows a conversation: its code comes while the database opens.
  void Promise.all([import('./shell/layouts/ShellLayout.vue'), import('./chat/page/ConversationPage.vue')])

  // What the first paint needs lies on this machine: the open workspace's settings, and with them look and language.
  await openMasterDatabase()
  // Registered before the list of workspaces loads, which finishes a deletion that was cut off.
  onDeleted('workspace', forgetWorkspacesInStorage)
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  openDraftsOf(workspaces.activeWorkspace?.id ?? '')
  const settings = useSettingsStore()
  await settings.ensureLoaded()
  await useLocalePacks().showLocaleAtHand(settings.locale)
  useAppearanceStore()

  openRooms()
  const router = createRouter({ history: createWebHistory(), routes: routesOf(additions('pages')) })
  installGlobalShortcuts(router)
  listenForMenuRequests()
  listenForUnopenedLinks()
  listenForReplacedDatabases()
  app.onUnmount(installDialogResize())
  app.use(router).mount('#app')
  keepFocus()
  keepFieldHistories()

  // Start-up tasks wait for the first page, whose loading they would hold up.
  await router.isReady().catch(() => {})
  await runStartUpTasks()
}

start().catch(async (error: Error) => {
  logError('The program could not start', error)
  await speakToReader()
  createApp(StartFailure, { error }).use(i18n).mount('#app')
})
