import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { Line } from './textPlaces.ts'
import { heightOf, leftOf, lettersIn } from './textPlaces.ts'

/** In letters, as two steps of a listing are. */
const WIDEST_INDENT = 8.5

const hasWord = ({ str }: TextItem) => /[\p{Lu}\p{Ll}]{2}/u.test(str)
const isTypedText = (text: TextItem, letter: number) => hasWord(text) && Math.abs(text.width / text.str.length - letter) < letter / 100

/**
 * Whether a page is set in a font whose letters all have one width, such as Courier. Only words with capitals or small letters tell: digits have
 * one width in most fonts, and so have Chinese letters.
 */
export function isTypedPage(texts: readonly TextItem[], letter: number): boolean {
  const words = texts.filter(hasWord)
  const typed = words.filter(text => isTypedText(text, letter))
  // "Version 3.8" and "Version 3.9" are equally wide in any font.
  const lengths = new Set(typed.map(({ str }) => str.length))
  return typed.length > 5 && lengths.size > 2 && lettersIn(typed) > 0.8 * lettersIn(words)
}

/** Where the lines of a column begin, which is left of its usual edge where only one does so, such as the head of a function. */
export function typedEdgeOf(firsts: readonly TextItem[], edge: number, letter: number): number {
  return Math.min(edge, ...firsts.filter(text => isTypedText(text, letter) && edge - leftOf(text) < WIDEST_INDENT * letter).map(leftOf))
}

/** Whether an empty line lies before each line, which then stands further below the one before than usual. */
export function findEmptyLines(lines: readonly Line[], letter: number): boolean[] {
  const heights = lines.map(line => heightOf(line.find(({ str }) => str.trim()) ?? line[0]!))
  const steps = heights.map((height, index) => (heights[index - 1] ?? height) - height)
  const sorted = steps.filter(step => step > letter).sort((a, b) => a - b)
  return steps.map(step => step > 1.7 * sorted[Math.floor(sorted.length / 10)]!)
}

/** Whether a line begins with the other half of a word. `joinWords` joins the halves only where no blank or empty line lies between them. */
export function endsWord(line: Line, before: Line = []): boolean {
  const textOf = (texts: Line) => texts.map(({ str }) => str).join('')
  return /^\p{Ll}{2}/u.test(textOf(line)) && /\p{L}{2}[\u2010\xAD-]$/u.test(textOf(before))
}
