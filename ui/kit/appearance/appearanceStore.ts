/*
 * Turns the stored appearance settings into the look of the document and offers the actions that
 * change it. The rows of the settings store are read into one reactive object of choices, from
 * which computed values work out what shows, with a preview laid over some of them. A synchronous
 * watcher writes theme, colours and font to the root element whenever one of its inputs changes.
 * Actions change the choice first and store it afterwards, so the look doesn't wait for the
 * database. The theme is also copied to local storage for the next start.
 */
import type { Result } from '#ui/core/result.ts'
import type { AccentId, BaseId } from './palettes.ts'
import { useLocalStorage, usePreferredDark } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, reactive, shallowRef, watch } from 'vue'
import { isDesktopMac, isRunningAsApp } from '#ui/core/desktop.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { codeThemeList } from './codeThemes.ts'
import { ACCENT_IDS, accentScale, applyScale, BASE_IDS, baseScale } from './palettes.ts'

/**
 * The order is also the order of cycling: system, light, dark, then system again.
 */
export const APP_THEMES = ['system', 'light', 'dark'] as const
export type AppTheme = typeof APP_THEMES[number]
export const WORKSPACE_MODES = ['normal', 'zen', 'focus'] as const
export type WorkspaceMode = typeof WORKSPACE_MODES[number]
type ThemeColor = 'light' | 'dark'

/** Each font style with the font that it brings; none: the system's. */
export const FONT_STYLES = {
  'galaxy-far-away': 'Figtree',
  'everything-everywhere': 'Inter',
  'lord-of-the-loops': 'Atkinson-Hyperlegible',
  'home-alone': undefined,
} as const
export type FontStyle = keyof typeof FONT_STYLES
/**
 * Cycling follows the order in which the styles are written above.
 */
const FONT_STYLE_IDS = Object.keys(FONT_STYLES) as FontStyle[]
const codeThemeIds = codeThemeList.map(({ id }) => id)

export const DEFAULT_FONT_SIZE = 16
export const FONT_SIZE_RANGE = { min: 10, max: 32 }

/**
 * The names under which choices are stored; after a change to one of them, what users chose under
 * the old name is no longer found.
 */
const KEYS = {
  appTheme: 'appearance.preferredTheme',
  accentUniversal: 'appearance.preferredAccent',
  accentLight: 'appearance.preferredAccent.light',
  accentDark: 'appearance.preferredAccent.dark',
  baseUniversal: 'appearance.preferredBase',
  baseLight: 'appearance.preferredBase.light',
  baseDark: 'appearance.preferredBase.dark',
  fontSize: 'appearance.preferredFontSize',
  fontStyle: 'appearance.preferredFontStyle',
  codeThemeLight: 'appearance.preferredCodeTheme.light',
  codeThemeDark: 'appearance.preferredCodeTheme.dark',
  mode: 'appearance.preferredMode',
} as const

/**
 * Guards against stored text that is no longer, or never was, a valid choice. The fallback may be
 * null, where a caller needs to tell "nothing chosen" from a value.
 */
function known<T extends string, F>(list: readonly T[], value: string | null | undefined, fallback: F): T | F {
  return list.find(entry => entry === value) ?? fallback
}

/**
 * Rounds first and then limits: 16.6 becomes 17, and 99 becomes 32. NaN would come through
 * unchanged, so text must be parsed with a fallback before it gets here.
 */
const toFontSize = (size: number): number => Math.min(FONT_SIZE_RANGE.max, Math.max(FONT_SIZE_RANGE.min, Math.round(size)))

/**
 * The entry after the current one, with the first after the last. A value that isn't in the list
 * has index -1 and so leads to the first entry. The list must not be empty.
 */
const following = <T>(list: readonly T[], current: T): T => list[(list.indexOf(current) + 1) % list.length]!

/** What the user has chosen, with the defaults for all else. */
function choicesIn(rows: readonly { key: string, value: string | null }[]) {
  // Should a key occur twice, the later row counts.
  const values = new Map(rows.map(({ key, value }) => [key, value]))
  const stored = (name: keyof typeof KEYS) => values.get(KEYS[name])
  return {
    appTheme: known(APP_THEMES, stored('appTheme'), 'system'),
    accentUniversal: known(ACCENT_IDS, stored('accentUniversal'), 'sky'),
    accentOverrides: { light: known(ACCENT_IDS, stored('accentLight'), null), dark: known(ACCENT_IDS, stored('accentDark'), null) },
    baseUniversal: known(BASE_IDS, stored('baseUniversal'), 'lighter'),
    baseOverrides: { light: known(BASE_IDS, stored('baseLight'), null), dark: known(BASE_IDS, stored('baseDark'), null) },
    fontSize: toFontSize(Number.parseInt(stored('fontSize') ?? '', 10) || DEFAULT_FONT_SIZE),
    fontStyle: known(FONT_STYLE_IDS, stored('fontStyle'), 'galaxy-far-away'),
    codeThemeLight: known(codeThemeIds, stored('codeThemeLight'), 'vitesse-light'),
    codeThemeDark: known(codeThemeIds, stored('codeThemeDark'), 'vitesse-dark'),
    mode: known(WORKSPACE_MODES, stored('mode'), 'normal'),
  }
}

