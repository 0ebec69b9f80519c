/*
 * Gives each type of chip its background classes for the light and the dark theme.
 */
import type { ChipType } from '../simulator/tokenChips.ts'

/** The texts under `chips` name them. */
export const chipFills: Record<ChipType, string> = {
  system: 'bg-slate-400 dark:bg-slate-500',
  input: 'bg-blue-400/70 dark:bg-blue-400/55',
  output: 'bg-purple-400/70 dark:bg-purple-400/55',
}
/**
 * Keeps the order of the keys above.
 */
export const CHIP_TYPES = Object.keys(chipFills) as ChipType[]
