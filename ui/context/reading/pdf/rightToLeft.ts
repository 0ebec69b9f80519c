import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { heightOf, isLevel, leftOf, linesOf } from './lineNumbers.ts'

/** In parts of the size of a letter. A narrower gap lies within a word. */
const SMALLEST_GAP = 1 / 7
/** A single letter with its vowel signs. */
const LETTER = /^\p{M}*\p{L}\p{M}*$/u

const sizeOf = ({ transform }: TextItem): number => transform[3]
const isLeftward = ({ dir }: TextItem): boolean => dir === 'rtl'

/** Each Hebrew or Arabic text alone, and together the Latin words and numbers that follow each other to the right. */
function runsOf(line: readonly TextItem[]): TextItem[][] {
  const runs: TextItem[][] = []
  for (const text of line) {
    const first = runs.at(-1)?.[0]
    if (first && text.str && !isLeftward(first) && !isLeftward(text) && leftOf(text) >= leftOf(first))
      runs.at(-1)!.push(text)
    else
      runs.push([text])
  }
  return runs
}

/** The blank between a run and the next one, if that stands further left. */
function blankBetween(run: readonly TextItem[], next: readonly TextItem[]): TextItem[] {
  const [last, first] = [run.at(-1)!, next[0]!]
  const right = Math.max(...next.map(text => leftOf(text) + text.width))
  const width = leftOf(run[0]!) - right
  const isGap = isLevel(last) && isLevel(first) && Math.abs(heightOf(last) - heightOf(first)) < sizeOf(last) / 2 && width > SMALLEST_GAP * sizeOf(last)
  // In some files each letter is a text, and the widths are too small.
  const isWithinWord = LETTER.test(last.str) && LETTER.test(first.str)
  if (!isGap || isWithinWord || /(?:^|\s)$/.test(last.str) || /^(?:\s|$)/.test(first.str))
    return []
  return [{ ...last, str: ' ', width, transform: [...last.transform.slice(0, 4), right, heightOf(last)] }]
}

/** Where a line goes on to the left, the reader has no blank for a gap: "פרק 12" would read "פרק12". */
export function partLeftward(texts: readonly TextItem[]): TextItem[] {
  // In a Hebrew table a row may have only Latin names and numbers.
  const isLeftwardPage = texts.filter(isLeftward).length > texts.filter(text => !isLeftward(text) && /\p{L}/u.test(text.str)).length
  return linesOf(texts).flatMap(line => isLeftwardPage || line.some(isLeftward)
    ? runsOf(line).flatMap((run, index, runs) => index === 0 ? run : [...blankBetween(runs[index - 1]!, run), ...run])
    : line)
}