/** Choices that can be tried out before they are made. */
export interface AppearancePreview { appTheme?: AppTheme, mode?: WorkspaceMode, accent?: AccentId, base?: BaseId, splitWidth?: string }

/** How the program looks and how much of it shows. What is chosen here is laid on the document at once. */
export const useAppearanceStore = defineStore('appearanceStore', () => {
  const settings = useSettingsStore()
  const systemPrefersDark = usePreferredDark()

  // One object for the whole life of the store: new rows are copied into it, so everything
  // computed from it stays connected.
  const chosen = reactive(choicesIn(settings.settingRows))
  // The rows come with the settings, and again whenever those are loaded anew or reset.
  watch(() => settings.settingRows, rows => Object.assign(chosen, choicesIn(rows)))

  /** Shown in place of what is chosen, and never stored. */
  const preview = shallowRef<AppearancePreview>({})
  const mode = computed(() => preview.value.mode ?? chosen.mode)

  // Resolves "system" to a real colour, so all that follows only has to deal with light and dark.
  // It changes along with the system's preference.
  const activeThemeColor = computed<ThemeColor>(() => {
    const theme = preview.value.appTheme ?? chosen.appTheme
    if (theme === 'system')
      return systemPrefersDark.value ? 'dark' : 'light'
    return theme
  })
  // The preview comes first, then the choice for the colour that shows, then the shared one. With
  // sky shared and rose for dark, the dark theme shows rose and the light one sky.
  const accent = computed(() => preview.value.accent ?? chosen.accentOverrides[activeThemeColor.value] ?? chosen.accentUniversal)
  const base = computed(() => preview.value.base ?? chosen.baseOverrides[activeThemeColor.value] ?? chosen.baseUniversal)
  // The mode and accent given here include a preview, while `appTheme` and the other choices are
  // those that were made.
  const appearance = computed(() => ({
    ...chosen,
    mode: mode.value,
    accent: accent.value,
    activeThemeColor: activeThemeColor.value,
    activeCodeTheme: activeThemeColor.value === 'dark' ? chosen.codeThemeDark : chosen.codeThemeLight,
  }))

  // Sets or clears everything it is responsible for at each run, so nothing is left over from the
  // look before and it can run any number of times.
  function applyToDocument(): void {
    const root = document.documentElement
    root.dir = settings.isRTLEnabled ? 'rtl' : 'ltr'
    root.classList.toggle('desktop-app', isRunningAsApp)
    root.classList.toggle('desktop-mac', isDesktopMac)
    root.classList.toggle('dark', activeThemeColor.value === 'dark')
    root.classList.toggle('light', activeThemeColor.value === 'light')
    applyScale(root, 'primary', accentScale(accent.value))
    applyScale(root, 'neutral', baseScale(base.value))

    root.style.fontSize = `${chosen.fontSize}px`
    const font = FONT_STYLES[chosen.fontStyle]
    // Goes through all styles to take the class of the former one away. A style without a font
    // gets no class at all, and the property is removed below.
    for (const style of FONT_STYLE_IDS)
      root.classList.toggle(style, font !== undefined && style === chosen.fontStyle)
    if (font)
      root.style.setProperty('--custom-sans-font', font)
    else
      root.style.removeProperty('--custom-sans-font')
  }

  // The getter has to name every reactive value that `applyToDocument` uses, since reads inside
  // the callback aren't tracked; an input missing here would change without showing. With the
  // synchronous flush the document is up to date as soon as a choice is assigned, before anything
  // is stored.
  watch(() => [activeThemeColor.value, accent.value, base.value, chosen.fontSize, chosen.fontStyle, settings.isRTLEnabled], applyToDocument, {
    immediate: true,
    flush: 'sync',
  })

  /** For the next start, before the settings are read (`public/theme.js`). Only now: of two changes at once the storage keeps the first. */
  const lastTheme = useLocalStorage<AppTheme>('appearance.lastTheme', 'system')
  // Follows the choice and not the preview, so a theme that is only tried out doesn't come up at
  // the next start.
  watch(() => chosen.appTheme, theme => void (lastTheme.value = theme), { immediate: true })

  // Null stands for "no choice": when the rows are read again, `known` puts the fallback in its
  // place.
  const save = (name: keyof typeof KEYS, value: string | null) => settings.setSetting(KEYS[name], value, false)

  // The choice shows before it is stored, and the result tells only about the storing. An error
  // doesn't take the choice back here; the same holds for the other setters.
  async function setPreferredTheme(theme: AppTheme): Promise<Result<unknown>> {
    chosen.appTheme = theme
    return save('appTheme', theme)
  }

  // The mode isn't laid on the document; it reaches the interface through `isZenMode`,
  // `isFocusMode` and `appearance`.
  async function setPreferredMode(mode: WorkspaceMode): Promise<Result<unknown>> {
    chosen.mode = mode
    return save('mode', mode)
  }

  /** For both colours, or for one alone; null gives that one the shared choice back. */
  async function setAccent(next: AccentId | null, scope: ThemeColor | 'both' = 'both'): Promise<Result<unknown>> {
    // A new shared accent leaves the choices for single colours alone: with rose set for dark, the
    // dark theme goes on showing rose.
    if (scope === 'both' && next)
      chosen.accentUniversal = next
    else if (scope !== 'both')
      chosen.accentOverrides[scope] = next
    return save(scope === 'both' ? 'accentUniversal' : scope === 'light' ? 'accentLight' : 'accentDark', next)
  }

  async function setBase(next: BaseId | null, scope: ThemeColor | 'both' = 'both'): Promise<Result<unknown>> {
    // As with the accent, null makes sense for a single colour only, because the shared base
    // always has a value.
    if (scope === 'both' && next)
      chosen.baseUniversal = next
    else if (scope !== 'both')
      chosen.baseOverrides[scope] = next
    return save(scope === 'both' ? 'baseUniversal' : scope === 'light' ? 'baseLight' : 'baseDark', next)
  }

  async function setFontSize(size: number): Promise<Result<unknown>> {
    chosen.fontSize = toFontSize(size)
    // Stores the limited size and not the one asked for, so 99 is kept as "32".
    return save('fontSize', String(chosen.fontSize))
  }

  async function setFontStyle(style: FontStyle): Promise<Result<unknown>> {
    chosen.fontStyle = style
    return save('fontStyle', style)
  }

  // Without a colour given, the theme goes to the one showing at the time of the call. The id
  // isn't checked here; an unknown one is replaced by the default when the rows are read again.
  async function setCodeTheme(theme: string, color: ThemeColor = activeThemeColor.value): Promise<Result<unknown>> {
    chosen[color === 'dark' ? 'codeThemeDark' : 'codeThemeLight'] = theme
    return save(color === 'dark' ? 'codeThemeDark' : 'codeThemeLight', theme)
  }

  function cycleCodeTheme(): Promise<Result<unknown>> {
    // Offers only themes made for the colour that shows. If the active theme isn't among them,
    // cycling begins with the first.
    const ids = codeThemeList.filter(({ mode }) => mode === activeThemeColor.value).map(({ id }) => id)
    return setCodeTheme(following(ids, appearance.value.activeCodeTheme))
  }

  /** Changes what shows now: the choice for this colour where there is one, else the shared one. */
  const setVisibleAccent = (next: AccentId) => setAccent(next, chosen.accentOverrides[activeThemeColor.value] ? activeThemeColor.value : 'both')
  // If dark has a base of its own and dark shows, only that one changes; writing the shared base
  // instead would have no visible effect.
  const setVisibleBase = (next: BaseId) => setBase(next, chosen.baseOverrides[activeThemeColor.value] ? activeThemeColor.value : 'both')

  return {
    appearance,
    activeThemeColor,
    isZenMode: computed(() => mode.value === 'zen'),
    isFocusMode: computed(() => mode.value === 'focus'),
    setPreferredTheme,
    setPreferredMode,
    switchToNormalMode: () => setPreferredMode('normal'),
    setAccent,
    setBase,
    setFontSize,
    setFontStyle,
    setCodeTheme,
    // Goes on from the stored choice, even while another theme is previewed.
    cycleTheme: () => setPreferredTheme(following(APP_THEMES, chosen.appTheme)),
    // Goes on from the accent that shows, which may be the one for the current colour alone.
    cycleAccentColor: () => setVisibleAccent(following(ACCENT_IDS, accent.value)),
    setVisibleAccent,
    setVisibleBase,
    previewedSplitWidth: computed(() => preview.value.splitWidth),
    // Replaces the former preview as a whole: a field that is missing in the new one goes back to
    // what was chosen.
    showPreview(choice: AppearancePreview) { preview.value = choice },
    endPreview() { preview.value = {} },
    cycleMode: () => setPreferredMode(following(WORKSPACE_MODES, chosen.mode)),
    cycleFontStyle: () => setFontStyle(following(FONT_STYLE_IDS, chosen.fontStyle)),
    cycleCodeTheme,
    // At a limit of the range the size stays as it is, because `setFontSize` holds it there.
    increaseFontSize: () => setFontSize(chosen.fontSize + 1),
    decreaseFontSize: () => setFontSize(chosen.fontSize - 1),
    resetFontSize: () => setFontSize(DEFAULT_FONT_SIZE),
  }
})
