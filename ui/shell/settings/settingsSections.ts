/*
 * Collects the settings sections that rooms have added, keeps those that fit this build, and turns
 * them and their entries into search items. The same condition is applied to sections and entries,
 * so an entry of a dropped section is never reached. Texts are translated on each call.
 */
import type { SettingsSearchEntry, SettingsSection } from '#ui/core/room.ts'
import type { ShellSearchItem } from '#ui/kit/studio/searchItems.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { additions } from '#ui/core/room.ts'

/**
 * The position here is the order of the groups. A group that is missing would get -1 and stand
 * before all others.
 */
const GROUPS: SettingsSection['group'][] = ['app', 'providersAndEngines', 'models', 'insights', 'integrations', 'data']

/**
 * Without isOffered an item counts as offered; only an explicit false hides it.
 */
function isOfThisBuild({ isDesktopOnly, isOffered }: Pick<SettingsSearchEntry, 'isDesktopOnly' | 'isOffered'>): boolean {
  return (isRunningAsApp || !isDesktopOnly) && isOffered?.() !== false
}

/** The sections that this build has, in the order of the navigation. */
export function settingsSections(): SettingsSection[] {
  // filter() makes a new array, so the sort does not reorder the list that additions() returned.
  // Within a group, order decides.
  return additions('settings')
    .filter(isOfThisBuild)
    .sort((a, b) => GROUPS.indexOf(a.group) - GROUPS.indexOf(b.group) || a.order - b.order)
}

export function subtitleOf({ subtitle }: Pick<SettingsSection, 'subtitle'>): string | undefined {
  const key = typeof subtitle === 'function' ? subtitle() : subtitle
  return key && t(key)
}

/**
 * "systemPromptEmptyState" becomes "system-prompt-empty-state".
 */
const kebab = (name: string) => name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)

function entryOf(name: string): SettingsSearchEntry {
  const texts = `studio3.settings.search.entries.${name}`
  return { id: kebab(name), title: `${texts}.title`, description: `${texts}.description` }
}

interface SettingsSearchItem extends ShellSearchItem { section: string, icon: string, to: string }

/** Every page and setting of this build, with the address at which it stands. */
export function settingsSearchItems(): SettingsSearchItem[] {
  // The section's name is among the words of each entry, so a search may combine it with the name
  // of a setting. The address repeats the key in its hash: entry "rtl" of "general" stands at
  // "/settings/general#general.rtl".
  return settingsSections().flatMap(({ key, label, count = 1, subtitle, icon, searchEntries = [] }) => {
    const section = t(label, { count })
    const page = { label: section, description: subtitleOf({ subtitle }), section: t('settings.title'), icon, to: `/settings/${key}` }
    const entries = searchEntries
      .map(entry => typeof entry === 'string' ? entryOf(entry) : entry)
      .filter(isOfThisBuild)
      .map(({ id, title, description, words }) => ({
        label: t(title),
        description: description && t(description),
        words: [section, ...words?.() ?? []].join(' '),
        section,
        icon,
        to: `/settings/${key}#${key}.${id}`,
      }))
    // Leaves out a page whose entry has the same name.
    return entries.some(entry => entry.label === section) ? entries : [page, ...entries]
  })
}
