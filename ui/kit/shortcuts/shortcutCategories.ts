/*
 * Sorts, searches and labels shortcuts for the screens that list them. The functions are pure:
 * they take the shortcuts as given and return new lists or maps, in the order of the input. A
 * search goes either by text or by recorded keys, depending on the mode.
 */
import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import type { KeyboardShortcut } from './shortcutRegistry.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { bindingsEqual, formatShortcutBinding } from '#ui/core/typing/keyBinding.ts'

export type ShortcutSearchMode = 'name' | 'shortcut'

export interface ShortcutCategory {
  value: string
  /** Message key. */
  label: string
  /**
   * Icon name with its set in front, as in "tabler:home".
   */
  icon: string
}

/** "all" only filters; no shortcut has it. */
export const SHORTCUT_CATEGORIES: ShortcutCategory[] = [
  { value: 'all', label: 'keyboardShortcuts.categories.all', icon: 'tabler:list' },
  { value: 'general', label: 'keyboardShortcuts.categories.general', icon: 'tabler:home' },
  { value: 'navigation', label: 'keyboardShortcuts.categories.navigation', icon: 'tabler:compass' },
  { value: 'conversation', label: 'keyboardShortcuts.categories.conversation', icon: 'tabler:message' },
  { value: 'agentMode', label: 'keyboardShortcuts.categories.agentMode', icon: 'tabler:robot' },
  { value: 'appearance', label: 'keyboardShortcuts.categories.appearance', icon: 'tabler:palette' },
]

/** A category that is not in the list is shown as the last one. */
export function shortcutCategoryMeta(category: string | undefined): ShortcutCategory {
  return SHORTCUT_CATEGORIES.find(({ value }) => value === category) ?? SHORTCUT_CATEGORIES.at(-1)!
}

/**
 * With one of the two missing, the shortcut counts as customized: keys were added or taken away.
 * With both missing it does not.
 */
export function isShortcutCustomized({ binding, defaultBinding }: Pick<KeyboardShortcut, 'binding' | 'defaultBinding'>): boolean {
  if (!binding || !defaultBinding)
    return Boolean(binding) !== Boolean(defaultBinding)
  return formatShortcutBinding(binding) !== formatShortcutBinding(defaultBinding)
}

interface ShortcutFilter { mode: ShortcutSearchMode, text: string, binding?: KeyBinding }

export function filterShortcuts<Shortcut extends KeyboardShortcut>(shortcuts: readonly Shortcut[], { mode, text, binding }: ShortcutFilter): Shortcut[] {
  // While no keys are recorded yet, this mode falls through to the filter below, which then lets
  // each shortcut pass.
  if (mode === 'shortcut' && binding)
    return shortcuts.filter(shortcut => shortcut.binding && bindingsEqual(shortcut.binding, binding))
  // The line break keeps the name's last word apart from the description's first. A missing
  // description joins as an empty text.
  return shortcuts.filter(({ name, description }) => mode !== 'name' || holdsWords([name, description].join('\n'), text))
}

export function groupShortcutsByCategory<Shortcut extends KeyboardShortcut>(shortcuts: readonly Shortcut[]): Map<string, Shortcut[]> {
  // Groups appear in the order in which their first shortcut comes. A missing or empty category
  // goes to "appearance", the same one that shortcutCategoryMeta falls back to.
  return Map.groupBy(shortcuts, ({ category }) => category || 'appearance')
}
