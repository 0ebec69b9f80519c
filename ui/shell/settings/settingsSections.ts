import type { SettingsSection } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { additions } from '#ui/core/room.ts'

const GROUPS: SettingsSection['group'][] = ['app', 'providersAndEngines', 'models', 'integrations', 'data']

/** The sections that this build has, in the order of the navigation. */
export function settingsSections(): SettingsSection[] {
  return additions('settings')
    .filter(({ isDesktopOnly }) => isRunningAsApp || !isDesktopOnly)
    .sort((a, b) => GROUPS.indexOf(a.group) - GROUPS.indexOf(b.group) || a.order - b.order)
}

const kebab = (name: string) => name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)

/** Single settings that the search finds: where they stand and what they are called. */
export function settingsSearchEntries(): { section: string, searchId: string, texts: string }[] {
  return settingsSections().flatMap(({ key, searchEntries = [] }) =>
    searchEntries.map(name => ({ section: key, searchId: `${key}.${kebab(name)}`, texts: `studio3.settings.search.entries.${name}` })))
}
