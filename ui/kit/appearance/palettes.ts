import colors from 'tailwindcss/colors'

/** A scale of colours from light to dark, by shade. */
export type ColorScale = Record<string, string>

const SHADES = ['50', '100', '200', '300', '400', '500', '600', '700', '800', '900', '950']

export const ACCENT_IDS = [
  'sky',
  'blue',
  'indigo',
  'violet',
  'purple',
  'fuchsia',
  'pink',
  'rose',
  'red',
  'orange',
  'amber',
  'yellow',
  'lime',
  'green',
  'emerald',
  'teal',
  'cyan',
] as const
export type AccentId = typeof ACCENT_IDS[number]

/** The neutral scales: "lighter" is the program's own, a grey with a trace of blue. */
export const BASE_IDS = ['lighter', 'slate', 'gray', 'zinc', 'neutral', 'stone', 'sandy', 'light'] as const
export type BaseId = typeof BASE_IDS[number]

export const accentScale = (accent: AccentId): ColorScale => colors[accent]

/** Tints of ours, which take the lightness of each shade from another scale. */
const TINTS = { sandy: '#a59c9c', light: '#7d838c' }
const lightnessOf = (color: string) => /^oklch\((\S+)/.exec(color)![1]!

/** The scale of a base; the program's own comes from its stylesheet. */
export function baseScale(base: BaseId): ColorScale {
  if (base === 'lighter')
    return Object.fromEntries(SHADES.map(shade => [shade, `var(--color-ink-${shade})`]))
  if (base === 'sandy' || base === 'light')
    return Object.fromEntries(Object.entries(colors.zinc).map(([shade, color]) => [shade, `oklch(from ${TINTS[base]} ${lightnessOf(color)} c h)`]))
  return colors[base]
}

/** Lays a scale under the names from which the kit takes its colours. */
export function applyScale(root: HTMLElement, name: 'primary' | 'neutral', scale: ColorScale): void {
  for (const shade of SHADES)
    root.style.setProperty(`--ui-color-${name}-${shade}`, scale[shade]!)
}
