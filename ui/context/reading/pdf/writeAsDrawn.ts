import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { PAGE, readDrawnSigns } from './drawnSigns.ts'

/** Whether a word is set with wide spaces between its letters: two capitals, or single signs and few pairs, as "I T" and "A N N A". */
function isSpaced({ str }: TextItem): boolean {
  return /^\p{Lu} \p{Lu}$/u.test(str) || (/^\p{L}[\p{L}\p{P}]?(?: [\p{L}\p{P}]{1,2}){2,}$/u.test(str) && str.replaceAll(' ', '').length < 0.62 * str.length)
}

/** Writes spaced words as the signs on the page have them. The reader takes the distance between their letters for blanks. */
export async function writeAsDrawn(page: PDFPageProxy, texts: readonly TextItem[]): Promise<readonly TextItem[]> {
  if (!texts.some(isSpaced))
    return texts
  const drawn = (await readDrawnSigns(page)).get(PAGE)!.join('')
  const places = Array.from(drawn.matchAll(/[^ ]/g), ({ index }) => index)
  const letters = drawn.replaceAll(' ', '')
  return texts.map((text) => {
    // "A B C" may be three columns. Files of TeX have no blanks at all.
    if (!isSpaced(text) || letters.length === drawn.length || drawn.includes(text.str))
      return text
    const word = text.str.replaceAll(' ', '')
    const place = letters.indexOf(word)
    return place < 0 ? text : { ...text, str: drawn.slice(places[place], places[place + word.length - 1]! + 1) }
  })
}
