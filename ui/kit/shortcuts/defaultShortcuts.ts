/*
 * Declares the program's shortcuts as plain data: an id, message keys for its texts, default keys
 * and a few options. The helpers build the bindings, and shortcut() derives the name's message key
 * and the category from the id, so that a row in the list stays short. The keyboard shortcuts
 * store registers the list when it loads and then lays the user's stored combinations over the
 * defaults. Since those are stored by id, renaming an id here would cut a shortcut off from the
 * keys a user chose for it.
 */
import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import type { ShortcutDefinition } from './shortcutRegistry.ts'
import { createPlatformBinding } from '#ui/core/typing/keyBinding.ts'

/**
 * Leaves the modifiers to the defaults of createPlatformBinding. The store's tests reach such a
 * binding with Ctrl and the key, as Ctrl+K for the command palette.
 */
const primary = (key: string) => createPlatformBinding(key)
/**
 * The flags go by position: the false is the place that primaryAlt turns on, and the last true
 * adds Shift. Keys are given in lower case although Shift makes the keyboard write a capital: a
 * pressed "S" with Ctrl and Shift still finds primaryShift('s').
 */
const primaryShift = (key: string) => createPlatformBinding(key, true, false, true)
/**
 * Swapping this with primaryShift would move defaults onto each other: "e", "l", "p" and "s" are
 * used with both, such as primaryAlt('p') for the personas and primaryShift('p') for the prompts
 * library.
 */
const primaryAlt = (key: string) => createPlatformBinding(key, true, true)

/** Message keys, mostly those of the same command in the palette. Whole, so that the build finds the texts. */
const DESCRIPTIONS: Record<string, string> = {
  'general.command-palette': 'commandPalette.placeholder',
  'general.show-keyboard-shortcuts': 'commandPalette.commands.openKeyboardShortcuts.description',
  'general.show-keyboard-shortcuts-help': 'commandPalette.commands.openKeyboardShortcutsHelp.description',
  'general.open-environments': 'commandPalette.commands.openEnvironments.description',
  'general.quick-select-environment': 'commandPalette.commands.quickSelectEnvironment.description',
  'general.global-toggle-app': 'keyboardShortcuts.descriptions.global-toggle-app',
  'general.new-conversation': 'commandPalette.commands.newConversation.description',
  'general.new-split': 'commandPalette.commands.newSplit.description',
  'general.toggle-sidebar': 'commandPalette.commands.toggleSidebar.description',
  'general.toggle-workspace': 'keyboardShortcuts.descriptions.toggle-workspace',
  'navigation.open-model-hub': 'commandPalette.commands.openRemoteModels.description',
  'navigation.open-remote-models': 'commandPalette.commands.openRemoteModels.description',
  'navigation.open-local-models': 'commandPalette.commands.openLocalModels.description',
  'navigation.open-mlx-models': 'commandPalette.commands.openMLXModels.description',
  'navigation.open-model-squad': 'keyboardShortcuts.descriptions.open-model-squad',
  'navigation.open-toolbox': 'commandPalette.commands.openTools.description',
  'navigation.open-tools-tab': 'commandPalette.commands.openTools.description',
  'navigation.open-toolsets-tab': 'commandPalette.commands.openToolsets.description',
  'navigation.open-live-contexts-tab': 'commandPalette.commands.openLiveContexts.description',
  'navigation.open-personas': 'commandPalette.commands.openPersonas.description',
  'navigation.open-turnstiles': 'commandPalette.commands.openTurnstiles.description',
  'navigation.open-knowledge-stack': 'commandPalette.commands.openKnowledgeStack.description',
  'navigation.open-prompts-library': 'commandPalette.commands.openPromptsLibrary.description',
  'appearance.toggle-theme': 'commandPalette.commands.setTheme.description',
  'appearance.cycle-accent-color': 'commandPalette.commands.setAccentColor.description',
  'appearance.cycle-mode': 'commandPalette.commands.setMode.description',
  'appearance.toggle-zen-mode': 'commandPalette.commands.setMode.zen.description',
  'conversation.toggle-send-on-enter': 'keyboardShortcuts.descriptions.toggle-send-on-enter',
  'conversation.hide-split': 'keyboardShortcuts.descriptions.hide-split',
}

/**
 * What a row may add beyond its id and keys. Name and description are not among them, because
 * shortcut() looks them up by the id. The badge is a message key like the other texts, and
 * "within" is a CSS selector for the element that must hold the focus.
 */
type Options = Pick<ShortcutDefinition, 'enableInZenMode' | 'repeats' | 'badge' | 'category' | 'within'>

