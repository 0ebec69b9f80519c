/*
 * Describes the shell to the rest of the program as one Room object: its pages, settings sections,
 * footer entries, answers, dialogs and tasks for the start. Most components are given as functions
 * that import them, so their code loads only when such a function is called. The helpers above the
 * object choose the first route, collect conversation ids and repeat tasks. Both the first route
 * and the ids rest on the sidebar store, which has to be loaded before its lists are read.
 */
import type { Room } from '#ui/core/room.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useLocalePacks } from '#ui/core/i18n/useLocalePacks.ts'
import { showDeferredToasts } from '#ui/core/notices/deferredToast.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { runAutoArchive } from '#ui/data/conversations/autoArchive.ts'
import { fetchConversationTextById, hasConversations } from '#ui/data/conversations/conversationTexts.ts'
import { followDeletedWords, forgetOldDeletedWords } from '#ui/data/conversations/deletedWords.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { installActivity } from '#ui/models/discovery/installActivity.ts'
import { findWayPastWelcome } from '#ui/models/firstRun/findWayPastWelcome.ts'
import { checkForUpdatesSilently } from './appUpdate/appUpdater.ts'
import { conversationMenu } from './conversationMenu.ts'
import { frameCommands } from './palette/frameCommands.ts'
import { loadCommandPalette, openCommandPalette } from './palette/openCommandPalette.ts'
import { appearanceSearchEntries, dataSearchEntries, generalSearchEntries } from './settings/searchEntries.ts'
import { settingsPages } from './settings/settingsPages.ts'
import { findProjectForNewConversation } from './sidebar/findProjectForNewConversation.ts'
import { useSidebarConversationsStore } from './sidebar/sidebarConversationsStore.ts'

/** The conversation that was open last, or a new one. Newcomers are asked first what they need. */
async function startingRoute() {
  const sidebar = useSidebarConversationsStore()
  await sidebar.ensureLoaded()
  const { lastOpenedId } = sidebar.lists
  // With no id there is no lookup, and a failed lookup counts as no conversation. Either way the
  // choice goes on below, so an error here cannot block the first page.
  const last = lastOpenedId ? (await fetchConversationTextById(lastOpenedId)).unwrap(row => row, () => undefined) : undefined
  // A vapor conversation is gone with the window that showed it.
  if (last && !last.archivedAt && last.type !== CONVERSATION_TEXT_TYPE_VAPOR)
    return conversationRoute({ cid: last.id })
  // A user who has made a workspace is no newcomer.
  const store = useWorkspacesStore()
  // The number of workspaces means something only after loading. Read too early, it could make a
  // known user look like a newcomer.
  await store.ensureLoaded()
  // The conversations are asked for only if there is at most one workspace. If that question
  // fails, the answer is taken as yes, so an error leads to a new conversation and not to the
  // welcome page. One workspace without conversations gives "/welcome"; two workspaces give a new
  // conversation at once.
  return store.workspaces.length > 1 || (await hasConversations()).unwrap(isKnown => isKnown, () => true) ? conversationRoute({}) : '/welcome'
}

/**
 * Answers with the pinned conversations first and the one opened last at the end.
 */
async function fetchConversationIdsAtHand(): Promise<string[]> {
  const sidebar = useSidebarConversationsStore()
  await sidebar.ensureLoaded()
  const { pinnedIds, lastOpenedId } = sidebar.lists
  // An id can appear twice, when the conversation opened last is pinned as well. Without a last
  // one this is the store's own array and not a copy, so callers must not change it.
  return lastOpenedId ? [...pinnedIds, lastOpenedId] : pinnedIds
}

/** At the start and every few hours, since many keep the program open for days. */
function regularly(task: () => unknown): () => unknown {
  // Nothing runs yet when the room is defined. The timer and the first run both begin when the
  // start-up task is called.
  return () => {
    // The timer is set before the first run, so a task that throws at once is still tried again.
    // Nothing keeps the handle, and the repetition goes on as long as the page lives.
    setInterval(task, 3 * 60 * 60 * 1000)
    return task()
  }
}

/**
 * Reads the flags at the time of the click and not when this module loads. A second click closes
 * the dialog.
 */
function toggleInsights(): void {
  const { isInsightsDialogVisible } = useUiFlags()
  isInsightsDialogVisible.value = !isInsightsDialogVisible.value
}

