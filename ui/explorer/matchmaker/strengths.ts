/*
 * Defines which keys can carry a weight, their icons and starting values, and how weights from
 * storage are turned back into usable ones. Strengths and measures share one flat list of weights,
 * and `isMeasure` tells the two apart.
 */
import { clamp } from '@vueuse/core'
import { z } from 'zod'
import { STRENGTHS } from '#registries/modelStrengths.ts'

/** Sizes and costs, which only remote models have. */
export const MEASURES = ['mit', 'mot', 'ics', 'ocs'] as const
export type Measure = typeof MEASURES[number]
export const isMeasure = (key: string): key is Measure => MEASURES.includes(key as Measure)

/**
 * Also the list of keys that `readGravity` accepts: a strength without an entry here is dropped
 * from stored weights.
 */
const ICONS: Record<string, string> = {
  jak: 'tabler:blocks',
  ca: 'tabler:code',
  aca: 'tabler:user',
  daa: 'tabler:database',
  ifa: 'tabler:directions',
  la: 'tabler:language',
  ma: 'tabler:math',
  pp: 'tabler:text-scan-2',
  ra: 'tabler:brain',
  sim: 'tabler:circle-dot',
  stg: 'tabler:book',
  sum: 'tabler:sum',
  mit: 'tabler:transfer-in',
  mot: 'tabler:transfer-out',
  ics: 'IconDollarIn',
  ocs: 'IconDollarOut',
}
/**
 * `Object.hasOwn` keeps inherited names such as "constructor" from counting as icons.
 */
export const iconForStrength = (key: string): string => Object.hasOwn(ICONS, key) ? ICONS[key]! : 'tabler:help'

/** How much a strength counts, from 0 to 100. */
export interface StrengthWeight { key: string, value: number }

/**
 * Builds new objects at each call, so one caller's changes don't reach another's defaults.
 */
export const defaultGravity = (): StrengthWeight[] => [...STRENGTHS, ...MEASURES].map(key => ({ key, value: key === 'jak' ? 100 : 0 }))

const storedWeight = z.object({ key: z.string().refine(key => Object.hasOwn(ICONS, key)), value: z.number().transform(value => clamp(value, 0, 100)) })

/** What can be read of stored weights; each strength counts once. */
export function readGravity(stored: unknown): StrengthWeight[] {
  // An entry that fails the check has no data and vanishes, while the others stay.
  const weights = Array.isArray(stored) ? stored.flatMap(weight => storedWeight.safeParse(weight).data ?? []) : []
  // Of duplicates the last value wins, at the place of the first: ca 10, ma 5, ca 30 becomes ca
  // 30, ma 5.
  return [...new Map(weights.map(weight => [weight.key, weight])).values()]
}
