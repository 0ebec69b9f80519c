import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { normalizeUnicode } from 'pdfjs-dist'
import { PAGE, readDrawnSigns } from './drawnSigns.ts'

/** Arabic letters and vowel signs. */
const ARABIC = /[[\p{L}\p{M}]&&\p{scx=Arab}]/gv
const arabicIn = (text: string): string => text.match(ARABIC)?.join('') ?? ''

/** Whether a word is set with wide spaces between its letters: two capitals, or single signs and few pairs, as "I T" and "A N N A". */
function isSpaced({ str }: TextItem): boolean {
  return /^\p{Lu} \p{Lu}$/u.test(str) || (/^\p{L}[\p{L}\p{P}]?(?: [\p{L}\p{P}]{1,2}){2,}$/u.test(str) && str.replaceAll(' ', '').length < 0.62 * str.length)
}

type Write = (text: TextItem) => string

/** The reader turns Arabic texts around letter by letter, also two letters that are one sign: "لا" would read "ال". */
function arabicWriter(signs: readonly string[]): Write {
  const fromEnd = signs.map(arabicIn).reverse()
  const written = fromEnd.join('')
  const read = fromEnd.map(letters => Array.from(letters).reverse().join('')).join('')
  // The first text of the page stands last. A text that is not found before the last one is looked for everywhere.
  let end = read.length
  return ({ str }) => {
    const letters = arabicIn(str)
    if (!letters)
      return str
    const next = end < letters.length ? -1 : read.lastIndexOf(letters, end - letters.length)
    const place = next < 0 ? read.lastIndexOf(letters) : next
    if (place < 0)
      return str
    end = place
    let index = place
    return str.replace(ARABIC, () => written[index++]!)
  }
}

/** The reader takes the distance between spaced letters for blanks. */
function spacedWriter(signs: readonly string[]): Write {
  const drawn = signs.join('')
  const places = Array.from(drawn.matchAll(/[^ ]/g), ({ index }) => index)
  const letters = drawn.replaceAll(' ', '')
  return (text) => {
    // "A B C" may be three columns. Files of TeX have no blanks at all.
    if (!isSpaced(text) || letters.length === drawn.length || drawn.includes(text.str))
      return text.str
    const word = text.str.replaceAll(' ', '')
    const place = letters.indexOf(word)
    return place < 0 ? text.str : drawn.slice(places[place], places[place + word.length - 1]! + 1)
  }
}

/** Writes Arabic letters and spaced words as the signs on the page have them. */
export async function writeAsDrawn(page: PDFPageProxy, texts: readonly TextItem[]): Promise<readonly TextItem[]> {
  const isArabic = texts.some(({ str }) => arabicIn(str).length > 1)
  if (!isArabic && !texts.some(isSpaced))
    return texts
  const signs = (await readDrawnSigns(page)).get(PAGE)!.map(normalizeUnicode)
  const writers = [...isArabic ? [arabicWriter(signs)] : [], spacedWriter(signs)]
  return texts.map(text => writers.reduce((text, write) => ({ ...text, str: write(text) }), text))
}
