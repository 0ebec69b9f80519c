import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'

export const leftOf = ({ transform }: TextItem): number => transform[4]
export const heightOf = ({ transform }: TextItem): number => transform[5]
export const isLevel = ({ transform: [a, b] }: TextItem): boolean => a > 0 && b === 0
const wordsOf = (line: readonly TextItem[]): TextItem[] => line.filter(({ str }) => str.trim())

export function linesOf(texts: readonly TextItem[]): TextItem[][] {
  const lines: TextItem[][] = [[]]
  for (const text of texts) {
    lines.at(-1)!.push(text)
    if (text.hasEOL)
      lines.push([])
  }
  return lines
}

/** Whether a number that comes last in the file stands before its line on the page. Hebrew and Arabic lines end on that side, and in a drawing texts come in any order. */
function isBefore(words: readonly TextItem[], number: TextItem): boolean {
  const [first] = words
  return first !== undefined && /^\d{1,5}$/.test(number.str)
    && leftOf(number) + number.width < leftOf(first)
    && words.every(word => isLevel(word) && word.dir !== 'rtl' && leftOf(word) >= leftOf(first))
    && words.some(word => Math.abs(heightOf(word) - heightOf(number)) < 1)
}

/** TeX writes the number of a draft's line behind the line: without this, "run 4" in line 2 would read "run 42". */
export function moveLineNumbers(texts: readonly TextItem[]): TextItem[] {
  const lines: TextItem[][] = []
  for (const line of linesOf(texts)) {
    const words = wordsOf(line)
    const number = words.pop()
    // A power at the end of a line parts the number from the line.
    const isAlone = words.length === 0
    const numbered = isAlone ? wordsOf(lines.at(-1) ?? []) : words
    if (!number || !isBefore(numbered, number)) {
      lines.push(line)
      continue
    }
    if (!isAlone)
      lines.push(line.with(line.indexOf(number), { ...number, str: '' }))
    // With the place of the first word the number does not widen the page, and all columns stay where they are.
    lines.at(-1)!.unshift({ ...number, str: `${number.str} `, transform: numbered[0]!.transform, hasEOL: false })
  }
  return lines.flat()
}
