/*
 * Keeps one shared set of choices for how diffs look and builds the menu that edits it. The
 * choices sit in local storage behind a global state, so callers all get the same reactive value.
 * The menu's entries read the settings object they are given through functions and write straight
 * into it; with the shared object, that write is also what stores the choice.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { createGlobalState, useLocalStorage } from '@vueuse/core'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'

/** How differences are shown, everywhere in the program. */
export interface DiffDisplaySettings {
  viewMode: 'unified' | 'split'
  /** What marks a changed line beside its number. */
  indicators: 'bars' | 'classic' | 'none'
  /** What is marked inside a changed line. */
  lineDiff: 'word' | 'char' | 'none'
  backgrounds: boolean
  wrap: boolean
  lineNumbers: boolean
}

const DEFAULTS: DiffDisplaySettings = { viewMode: 'unified', indicators: 'bars', lineDiff: 'word', backgrounds: true, wrap: true, lineNumbers: true }

/**
 * mergeDefaults fills in keys that a stored object lacks, so a setting added to DEFAULTS later is
 * not undefined for someone with older stored choices. The spread hands over a copy, which keeps
 * changed settings from writing into DEFAULTS.
 */
export const useDiffDisplaySettings = createGlobalState(() => useLocalStorage('agentMode.diffDisplay', { ...DEFAULTS }, { mergeDefaults: true }))

/** The choices of a menu for one view; `copyText` answers what "Copy Diff" takes along. */
export function diffViewMenu(settings: DiffDisplaySettings, copyText: () => string): MenuItem[] {
  // Key ties a value to its setting, so 'split' cannot be given for lineDiff. The check mark is a
  // function because the menu stays open after a click, and a plain boolean would keep its old
  // state.
  const choice = <Key extends keyof DiffDisplaySettings>(key: Key, value: DiffDisplaySettings[Key], label: string): MenuItem =>
    ({ label: t(`agentMode.diff.${label}`), checked: () => settings[key] === value, keepOpenOnClick: true, command: () => (settings[key] = value) })
  const flag = (key: 'backgrounds' | 'wrap' | 'lineNumbers'): MenuItem =>
    ({ label: t(`agentMode.diff.${key}`), checked: () => settings[key], keepOpenOnClick: true, command: () => (settings[key] = !settings[key]) })
  // An empty text disables the copy entry. The text is asked for again on the click, so what is
  // copied is current.
  return [
    {
      label: t('agentMode.diff.viewMode'),
      icon: 'tabler:layout-columns',
      items: [choice('viewMode', 'unified', 'unified'), choice('viewMode', 'split', 'split')],
    },
    { separator: true },
    {
      label: t('agentMode.diff.indicators'),
      icon: 'tabler:plus-minus',
      items: [choice('indicators', 'bars', 'bars'), choice('indicators', 'classic', 'classic'), choice('indicators', 'none', 'none')],
    },
    {
      label: t('agentMode.diff.lineDiff'),
      icon: 'tabler:letter-case',
      items: [choice('lineDiff', 'word', 'word'), choice('lineDiff', 'char', 'char'), choice('lineDiff', 'none', 'none')],
    },
    { separator: true },
    flag('backgrounds'),
    flag('wrap'),
    flag('lineNumbers'),
    { separator: true },
    { label: t('agentMode.diff.copy'), icon: 'tabler:copy', disabled: () => !copyText(), command: () => void copyOrTell(copyText()) },
  ]
}
