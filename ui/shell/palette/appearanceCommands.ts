/*
 * Builds the settings commands whose options can be tried before they are chosen: theme, mode,
 * split width, accent and base colour. choiceCommand turns one description into a parent command
 * with a child for each option. The palette store calls a child's preview when it becomes
 * selected, revertPreview when the selection moves on or the palette closes, and execute when it
 * is run. Previews go through the appearance store as a record with one field, while choose writes
 * the lasting preference. Texts are translated while the list is built, not when it is drawn.
 */
import type { CommandPaletteCommand } from '#ui/core/page/commands.ts'
import type { AppearancePreview } from '#ui/kit/appearance/appearanceStore.ts'
import { SPLIT_CHAT_WIDTHS } from '#ui/chat/split/splitOptions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { APP_THEMES, useAppearanceStore, WORKSPACE_MODES } from '#ui/kit/appearance/appearanceStore.ts'
import { COLOR_NAMES } from '#ui/kit/appearance/colorNames.ts'
import { ACCENT_IDS, accentScale, BASE_IDS, baseScale } from '#ui/kit/appearance/palettes.ts'

/** Where a command's texts stand in the catalogue. */
export const textsOfCommand = (name: string): string => `commandPalette.commands.${name}`

/**
 * What differs between one choice and another. T ties the options to the callbacks, so a theme
 * cannot be handed to the setter of an accent.
 */
interface Choice<T extends string> {
  name: string
  icon: string
  keywords: string[]
  options: readonly T[]
  /** Without one the texts of an option stand among those of the command, under its name. */
  labelOf?: (option: T) => string
  colorOf?: (option: T) => string
  preview: (option: T) => AppearancePreview
  /**
   * The result is passed on through execute, so the palette store waits for it if it is a promise.
   */
  choose: (option: T) => unknown
}

function choiceCommand<T extends string>({ name, icon, keywords, options, labelOf, colorOf, preview, choose }: Choice<T>): CommandPaletteCommand {
  const { showPreview, endPreview } = useAppearanceStore()
  const text = textsOfCommand(name)
  const id = `command-palette.${name}`
  return {
    id,
    label: t(`${text}.label`),
    description: t(`${text}.description`),
    icon,
    section: 'settings',
    keywords,
    children: options.map((option) => {
      // With labelOf, the options share one description, the "choice" text with the label filled
      // in. Without it, an option x of setTheme needs the texts
      // commandPalette.commands.setTheme.x.label and the description beside it.
      const label = labelOf?.(option) ?? t(`${text}.${option}.label`)
      return {
        id: `${id}.${option}`,
        label,
        description: labelOf ? t(`${text}.choice`, { name: label }) : t(`${text}.${option}.description`),
        icon,
        colorDot: colorOf?.(option),
        section: 'settings',
        keywords: [option],
        preview: () => showPreview(preview(option)),
        revertPreview: endPreview,
        execute: () => {
          // Ends the preview before the preference changes, so the two do not overlap. When the
          // palette store runs the command, close() has already come here through revertPreview,
          // so endPreview must bear a second call.
          endPreview()
          return choose(option)
        },
      }
    }),
  }
}

/** Choices of the look that show on the window while one walks through them. */
export function appearanceCommands(): CommandPaletteCommand[] {
  const { setPreferredTheme, setPreferredMode, setVisibleAccent, setVisibleBase } = useAppearanceStore()
  const settings = useSettingsStore()
  return [
    choiceCommand({
      name: 'setTheme',
      icon: 'tabler:sun-moon',
      keywords: t(`${textsOfCommand('setTheme')}.keywords`).split(', '),
      options: APP_THEMES,
      preview: appTheme => ({ appTheme }),
      choose: setPreferredTheme,
    }),
    choiceCommand({
      name: 'setMode',
      icon: 'tabler:layout',
      keywords: ['zen', 'focus', 'mode'],
      options: WORKSPACE_MODES,
      preview: mode => ({ mode }),
      choose: setPreferredMode,
    }),
    choiceCommand({
      name: 'setSplitWidth',
      icon: 'tabler:arrow-autofit-width',
      keywords: ['width', 'split', t('conversationActions.width.title')],
      options: SPLIT_CHAT_WIDTHS.map(({ id }) => id),
      // The preview goes to the appearance store though the choice itself is kept in the settings
      // store, so the two are joined only by using the same width id.
      preview: splitWidth => ({ splitWidth }),
      choose: width => settings.setSetting(SETTINGS_KEYS.SPLIT_WIDTH_TYPE, width),
    }),
    choiceCommand({
      name: 'setAccentColor',
      icon: 'tabler:palette',
      keywords: ['accent', 'color'],
      options: ACCENT_IDS,
      labelOf: id => t(COLOR_NAMES[id]),
      // The dot shows step 500 of the scale, the same step as for the base colours, so the options
      // can be compared.
      colorOf: id => accentScale(id)[500]!,
      preview: accent => ({ accent }),
      choose: setVisibleAccent,
    }),
    choiceCommand({
      name: 'setBaseColor',
      icon: 'tabler:color-swatch',
      keywords: ['base', 'color', 'surface'],
      options: BASE_IDS,
      labelOf: id => t(`settings.interfaceMoodNames.${id}`),
      colorOf: id => baseScale(id)[500]!,
      preview: base => ({ base }),
      choose: setVisibleBase,
    }),
  ]
}