/** The frame around all rooms: first page, settings, sidebar, workspaces, logs. */
export const shell: Room = {
  name: 'shell',
  commands: frameCommands,
  shortcuts: { 'general.command-palette': () => openCommandPalette(), 'conversation.search': () => openCommandPalette() },
  // The settings have a page for each section of every room.
  get pages() {
    // A getter, so the settings pages are gathered when somebody reads them and not while this
    // module is still loading. Every read builds a new list.
    return [
      ...settingsPages(),
      ...isRunningAsApp
        ? [{ path: '/welcome-app', layout: 'onboard' as const, page: () => import('./onboarding/OnboardingPage.vue'), beforeEnter: findWayPastWelcome }]
        : [],
      { path: '/data', layout: 'guest' as const, page: () => import('./data/DataPage.vue'), meta: { guestShellClass: 'w-full max-w-4xl' } },
      // Leads unknown addresses, and pages that this build lacks, to a conversation.
      { path: '/:rest(.*)*', layout: 'shell' as const, meta: { isFallback: true }, page: async () => ({ render: () => null }), beforeEnter: startingRoute },
    ]
  },
  settings: [
    {
      key: 'general',
      order: 10,
      label: 'settings.general',
      icon: 'tabler:home-cog',
      group: 'app',
      // Stays a function here too: a direct import would load every section along with the shell.
      body: () => import('./settings/general/GeneralSection.vue'),
      searchEntries: generalSearchEntries,
    },
    {
      key: 'appearance',
      order: 20,
      label: 'settings.appearance',
      icon: 'tabler:palette',
      group: 'app',
      body: () => import('./settings/appearance/AppearanceSection.vue'),
      searchEntries: appearanceSearchEntries,
    },
    {
      key: 'data',
      order: 25,
      label: 'data',
      icon: 'tabler:database',
      group: 'app',
      isWide: true,
      // The order 25 puts this section between appearance with 20 and environments with 30. The
      // gaps in the numbers leave room for sections in between.
      body: () => import('./data/DataSection.vue'),
      searchEntries: dataSearchEntries,
    },
    {
      key: 'environments',
      order: 30,
      label: 'environment.title',
      count: 2,
      icon: 'tabler:trees',
      group: 'app',
      body: () => import('./settings/environments/EnvironmentsSection.vue'),
      searchEntries: ['environments'],
    },
    {
      key: 'keyboard-shortcuts',
      order: 40,
      label: 'keyboardShortcuts.title',
      icon: 'tabler:keyboard',
      group: 'app',
      body: () => import('./settings/shortcuts/KeyboardShortcutsSection.vue'),
      searchEntries: ['keyboardShortcuts'],
    },
    {
      key: 'notifications',
      order: 50,
      label: 'notifications.title',
      icon: 'tabler:bell',
      group: 'app',
      isDesktopOnly: true,
      // Besides this section, the notifications have a drawer of their own among the dialogs
      // below.
      body: () => import('./logs/NotificationsContent.vue'),
      searchEntries: ['notifications'],
    },
    {
      key: 'log-viewer',
      order: 60,
      label: 'logViewer.title',
      icon: 'tabler:file-text',
      group: 'app',
      isDesktopOnly: true,
      isWide: true,
      body: () => import('./logs/LogViewerContent.vue'),
      searchEntries: ['logViewer'],
    },
    {
      key: 'usage',
      order: 10,
      label: 'usage',
      icon: 'tabler:chart-cohort',
      group: 'insights',
      isWide: true,
      // The words are a function, so they are translated when the search asks for them. A plain
      // string would be fixed before the start-up task has set the language.
      body: () => import('./insights/InsightsViews.vue'),
      searchEntries: [{ id: 'usage', title: 'usage', words: () => [t('commandPalette.otherWords.openInsights')] }],
    },
  ],
  footer: [
    {
      id: 'model-providers',
      order: 10,
      label: 'modelHub.languageModelsProviders.title',
      icon: 'tabler:apps',
      route: '/settings/model-providers',
      sidebarEntry: 'settings',
      // Gives back an object that is already imported above, so the promise only fits the form of
      // a loader and saves no loading.
      activity: async () => installActivity,
    },
    { id: 'insights', order: 900, label: 'insights.title', icon: 'tabler:chart-histogram', open: toggleInsights },
    { id: 'settings', order: 1000, label: 'settings.title', icon: 'tabler:settings', route: '/settings/general' },
  ],
  answers: {
    fetchConversationIdsAtHand,
    findProjectForNewConversation,
    // The two answers before this one do their work when called, while this one hands over a
    // component to show.
    projectPath: () => import('./projectPath/ProjectPath.vue'),
  },
  conversationMenus: [conversationMenu],
  conversationNotices: [() => import('./onboarding/FirstUseNotice.vue')],
  dialogs: [
    () => import('./palette/CommandPalette.vue'),
    () => import('./sidebar/ShellProjectEditorDrawer.vue'),
    () => import('./logs/NotificationsDrawer.vue'),
    () => import('./logs/LogViewerDrawer.vue'),
    () => import('./data/BackupReminder.vue'),
    () => import('./workspaces/WorkspaceImportDialog.vue'),
    () => import('./insights/InsightsDialog.vue'),
  ],
  workspaceCopies: [{ id: 'settings', order: 10, label: 'settingsAndConfigs', isPreselected: true, tables: ['settings'] }],
  startUp: {
    'language': async () => {
      // Fetched inside the task, since the stores and composables may not be ready while the
      // module loads.
      const { switchToLocale, refreshCachedLocales } = useLocalePacks()
      // The stored language is switched to first, and the cached packs are refreshed only after
      // that. The texts thus need not wait for the refresh.
      await switchToLocale(useSettingsStore().locale)
      await refreshCachedLocales()
    },
    'auto-archive': regularly(runAutoArchive),
    'notes of deletions': followDeletedWords,
    'words of deleted messages': regularly(forgetOldDeletedWords),
    'deferred toasts': showDeferredToasts,
    'updates': regularly(checkForUpdatesSilently),
    'command palette': loadCommandPalette,
    'texts of the desktop\'s own pages': () => import('./tellHostPageTexts.ts').then(m => m.tellHostPageTexts()),
  },
}
