/*
 * Describes commands as plain records: a name that leads to id and texts, a test of the context,
 * and either an action or a page. ofRoom in paletteCommands.ts turns records of this type into
 * palette commands, and gives those with "to" an action that opens the page. Stores are fetched
 * inside the actions, not while the list is made, so importing it needs no running app. Tests read
 * only the context they are given, except the one for updates.
 */
import type { CommandContext, RoomCommand } from '#ui/core/page/commands.ts'
import { nextTick } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useVaporModeStore } from '#ui/chat/session/vaporModeStore.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { useKeyboardShortcutsStore } from '#ui/kit/shortcuts/keyboardShortcutsStore.ts'
import { checkForUpdates, offersUpdates } from '../appUpdate/appUpdater.ts'
import { useProjectExpansion } from '../sidebar/useProjectExpansion.ts'
import { isPageFree } from './commandContext.ts'

/**
 * Holds on paths that begin with /c/t, and there only while no overlay blocks the page.
 */
const inConversation = (context: CommandContext): boolean => context.isConversationRoute && isPageFree(context)
/** Closes Insights and the log, which would hide what the command does. */
function onPage(act: () => unknown): () => unknown {
  // Closing comes first, so that the action works on a visible page. Its result is handed back,
  // which lets executeCommand wait for a promise and receive its failure. The flags are fetched
  // with each run, not when the list is made.
  return () => {
    useUiFlags().closeCommandPaletteNavigableSurfaces()
    return act()
  }
}

/** Triggers the shortcut, since each layout has a sidebar of its own. */
async function toggleSidebar(): Promise<void> {
  // The palette still blocks all shortcuts.
  await nextTick()
  // Goes by the shortcut's id, so it works whatever keys the user has bound to it. executeCommand
  // has closed the palette before this runs, and the tick above lets that take effect.
  useKeyboardShortcutsStore().triggerShortcut('general.toggle-sidebar')
}

