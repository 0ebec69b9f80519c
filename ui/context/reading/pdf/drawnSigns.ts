import type { PDFPageProxy } from 'pdfjs-dist'
import { OPS } from 'pdfjs-dist'
import { logWarn } from '#ui/core/log/log.ts'

/** Steps that move on to where the next text is drawn. */
const MOVES = new Set([OPS.moveText, OPS.setLeadingMoveText, OPS.nextLine, OPS.setTextMatrix])

/** The key for the signs of the page itself; those of a note have its id. */
export const PAGE = ''

/** The letters of each sign, as the file writes them, for the page and for each note on it. An empty sign stands where the text moves on, a line break where a text begins. */
export async function readDrawnSigns(page: PDFPageProxy): Promise<ReadonlyMap<string, readonly string[]>> {
  const signs = new Map<string, string[]>([[PAGE, []]])
  try {
    const { fnArray, argsArray } = await page.getOperatorList()
    let drawn = signs.get(PAGE)!
    fnArray.forEach((step, index) => {
      if (step === OPS.beginAnnotation) {
        drawn = []
        signs.set(argsArray[index][0], drawn)
      }
      else if (step === OPS.endAnnotation) {
        drawn = signs.get(PAGE)!
      }
      else if (step === OPS.beginText) {
        drawn.push('\n')
      }
      else if (MOVES.has(step)) {
        drawn.push('')
      }
      else if (step === OPS.showText) {
        // Numbers between the signs move them closer together.
        for (const sign of argsArray[index][0] as (number | { unicode?: string } | null)[]) {
          if (typeof sign === 'object' && sign?.unicode)
            drawn.push(sign.unicode)
        }
      }
    })
  }
  catch (error) {
    logWarn('The signs on a page of a PDF cannot be read one by one', page.pageNumber, error)
  }
  return signs
}
