import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { directionOf, sizeOf } from './textPlaces.ts'

// In sizes of a letter.
/** A little more than the reader takes for a blank, so that it decides within each drawing. */
const SMALLEST_GAP = 0.105
const SMALLEST_STEP_BACK = 0.5

/** Where the next text begins: how far behind the end of a text, and how far above or below its line. The page may lie on its side or its head. */
function distanceTo(next: TextItem, { transform: [a, b,,, x, y], width }: TextItem): { along: number, across: number } {
  const size = Math.hypot(a, b) || 1
  const [right, up] = [next.transform[4] - x, next.transform[5] - y]
  return { along: (right * a + up * b) / size - width, across: Math.abs(up * a - right * b) / size }
}

function blankBehind(text: TextItem): TextItem {
  const [a, b, c, d, x, y] = text.transform
  const size = sizeOf(text) || 1
  return { ...text, str: ' ', dir: 'ltr', width: 0, transform: [a, b, c, d, x + text.width * a / size, y + text.width * b / size] }
}

/**
 * Puts in the blanks and line ends that the reader of PDFs misses. The reader measures from the text before, which it forgets at each drawing
 * within a page: "Total 100" and a stamped "2 of 3" would read "Total 1002 of 3". Nor does it see gaps to the left.
 */
export function separateTexts(texts: readonly TextItem[]): TextItem[] {
  // `readLeftwardLines` puts blanks into these lines.
  const isLeftward = texts.some(({ dir }) => dir === 'rtl')
  return texts.flatMap((text, index) => {
    const next = texts[index + 1]
    if (!next || text.hasEOL || text.dir === 'ttb' || next.dir === 'ttb' || !/\S$/.test(text.str) || !/^\S/.test(next.str))
      return text
    const letter = Math.max(sizeOf(text), sizeOf(next))
    const { along, across } = distanceTo(next, text)
    const isTurned = directionOf(next) !== directionOf(text)
    if (across > letter || (isTurned && Math.hypot(along, across) > letter))
      return { ...text, hasEOL: true }
    const goesBack = !isLeftward && along + text.width + next.width < -SMALLEST_STEP_BACK * letter
    // A mark belongs to the sign before it: "=" and a stroke are "≠".
    const isApart = !isTurned && (along > SMALLEST_GAP * letter || goesBack) && (text.dir === 'rtl' || !/^\p{M}/u.test(next.str))
    return isApart ? [text, blankBehind(text)] : text
  })
}
