import { createSharedComposable, useMutationObserver } from '@vueuse/core'
import { shallowRef } from 'vue'
import { DEFAULT_FONT_SIZE } from './appearance/appearanceStore.ts'

const COLORS = {
  accent: 'var(--ui-primary)',
  softAccent: 'color-mix(in oklab, var(--ui-primary) 40%, var(--ui-bg))',
  faintAccent: 'color-mix(in oklab, var(--ui-primary) 16%, var(--ui-bg))',
  ink: 'var(--ui-text-highlighted)',
  label: 'var(--ui-text-muted)',
  line: 'var(--ui-border)',
  quiet: 'var(--ui-bg-elevated)',
  surface: 'var(--ui-bg)',
  floating: 'var(--ui-bg-elevated)',
} as const
type ColorName = keyof typeof COLORS
export type ChartTheme = Record<ColorName, string> & {
  font: string
  /** The user's text size, as a multiple of the usual one. */
  scale: number
}

function readTheme(): ChartTheme {
  // Charts know only plain colours: a drawn pixel tells which one a token stands for.
  const pixel = Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d', { willReadFrequently: true })!
  const toPlainColor = (color: string) => {
    // Each colour needs a new element: with a transition, an old one would still answer with the colour before.
    const probe = document.body.appendChild(document.createElement('i'))
    probe.style.color = color
    pixel.fillStyle = getComputedStyle(probe).color
    probe.remove()
    pixel.fillRect(0, 0, 1, 1)
    return `rgb(${pixel.getImageData(0, 0, 1, 1).data.slice(0, 3).join()})`
  }
  const colors = Object.entries(COLORS).map(([name, color]) => [name, toPlainColor(color)])
  return {
    ...Object.fromEntries(colors) as Record<ColorName, string>,
    font: getComputedStyle(document.body).fontFamily,
    scale: Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / DEFAULT_FONT_SIZE,
  }
}

/** The program's colours as charts need them. They follow theme, accent, mood and font. */
export const useChartTheme = createSharedComposable(() => {
  const theme = shallowRef(readTheme())
  const refresh = () => void (theme.value = readTheme())
  // Text that is drawn before its font is loaded would keep the wrong font.
  void document.fonts.ready.then(refresh)
  useMutationObserver(document.documentElement, refresh, { attributes: true, attributeFilter: ['class', 'style'] })
  return theme
})

/**
 * For models side by side. Neighbours differ in lightness too, so that they stay apart
 * for those who do not see the hue; the last one is for what is summed up.
 */
export const SERIES_COLORS = [
  '#398ccc',
  '#dbac59',
  '#009e89',
  '#c5a1ef',
  '#c66466',
  '#9cc373',
  '#717ed1',
  '#ef9e70',
  '#0098b5',
  '#e996c5',
  '#3a9c64',
  '#89b5fd',
  '#988710',
  '#42cbcb',
  '#ac6aaf',
  '#9aa3ad',
]
