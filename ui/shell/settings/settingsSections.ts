import { isRunningAsApp } from '#ui/core/desktop.ts'

interface SettingsSection {
  /** Last part of the page's address. */
  key: string
  /** Message key, with a count for those that name one thing and many. */
  label: string
  count?: number
  /** Message key of the line beside the title. */
  subtitle?: string
  icon: string
  group: string
  isDesktopOnly?: boolean
  /** Takes the whole page: its lines are long. */
  isWide?: boolean
}

const sections: SettingsSection[] = [
  { key: 'general', label: 'settings.general', icon: 'tabler:home-cog', group: 'app' },
  { key: 'appearance', label: 'settings.appearance', icon: 'tabler:palette', group: 'app' },
  { key: 'environments', label: 'environment.title', count: 2, icon: 'tabler:trees', group: 'app' },
  { key: 'keyboard-shortcuts', label: 'keyboardShortcuts.title', icon: 'tabler:keyboard', group: 'app' },
  { key: 'notifications', label: 'notifications.title', icon: 'tabler:bell', group: 'app', isDesktopOnly: true },
  { key: 'log-viewer', label: 'logViewer.title', icon: 'tabler:file-text', group: 'app', isDesktopOnly: true, isWide: true },
  { key: 'model-providers', label: 'modelHub.languageModelsProviders.title', subtitle: 'modelHub.languageModelsProviders.subtitle', icon: 'tabler:apps', group: 'providersAndEngines' },
  { key: 'model-squad', label: 'modelSquad.title', icon: 'tabler:topology-star', group: 'models' },
]

/** The sections that this build has, in the order of the navigation. */
export const settingsSections = sections.filter(({ isDesktopOnly }) => isRunningAsApp || !isDesktopOnly)

/** Single settings that the search finds, each by its section and the name of its texts. */
const searchEntries: [section: string, name: string][] = [
  ['general', 'language'],
  ['general', 'systemPromptEmptyState'],
  ['general', 'autoArchive'],
  ['general', 'workspaceLock'],
  ['general', 'appInfo'],
  ['appearance', 'theme'],
  ['appearance', 'interfaceMood'],
  ['appearance', 'interfaceAccent'],
  ['appearance', 'fontSize'],
  ['general', 'renderingModules'],
  ['environments', 'environments'],
  ['keyboard-shortcuts', 'keyboardShortcuts'],
  ['model-providers', 'modelProviders'],
  ['model-squad', 'modelSquad'],
  ['notifications', 'notifications'],
  ['log-viewer', 'logViewer'],
]

const kebab = (name: string) => name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)

export const settingsSearchEntries = searchEntries
  .filter(([section]) => settingsSections.some(({ key }) => key === section))
  .map(([section, name]) => ({ section, searchId: `${section}.${kebab(name)}`, texts: `studio3.settings.search.entries.${name}` }))
