/*
 * Turns the accent and mood ids of the palettes into choices for a picker, each with a label and
 * preview colours. Labels are translated at the moment of the call, so a caller that should follow
 * a change of language has to call again, for instance inside a computed value.
 */
import type { AppearanceChoice } from './AppearanceOptionPicker.vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { COLOR_NAMES } from '#ui/kit/appearance/colorNames.ts'
import { ACCENT_IDS, accentScale, BASE_IDS, baseScale } from '#ui/kit/appearance/palettes.ts'

export function accentChoices(): AppearanceChoice[] {
  return ACCENT_IDS.map(id => ({ value: id, label: t(COLOR_NAMES[id]), preview: { type: 'accent', color: accentScale(id)['500']! } }))
}

/** Each mood in small: the surfaces that it gives the program in either theme. */
export function moodChoices(): AppearanceChoice[] {
  return BASE_IDS.map((id) => {
    const scale = baseScale(id)
    // Picks four steps of the scale by position: palette('100', '200', '300', '400') makes step
    // 100 the glow and step 400 the panelAlt.
    const palette = (...[glow, canvas, panel, panelAlt]: string[]) => ({
      glow: scale[glow!]!,
      canvas: scale[canvas!]!,
      panel: scale[panel!]!,
      panelAlt: scale[panelAlt!]!,
    })
    return {
      value: id,
      label: t(`settings.interfaceMoodNames.${id}`),
      preview: { type: 'mood', color: scale['500']!, light: palette('100', '200', '300', '400'), dark: palette('500', '700', '800', '950') },
    }
  })
}
