import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { areCents, raise } from '#ui/core/texts/raisedText.ts'
import { levelled } from './tableColumns.ts'

/** All four are parts of the size of the larger text. */
const LARGEST_SIZE = 0.9
const WIDEST_GAP = 0.35
const LEAST_RISE = 0.15
const MOST_RISE = 0.8
/** So many texts away a raised text looks for the larger one: "−" and "3" may be two. */
const MOST_TEXTS = 6

/** "2a", "st" or "(2)", which is no number. */
const isWord = (text: string) => /[\p{L}\d(]/u.test(text) && raise(text) === text

/** Not its `height`, which is the length of a text that runs down the page as in Japanese. */
const sizeOf = ({ transform }: TextItem): number => transform[3]
const isLevel = ({ transform: [a, b,, d] }: TextItem) => a > 0 && b === 0 && d > 0

/** A blank parts a word from a number: a large "Total" from the small amount behind it. */
function areJoined(left: TextItem, right: TextItem): boolean {
  const gap = right.transform[4] - left.transform[4] - left.width
  return isLevel(left) && isLevel(right) && !left.hasEOL && !/\s$/.test(left.str) && !/^\s/.test(right.str)
    && Math.abs(gap) <= WIDEST_GAP * Math.max(sizeOf(left), sizeOf(right))
}

/** The place of the larger text on whose left or right side a text stands raised. */
function findLarger(texts: readonly TextItem[], index: number, step: -1 | 1): number | undefined {
  const text = texts[index]!
  for (let place = index + step; Math.abs(place - index) <= MOST_TEXTS; place += step) {
    const other = texts[place]
    if (!other || !areJoined(texts[Math.min(place, place - step)]!, texts[Math.max(place, place - step)]!))
      return undefined
    if (sizeOf(text) < sizeOf(other) * LARGEST_SIZE) {
      const rise = (text.transform[5] - other.transform[5]) / sizeOf(other)
      // Neither the "1" of "1/2" nor the first number in a large bracket is a power.
      const isNoBase = step > 0 ? /^[/⁄]/.test(other.str) : /[([{]$/.test(other.str)
      return rise >= LEAST_RISE && rise <= MOST_RISE && !isNoBase ? place : undefined
    }
  }
}

/** Writes powers and the marks of notes so that they do not pass for the last digits of the number before them. */
export function raiseNumbers(texts: readonly TextItem[]): TextItem[] {
  const level = texts.map(levelled)
  const raised = texts.map(({ str }) => str)
  /** On its line: the mark of a note below "1998." is no cents. */
  const before = (index: number) => texts[index - 1]?.hasEOL ? '' : raised[index - 1]
  const isPlain = (index: number) => isWord(raised[index]!) || areCents(raised[index]!, before(index))
  for (const step of [-1, 1] as const) {
    const groups = Map.groupBy(texts.keys(), index => findLarger(level, index, step))
    groups.delete(undefined)
    for (const group of groups.values().filter(group => !group.some(isPlain)))
      group.forEach(index => raised[index] = raise(raised[index]!))
  }
  return texts.map((text, index) => ({ ...text, str: raised[index]! }))
}
