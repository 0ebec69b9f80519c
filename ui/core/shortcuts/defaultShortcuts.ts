import type { KeyBinding } from './keyBinding.ts'
import type { ShortcutDefinition } from './shortcutRegistry.ts'
import { createPlatformBinding } from './keyBinding.ts'

const primary = (key: string) => createPlatformBinding(key)
const primaryShift = (key: string) => createPlatformBinding(key, true, false, true)
const primaryAlt = (key: string) => createPlatformBinding(key, true, true)

type Options = Pick<ShortcutDefinition, 'isGlobal' | 'enableInZenMode' | 'badge'>

/** The id's first part names the category, except where one is given. */
function shortcut(id: string, name: string, defaultBinding?: KeyBinding, options?: Options): ShortcutDefinition {
  return { id, name, category: id.split('.')[0], defaultBinding, isGlobal: true, ...options }
}

const always = { enableInZenMode: true }

/** Every shortcut of the program. Whoever acts on one subscribes to its id. */
export const defaultShortcuts: ShortcutDefinition[] = [
  shortcut('general.settings', 'Open Settings', primary(',')),
  shortcut('general.show-keyboard-shortcuts', 'Keyboard Shortcuts', primaryAlt('k')),
  shortcut('general.show-keyboard-shortcuts-help', 'Keyboard Shortcuts Help', primary('/'), always),
  shortcut('general.open-environments', 'Open Environments', primaryAlt('e')),
  shortcut('general.quick-select-environment', 'Quick Select Environment Variable', primaryShift('e')),
  shortcut('general.global-toggle-app', 'Show or Hide the App', undefined, { badge: 'Global' }),
  shortcut('general.new-conversation', 'New Conversation', primaryShift('o')),
  shortcut('general.new-split', 'New Split', primaryShift('s')),
  shortcut('general.toggle-sidebar', 'Toggle Sidebar', primary('b')),
  shortcut('navigation.open-model-hub', 'Open Model Hub', primaryShift('m')),
  shortcut('navigation.open-remote-models', 'Open Remote Models'),
  shortcut('navigation.open-local-models', 'Open Local Models', primaryAlt('l')),
  shortcut('navigation.open-mlx-models', 'Open MLX Models'),
  shortcut('navigation.open-model-squad', 'Open Model Squad'),
  shortcut('navigation.open-toolbox', 'Open Toolbox', primaryAlt('t')),
  shortcut('navigation.open-tools-tab', 'Open Tools'),
  shortcut('navigation.open-toolsets-tab', 'Open Toolsets'),
  shortcut('navigation.open-live-contexts-tab', 'Open Live Contexts'),
  shortcut('navigation.open-personas', 'Open Persona Studio', primaryAlt('p')),
  shortcut('navigation.open-turnstiles', 'Open Turnstiles'),
  shortcut('navigation.open-knowledge-stack', 'Open Knowledge Stacks', primaryAlt('s')),
  shortcut('navigation.open-prompts-library', 'Open Prompt Studio', primaryShift('p')),
  shortcut('appearance.toggle-theme', 'Toggle Theme', primaryShift('l'), always),
  shortcut('appearance.cycle-accent-color', 'Cycle Accent Color'),
  shortcut('appearance.cycle-mode', 'Cycle Mode', undefined, always),
  shortcut('appearance.toggle-zen-mode', 'Toggle Zen Mode', primaryShift('z'), always),
  shortcut('appearance.cycle-font-style', 'Cycle Font Style'),
  shortcut('appearance.cycle-code-theme', 'Cycle Code Theme'),
  shortcut('appearance.increase-font-size', 'Increase Font Size', primary('='), always),
  shortcut('appearance.decrease-font-size', 'Decrease Font Size', primary('-'), always),
  shortcut('appearance.reset-font-size', 'Reset Font Size', primary('0'), always),
  shortcut('conversation.toggle-send-on-enter', 'Change How Enter Sends'),
  shortcut('conversation.remove-split', 'Remove Split', primaryShift('x')),
  shortcut('conversation.hide-split', 'Hide Split', primaryShift('h')),
]
