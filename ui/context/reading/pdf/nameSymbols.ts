import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { signAt } from '../office/markup/symbolFonts.ts'

/** Older forms have ticked boxes at the places of "þ" and its like, each as a text of its own. */
const PLACES = /[\uF020-\uF0FF]|(?<=^\s*)[¨þýüûØ§](?=\s*$)/g
const hasPlace = ({ str }: TextItem) => str.search(PLACES) >= 0

/** "Wingdings 2" for "ABCDEF+Wingdings2-Regular", "Symbol" for "SymbolMT". Other fonts have other signs there, also where their names begin or end like these. */
const usualName = (font: string) => font.replace(/^.*\+/, '').replace(/(?:MT)?(?:[-,].*)?$/, '').replace(/(?<=dings)(?=\d)/i, ' ')

/** The reader knows the name of a font once a page with it is drawn. That takes a while, and mostly the first such page has all of them. */
async function loadFonts(page: PDFPageProxy, texts: readonly TextItem[]): Promise<void> {
  if (texts.every(({ fontName }) => page.commonObjs.has(fontName)))
    return
  try {
    await page.getOperatorList()
  }
  catch (error) {
    logWarn('The fonts on a page of a PDF cannot be named', page.pageNumber, error)
  }
}

/** Symbol fonts show ticked boxes and signs like "≥" at places that mean nothing without the font. Writes the signs there. */
export async function nameSymbols(page: PDFPageProxy, texts: readonly TextItem[]): Promise<readonly TextItem[]> {
  const withPlaces = texts.filter(hasPlace)
  if (withPlaces.length === 0)
    return texts
  await loadFonts(page, withPlaces)
  const fontOf = ({ fontName }: TextItem) => page.commonObjs.has(fontName) ? usualName(page.commonObjs.get(fontName)?.name ?? '') : ''
  return texts.map(text => hasPlace(text) ? { ...text, str: text.str.replace(PLACES, place => signAt(fontOf(text), place.charCodeAt(0)) ?? place) } : text)
}