/** What the palette does to the open conversation, the sidebar and the frame's own pages. */
export const frameCommands: RoomCommand[] = [
  {
    name: 'newSplit',
    section: 'create',
    icon: 'tabler:layout-columns',
    keywords: ['split', 'parallel', 'column', 'chat split'],
    shortcutId: 'general.new-split',
    // Both must hold: a conversation page with nothing over it, and a session that still takes
    // another split.
    isVisible: context => inConversation(context) && context.mayAddSplit,
    execute: onPage(() => useActiveTextConversationSession().addNewSplit()),
  },
  {
    name: 'enterVaporMode',
    section: 'create',
    icon: 'tabler:droplet',
    keywords: ['vapor', 'quick', 'ephemeral', 'temporary'],
    // The opposite test of exitVaporMode, so the two are never listed together: one context has
    // isVaporMode either true or false.
    isVisible: context => !context.isVaporMode && isPageFree(context),
    execute: onPage(() => useVaporModeStore().enterVaporMode()),
  },
  {
    name: 'exitVaporMode',
    section: 'create',
    icon: 'tabler:droplet-minus',
    keywords: ['vapor', 'exit', 'leave', 'ephemeral'],
    isVisible: context => context.isVaporMode && isPageFree(context),
    execute: onPage(() => useVaporModeStore().exitVaporMode()),
  },
  {
    name: 'createWorkspace',
    section: 'create',
    icon: 'tabler:home-2',
    keywords: ['workspace', 'create', 'new'],
    isVisible: isPageFree,
    execute: () => useUiFlags().showWorkspaceFormDialog(),
  },
  {
    name: 'createRootProject',
    section: 'create',
    icon: 'tabler:folder-plus',
    keywords: ['project', 'folder', 'create', 'new'],
    isVisible: isPageFree,
    execute: onPage(() => void (useUiFlags().isCreateRootProjectVisible.value = true)),
  },
  {
    name: 'expandAllProjects',
    icon: 'tabler:arrows-maximize',
    keywords: ['expand', 'projects', 'unfold', 'open all'],
    isVisible: inConversation,
    execute: () => useProjectExpansion().setAllFoldersExpanded(true),
  },
  {
    name: 'collapseAllProjects',
    icon: 'tabler:arrows-minimize',
    keywords: ['collapse', 'projects', 'fold', 'close all'],
    isVisible: inConversation,
    execute: () => useProjectExpansion().setAllFoldersExpanded(false),
  },
  {
    name: 'editConversationTitle',
    icon: 'tabler:edit',
    keywords: ['rename', 'title', 'edit', 'conversation name'],
    // useCommandContext turns an empty id into undefined, so a conversation without an id is not
    // offered for renaming. The action raises a counter instead of setting a flag: each request is
    // then a change that can be noticed, even the second in a row, and nobody has to reset it.
    isVisible: context => inConversation(context) && !context.isTransientConversation && context.activeConversationId !== undefined,
    execute: onPage(() => void useUiFlags().requestEditConversationTitleTick.value++),
  },
  {
    name: 'toggleSidebar',
    icon: 'tabler:layout-sidebar',
    keywords: ['sidebar', 'panel'],
    shortcutId: 'general.toggle-sidebar',
    // hasSidebar is false in zen mode and in layouts other than "shell" and "panel", so the
    // command is missing where there is nothing to toggle.
    isVisible: context => context.hasSidebar && isPageFree(context),
    execute: toggleSidebar,
  },
  {
    name: 'quickSelectEnvironment',
    icon: 'tabler:trees',
    keywords: ['environment', 'variables'],
    shortcutId: 'general.quick-select-environment',
    // Has neither isVisible nor a page to open, so ofRoom leaves it listed in every context, even
    // while an overlay covers the page. The same holds for the dialogs below that have no test.
    execute: () => void (useUiFlags().isEnvironmentVariableQuickSelectorVisible.value = true),
  },
  {
    name: 'openNotifications',
    icon: 'tabler:bell',
    keywords: ['notifications', 'messages', 'history'],
    execute: () => void (useUiFlags().isNotificationsVisible.value = true),
  },
  {
    name: 'openLogViewer',
    icon: 'tabler:file-text',
    keywords: ['log', 'debug', 'output'],
    isDesktopOnly: true,
    // ofRoom leaves out a command marked isDesktopOnly unless the program runs as an app, so this
    // action is not offered in a browser.
    execute: () => void (useUiFlags().isLogViewerVisible.value = true),
  },
  {
    name: 'openInsights',
    icon: 'tabler:chart-histogram',
    keywords: ['usage', 'tokens', 'cost', 'statistics', 'charts'],
    execute: () => void (useUiFlags().isInsightsDialogVisible.value = true),
  },
  {
    name: 'openKeyboardShortcutsHelp',
    icon: 'tabler:keyboard',
    keywords: ['keys', 'shortcuts', 'help'],
    shortcutId: 'general.show-keyboard-shortcuts-help',
    execute: () => void (useUiFlags().isKeyboardShortcutsHelpVisible.value = true),
  },
  {
    name: 'checkForAppUpdates',
    section: 'desktop',
    icon: 'tabler:refresh',
    keywords: ['updates', 'app update', 'application update'],
    // Ignores the context: whether updates are offered depends on the updater alone. The value is
    // read with each ranking, not copied when the list is made.
    isVisible: () => offersUpdates,
    execute: checkForUpdates,
  },
  {
    name: 'openSettings',
    section: 'settings',
    icon: 'tabler:settings',
    keywords: ['preferences', 'options'],
    shortcutId: 'general.settings',
    to: '/settings/general',
  },
  {
    name: 'openEnvironments',
    section: 'settings',
    icon: 'tabler:trees',
    keywords: ['environment', 'variables'],
    shortcutId: 'general.open-environments',
    to: '/settings/environments',
  },
  {
    name: 'openKeyboardShortcuts',
    section: 'settings',
    icon: 'tabler:keyboard',
    keywords: ['keys', 'bindings'],
    shortcutId: 'general.show-keyboard-shortcuts',
    to: '/settings/keyboard-shortcuts',
  },
  {
    name: 'openNotificationsSettings',
    section: 'settings',
    icon: 'tabler:bell',
    keywords: ['notifications'],
    isDesktopOnly: true,
    to: '/settings/notifications',
  },
  { name: 'openLogViewerSettings', section: 'settings', icon: 'tabler:file-text', keywords: ['log'], isDesktopOnly: true, to: '/settings/log-viewer' },
]