/** The id's first part names the category, unless the options do. */
function shortcut(id: string, defaultBinding?: KeyBinding, options?: Options): ShortcutDefinition {
  // For "general.new-split" this gives the name key "keyboardShortcuts.names.general.new-split"
  // and the category "general". The options are spread last so that their category replaces the
  // derived one: "workspace-git-diff.next-file" would otherwise get "workspace-git-diff", which
  // the list of categories does not have. An id without an entry in DESCRIPTIONS, such as
  // "general.settings", has an undefined description, and the store then translates none.
  return { id, name: `keyboardShortcuts.names.${id}`, description: DESCRIPTIONS[id], category: id.split('.')[0], defaultBinding, ...options }
}

/**
 * Shared by several rows, so it must not be changed in place. Rows that also repeat while held
 * spread it into a new object. The store passes the current zen mode along with each trigger,
 * which is what this flag is for.
 */
const always = { enableInZenMode: true }

/** The system listens for this shortcut's keys, not the page. */
export const GLOBAL_TOGGLE = 'general.global-toggle-app'

/** In this panel plain letters work besides the user's keys. The shortcuts' names tell them: "Next File (J)". */
const inDiffPanel = { category: 'agentMode', within: '[data-workspace-git-diff-panel]', enableInZenMode: true }

/** Every shortcut of the program. Code that acts on one subscribes to its id. */
export const defaultShortcuts: ShortcutDefinition[] = [
  shortcut('general.command-palette', primary('k'), always),
  shortcut('general.settings', primary(',')),
  shortcut('general.show-keyboard-shortcuts', primaryAlt('k')),
  shortcut('general.show-keyboard-shortcuts-help', primary('/'), always),
  shortcut('general.open-environments', primaryAlt('e')),
  shortcut('general.quick-select-environment', primaryShift('e')),
  shortcut(GLOBAL_TOGGLE, undefined, { badge: 'keyboardShortcuts.global' }),
  shortcut('general.new-conversation', primaryShift('o')),
  shortcut('general.new-split', primaryShift('s')),
  shortcut('general.toggle-sidebar', primary('b')),
  shortcut('general.toggle-workspace'),
  shortcut('navigation.open-model-hub', primaryShift('m')),
  shortcut('navigation.open-remote-models'),
  shortcut('navigation.open-local-models', primaryAlt('l')),
  shortcut('navigation.open-mlx-models'),
  shortcut('navigation.open-model-squad'),
  shortcut('navigation.open-toolbox', primaryAlt('t')),
  shortcut('navigation.open-tools-tab'),
  shortcut('navigation.open-toolsets-tab'),
  shortcut('navigation.open-live-contexts-tab'),
  shortcut('navigation.open-personas', primaryAlt('p')),
  shortcut('navigation.open-turnstiles'),
  shortcut('navigation.open-knowledge-stack', primaryAlt('s')),
  shortcut('navigation.open-prompts-library', primaryShift('p')),
  shortcut('appearance.toggle-theme', primaryShift('l'), always),
  shortcut('appearance.cycle-accent-color'),
  shortcut('appearance.cycle-mode', undefined, always),
  shortcut('appearance.toggle-zen-mode', primaryShift('d'), always),
  shortcut('appearance.cycle-font-style'),
  shortcut('appearance.cycle-code-theme'),
  shortcut('appearance.increase-font-size', primary('='), { ...always, repeats: true }),
  shortcut('appearance.decrease-font-size', primary('-'), { ...always, repeats: true }),
  shortcut('appearance.reset-font-size', primary('0'), always),
  shortcut('conversation.search', undefined, always),
  shortcut('conversation.toggle-send-on-enter'),
  shortcut('conversation.remove-split', primaryShift('x')),
  shortcut('conversation.hide-split', primaryShift('h')),
  shortcut('workspace-git-diff.next-file', undefined, { ...inDiffPanel, repeats: true }),
  shortcut('workspace-git-diff.previous-file', undefined, { ...inDiffPanel, repeats: true }),
  shortcut('workspace-git-diff.next-change', undefined, { ...inDiffPanel, repeats: true }),
  shortcut('workspace-git-diff.previous-change', undefined, { ...inDiffPanel, repeats: true }),
  shortcut('workspace-git-diff.stage-file', undefined, inDiffPanel),
  shortcut('workspace-git-diff.unstage-file', undefined, inDiffPanel),
  shortcut('workspace-git-diff.toggle-files', undefined, inDiffPanel),
]
