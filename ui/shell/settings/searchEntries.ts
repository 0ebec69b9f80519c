/*
 * Lists what the settings search can find in the general, appearance and data sections. Entries
 * hold translation keys instead of texts, and extra search words are functions, so both are
 * translated only when settingsSearchItems() in settingsSections.ts builds its list. That code
 * also expands entries given as a bare string and drops those that do not fit the build. An
 * entry's id becomes the end of its address, so changing one breaks links to that setting.
 */
import type { SettingsSearchEntry } from '#ui/core/room.ts'
import { hasAddress } from '#shared/addresses.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { DEFAULT_RENDERING_MODULES } from '#ui/data/settings/mirroredSettings.ts'
import { APP_THEMES, FONT_STYLES, WORKSPACE_MODES } from '#ui/kit/appearance/appearanceStore.ts'
import { codeThemeList } from '#ui/kit/appearance/codeThemes.ts'
import { COLOR_NAMES } from '#ui/kit/appearance/colorNames.ts'
import { ACCENT_IDS, BASE_IDS } from '#ui/kit/appearance/palettes.ts'
import { offersUpdates } from '../appUpdate/appUpdater.ts'

/**
 * Builds both keys from one name: "localeFile" gives "localeFileTitle" and
 * "localeFileDescription". What is passed as more is spread last, so it can add conditions and
 * words or replace a key.
 */
function general(id: string, name: string, more?: Partial<SettingsSearchEntry>): SettingsSearchEntry {
  return { id, title: `studio3.settings.general.${name}Title`, description: `studio3.settings.general.${name}Description`, ...more }
}

/**
 * Unlike general(), the title key has no suffix: "fontStyle" is the title and
 * "fontStyleDescription" the description.
 */
function appearance(id: string, name: string, words?: () => string[]): SettingsSearchEntry {
  return { id, title: `studio3.settings.appearance.${name}`, description: `studio3.settings.appearance.${name}Description`, words }
}

/**
 * Returns a function instead of the words. Translating at once would happen while the module loads
 * and fix the words in the language of that moment.
 */
const choices = (names: readonly string[], section: string) => () => names.map(name => t(`${section}.${name}`))

/**
 * Conditions are decided at different times. isOffered and isDesktopOnly are checked whenever the
 * search list is built, while offersUpdates is read once, when this module loads. A bare string
 * such as 'expertMode' gets the id "expert-mode" and takes its texts from
 * "studio3.settings.search.entries.expertMode".
 */
export const generalSearchEntries: (string | SettingsSearchEntry)[] = [
  { id: 'ui-language', title: 'settings.language.localeLabel', description: 'studio3.settings.general.uiLanguageDescription' },
  general('locale-file', 'localeFile'),
  general('language-cache', 'clearLanguageCache', { isOffered: () => hasAddress('translations') }),
  general('rtl', 'rtl'),
  general('spellcheck', 'spellcheck', { words: () => isRunningAsApp ? [t('studio3.settings.general.spellcheckDictionaries')] : [] }),
  'expertMode',
  'systemPromptEmptyState',
  general('message-timestamps', 'messageTimestamps'),
  { id: 'mini-map', title: 'miniMap.title', description: 'miniMap.description' },
  { id: 'auto-archive', title: 'settings.conversation.autoArchive.title', description: 'settings.conversation.autoArchive.description' },
  {
    id: 'rendering-modules',
    title: 'studio3.settings.search.entries.renderingModules.title',
    description: 'studio3.settings.search.entries.renderingModules.description',
    words: choices(DEFAULT_RENDERING_MODULES, 'studio3.settings.renderingModules'),
  },
  general('shown-add-ons', 'shownAddOns', { words: () => [t('studio3.settings.general.addOnsTitle')] }),
  {
    id: 'workspace-lock',
    title: 'studio3.settings.search.entries.workspaceLock.title',
    description: 'studio3.settings.search.entries.workspaceLock.description',
    // One text may hold several search words, since all words of an entry are joined with spaces
    // in the end.
    words: () => [t('studio3.settings.search.entries.workspaceLock.keywords')],
  },
  { id: 'app-info', title: 'studio3.settings.general.appInfoTitle', description: 'studio3.settings.search.entries.appInfo.description' },
  ...offersUpdates ? [general('update-channel', 'updateChannel'), general('automatic-updates', 'automaticUpdates')] : [],
  general('web-security', 'webSecurity', { isDesktopOnly: true }),
  { id: 'app-data', title: 'studio3.settings.general.appDataTitle', isDesktopOnly: true },
  general('logs', 'logs', { isDesktopOnly: true }),
  general('help', 'help', { isOffered: () => hasAddress('documentation') || hasAddress('changelog') }),
  general('reset', 'reset'),
]

/**
 * Names of the values serve as search words, so that "dark" leads to the colour preference. Where
 * they are mixed with another text, choices() is called inside an outer function, hence the second
 * pair of brackets. Code themes are found by their labels, which are not translated.
 */
export const appearanceSearchEntries: (string | SettingsSearchEntry)[] = [
  appearance(
    'color-preference',
    'colorPreference',
    () => [...choices(APP_THEMES, 'studio3.settings.appearance.themes')(), t('commandPalette.commands.setTheme.keywords')],
  ),
  appearance('workspace-mode', 'workspaceMode', choices(WORKSPACE_MODES, 'studio3.settings.appearance.modes')),
  appearance('font-style', 'fontStyle', choices(Object.keys(FONT_STYLES), 'studio3.settings.appearance.fontStyles')),
  'fontSize',
  appearance('code-theme', 'codeTheme', () => codeThemeList.map(({ label }) => label)),
  {
    id: 'interface-mood',
    title: 'settings.interfaceMood',
    description: 'studio3.settings.search.entries.interfaceMood.description',
    words: choices(BASE_IDS, 'settings.interfaceMoodNames'),
  },
  {
    id: 'interface-accent',
    title: 'settings.accentColor',
    description: 'studio3.settings.search.entries.interfaceAccent.description',
    // COLOR_NAMES holds complete keys, so choices(), which puts a section in front of each name,
    // does not fit.
    words: () => ACCENT_IDS.map(id => t(COLOR_NAMES[id])),
  },
]

/**
 * Keys are written out in full because these texts lie in several parts of the catalogue, so
 * neither helper above can build them.
 */
export const dataSearchEntries: SettingsSearchEntry[] = [
  { id: 'backup', title: 'manageData.backupTitle', description: 'manageData.backupDescription' },
  { id: 'restore', title: 'manageData.restoreTitle', description: 'manageData.restoreDataWarning' },
  { id: 'studio-migration', title: 'settings.dataMigrate.title', description: 'settings.dataMigrate.description' },
  { id: 'lost-and-found', title: 'setting.lostAndFound.title', description: 'setting.lostAndFound.description' },
  { id: 'clear-local-data', title: 'manageData.clearTitle', description: 'manageData.clearDescription' },
]
