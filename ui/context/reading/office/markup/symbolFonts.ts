import { codePoint as findDingbat } from 'dingbat-to-unicode'
import { readOpenDocumentStyles, valueOf } from './openDocumentStyles.ts'

/** Symbol, Wingdings and Webdings have signs at the places of letters. Files give such a place as the letter's code, or count it from F000 on. For other fonts there is no answer. */
export const signAt = (font: string, place: number): string | undefined => findDingbat(font, place >> 8 === 0xF0 ? place & 0xFF : place)?.string

/** Some of the signs would be markup by themselves. */
const escape = (sign: string) => `&#${sign.codePointAt(0)};`

/** Word keeps ticked boxes and arrows as places in such a font. In fonts with letters the place is the letter's code. */
function nameSymbol(symbol: string): string {
  const valueOf = (name: string) => new RegExp(`w:${name}="([^"]*)"`).exec(symbol)?.[1] ?? ''
  const place = valueOf('char')
  const sign = signAt(valueOf('font'), Number.parseInt(place, 16))
  return `<w:t>${sign ? escape(sign) : /^(?!F0)[\dA-F]{4}$/i.test(place) ? `&#x${place};` : ''}</w:t>`
}

const PLACES = /[\uF020-\uF0FF]/g
/** A text with the signs that its font shows at such places. */
function asShown(text: string, font: string) {
  return text.replace(PLACES, (place) => {
    const sign = signAt(font, place.charCodeAt(0))
    return sign ? escape(sign) : place
  })
}

/** Where a run begins, its font and its text. */
const RUNS = /<[aw]:r[\s>]|<(?:w:rFonts\s[^<>]*?\bw:ascii|a:sym\s[^<>]*?\btypeface)=["']([^"']*)|(<[aw]:t(?:\s[^<>]*)?>)([^<]*)/g

/** Writes the signs of such fonts in Word files and slides. */
export function nameSymbols(markup: string): string {
  const named = markup.replace(/<w:sym [^<>]*\/>/g, nameSymbol)
  if (!/[\uF020-\uF0FF]/.test(named))
    return named
  let font = ''
  return named.replace(RUNS, (part, fontName?: string, tag?: string, text = '') => {
    if (tag)
      return tag + asShown(text, font)
    font = fontName ? font || fontName : ''
    return part
  })
}

/** Writes the signs of such fonts in OpenDocument texts, where a style names the font. */
export function nameOpenDocumentSymbols(files: Record<string, string>): Record<string, string> {
  const { 'content.xml': content = '' } = files
  if (content.search(PLACES) < 0)
    return files
  const findStyle = readOpenDocumentStyles(files, 'text')
  // A name with a blank stands in quotes.
  const fonts = new Map(
    Array.from(
      content.matchAll(/<style:font-face\s[^<>]*>/g),
      ([face]) => [valueOf(face, 'style:name'), valueOf(face, 'svg:font-family')?.replace(/&apos;|'/g, '')],
    ),
  )
  const named = content.replace(
    /(<text:span\s[^<>]*(?<!\/)>)([^<]+)/g,
    (_, tag: string, text: string) => tag + asShown(text, fonts.get(findStyle(valueOf(tag, 'text:style-name'), 'style:font-name')?.value) ?? ''),
  )
  return { ...files, 'content.xml': named }
}
