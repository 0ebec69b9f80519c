import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { Line } from './strikingLines.ts'
import { OPS } from 'pdfjs-dist'
import { logWarn } from '#ui/core/log/log.ts'
import { STRUCK } from '../office/struckText.ts'
import { findStruck } from './strikingLines.ts'
import { leftOf, sizeOf } from './textPlaces.ts'

/** In sizes of a letter. */
type Widths = Map<string, number>

/** How wide the letters of each font on a page are. */
async function readWidths(page: PDFPageProxy): Promise<ReadonlyMap<string, Widths>> {
  const fonts = new Map<string, Widths>()
  try {
    const { fnArray, argsArray } = await page.getOperatorList()
    let widths: Widths | undefined
    fnArray.forEach((step, index) => {
      if (step === OPS.setFont) {
        const [name] = argsArray[index] as [string]
        widths = fonts.get(name) ?? new Map()
        fonts.set(name, widths)
      }
      else if (step === OPS.showText) {
        for (const sign of argsArray[index][0] as (number | { unicode?: string, width: number } | null)[]) {
          if (typeof sign === 'object' && sign?.unicode)
            widths?.set(sign.unicode, sign.width / 1000)
        }
      }
    })
  }
  catch (error) {
    logWarn('The widths of letters on a page of a PDF cannot be read', page.pageNumber, error)
  }
  return fonts
}

const sumOf = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0)

/** Each with its accents. */
const lettersOf = (text: string): string[] => text.match(/.\p{M}*/gsu) ?? []

/** Where the middle of each letter stands on the page. */
function middlesOf(text: TextItem, widths: Widths | undefined): number[] {
  const letters = lettersOf(text.str)
  const own = letters.map(letter => letter === ' ' ? 0 : sumOf(Array.from(letter, sign => widths?.get(sign) ?? 0.5)))
  // The blanks of a justified line take what its letters leave. If that is no blank, the letters are spaced, or the font counts widths otherwise.
  const blank = (text.width / sizeOf(text) - sumOf(own)) / letters.filter(letter => letter === ' ').length
  const usual = sumOf(own) / letters.length / 2
  const sizes = own.map((width, index) => letters[index] === ' ' ? blank > 0 && blank < 1 ? blank : usual : width)
  const scale = text.width / sumOf(sizes)
  let end = 0
  return sizes.map((width) => {
    end += scale * width
    const middle = end - scale * width / 2
    return leftOf(text) + (text.dir === 'rtl' ? text.width - middle : middle)
  })
}

/** In formulas lines also run through single letters. */
const hasWords = (text: string) => /\d|\p{L}.*\p{L}/su.test(text)

/** Marks crossed-out words. Texts on a line that are crossed out together have one mark before and one behind them: more would shift the columns. */
export async function strikeTexts(
  page: PDFPageProxy,
  texts: readonly TextItem[],
  lines: readonly Line[],
  notes: readonly Line[],
): Promise<readonly TextItem[]> {
  const struck = findStruck(texts, lines, notes)
  if (struck.size === 0)
    return texts
  const fonts = await readWidths(page)
  const marked = texts.map(({ str }) => lettersOf(str))
  /** The letters that are being crossed out, each with its text. */
  let crossed: { letters: string[], place: number, isNote: boolean }[] = []
  const endStrike = () => {
    const [first, last] = [crossed[0], crossed.at(-1)]
    if (first && last && (first.isNote || hasWords(crossed.map(({ letters, place }) => letters[place]).join('')))) {
      first.letters[first.place] = STRUCK + first.letters[first.place]
      last.letters[last.place] += STRUCK
    }
    crossed = []
  }
  texts.forEach((text, index) => {
    const letters = marked[index]!
    const lines = struck.get(text) ?? []
    const isNote = lines.some(({ isNote }) => isNote)
    const middles = lines.length > 0 ? middlesOf(text, fonts.get(text.fontName)) : []
    for (const [place, letter] of letters.entries()) {
      if (!letter.trim())
        continue
      if (lines.some(({ left, right }) => middles[place]! > left && middles[place]! < right))
        crossed.push({ letters, place, isNote })
      else
        endStrike()
    }
    // What a reviewer says to it may stand behind the text.
    if (text.hasEOL || isNote)
      endStrike()
  })
  endStrike()
  return texts.map((text, index) => ({ ...text, str: marked[index]!.join('') }))
}
