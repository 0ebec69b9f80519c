/*
 * Builds the table of shortcuts from which the program starts: an id, the key of its name, a
 * category and, where there is one, a default binding. Small helpers make the bindings and the
 * shared options, and one factory derives the rest from the id. An entry without a binding is
 * still listed, so its id exists although no key leads to it by default.
 */
import type { KeyBinding } from './keyBinding.ts'
import type { ShortcutDefinition } from './shortcutRegistry.ts'
import { createPlatformBinding } from './keyBinding.ts'

const primary = (key: string) => createPlatformBinding(key)
/**
 * The flags after the key go by position: the first and third are set here, the first and second
 * in primaryAlt. Mixing them up would give a shortcut the keys of another group, such as "e",
 * which both helpers use.
 */
const primaryShift = (key: string) => createPlatformBinding(key, true, false, true)
const primaryAlt = (key: string) => createPlatformBinding(key, true, true)

/**
 * Leaves out id, name and defaultBinding, so that the options, which are spread last, are not
 * meant to replace them.
 */
type Options = Pick<ShortcutDefinition, 'enableInZenMode' | 'repeats' | 'badge' | 'category' | 'within'>

/** The id's first part names the category, unless the options do. */
function shortcut(id: string, defaultBinding?: KeyBinding, options?: Options): ShortcutDefinition {
  // "general.settings" gets the name "keyboardShortcuts.names.general.settings" and the category
  // "general". Renaming an id therefore changes its message key as well, and perhaps its category.
  // The options must come last: "workspace-git-diff.next-file" would otherwise stay in
  // "workspace-git-diff" instead of "agentMode".
  return { id, name: `keyboardShortcuts.names.${id}`, category: id.split('.')[0], defaultBinding, ...options }
}

/**
 * Shared by many entries, some of which spread it to add "repeats". The factory copies its fields
 * into each definition, so no entry holds this object itself.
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
