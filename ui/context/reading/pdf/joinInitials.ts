import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { heightOf, isLevel, leftOf, sizeOf } from './textPlaces.ts'

/** Where a page has more large letters, it is a map or a drawing, and comparing them all would take minutes. */
const MOST_INITIALS = 50

/** The size that most texts have, by the middle one: on a map each letter may be a text. */
function usualSizeOf(texts: readonly TextItem[]): number {
  const sizes = texts.filter(({ str }) => str.trim()).map(sizeOf).sort((a, b) => a - b)
  return sizes[Math.floor((sizes.length - 1) / 2)] ?? 0
}

/** The lines that begin beside a large letter, from the top down. */
function linesBeside(initial: TextItem, texts: readonly TextItem[]): TextItem[] {
  const [size, end] = [sizeOf(initial), leftOf(initial) + initial.width]
  return texts.filter((text) => {
    const rise = heightOf(text) - heightOf(initial)
    return Math.abs(leftOf(text) - end) < sizeOf(text) && rise > -0.2 * size && rise < size && sizeOf(text) < 0.6 * size && isLevel(text) && text.str.trim()
  }).sort((a, b) => heightOf(b) - heightOf(a))
}

/** Puts the large first letter of a chapter before its word. It is as high as some lines, and would stand between them. */
export function joinInitials(texts: readonly TextItem[]): readonly TextItem[] {
  const usualSize = usualSizeOf(texts)
  const initials = texts.filter(text => sizeOf(text) > usualSize && /^\P{L}?\p{Lu}$/u.test(text.str.trim()) && isLevel(text))
  if (initials.length > MOST_INITIALS)
    return texts
  const joined = new Map<TextItem, TextItem[]>()
  for (const initial of initials) {
    const lines = linesBeside(initial, texts)
    const [first, last] = [lines[0], lines.at(-1)]
    if (!first || !last || !/^\s?\p{Ll}/u.test(first.str) || heightOf(first) - heightOf(last) < sizeOf(first) / 2)
      continue
    // "I was", but "Es war": the lines below begin without a blank.
    const gap = leftOf(first) - leftOf(last) > 0.15 * sizeOf(first) ? ' ' : ''
    joined.set(initial, []).set(first, [{ ...first, str: initial.str.trim() + gap + first.str }])
  }
  return joined.size > 0 ? texts.flatMap(text => joined.get(text) ?? text) : texts
}
