import { COLOR_NAMES } from './colorNames.ts'

export interface PaletteColor {
  /** Catalogue key of the colour's name. */
  label: string
  code: string
  /** Six hexadecimal digits: stored with folders, projects and workspaces, and matched by this text. */
  color: string
}

function palette(entries: Partial<Record<keyof typeof COLOR_NAMES, string>>): PaletteColor[] {
  return Object.entries(entries).map(([code, color]) => ({ label: COLOR_NAMES[code as keyof typeof COLOR_NAMES], code, color }))
}

export const BRIGHT_COLOR_TEMPLATES = palette({
  emerald: '#10b981',
  lime: '#84cc16',
  green: '#22c55e',
  red: '#ef4444',
  orange: '#f97316',
  amber: '#f59e0b',
  yellow: '#eab308',
  teal: '#14b8a6',
  cyan: '#06b6d4',
  sky: '#0ea5e9',
  indigo: '#6366f1',
  violet: '#8b5cf6',
  purple: '#a855f7',
  fuchsia: '#d946ef',
  pink: '#ec4899',
  rose: '#f43f5e',
})

/** For forms: a colour from outside of the palette stays until another one is chosen. */
export function toPaletteColor(color: string | null | undefined): PaletteColor | null {
  return BRIGHT_COLOR_TEMPLATES.find(entry => entry.color === color) ?? (color ? { label: '', code: '', color } : null)
}
