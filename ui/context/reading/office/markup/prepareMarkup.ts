import type { ArchiveFiles } from '../../unpack.ts'
import { hex as findDingbat } from 'dingbat-to-unicode'

/** Word keeps ticked boxes and arrows as places in a font of symbols. In fonts with letters the place is the letter's code. */
function nameSymbol(symbol: string): string {
  const valueOf = (name: string) => new RegExp(`w:${name}="([^"]*)"`).exec(symbol)?.[1] ?? ''
  const [font, place] = [valueOf('font'), valueOf('char')]
  const sign = findDingbat(font, place)?.string ?? findDingbat(font, place.replace(/^F0/i, ''))?.string
  return `<w:t>${sign ?? (/^(?!F0)[\dA-F]{4}$/i.test(place) ? `&#x${place};` : '')}</w:t>`
}

const textIn = (markup: string) => Array.from(markup.matchAll(/<w:t(?: [^<>]*)?>([^<]*)/g), ([, text]) => text).join('')

/** Above Japanese words Word writes how they are read: "漢(かん)". */
const nameReading = (_: string, reading: string, word: string) => `<w:t>${textIn(word)}(${textIn(reading)})</w:t>`

/** Makes plain text of Word's symbols and readings, which the package passes over, and takes the readings out of books, where it would add them to the word. */
export function prepareMarkup(files: ArchiveFiles): ArchiveFiles {
  return Object.fromEntries(Object.entries(files).map(([path, bytes]) => {
    const text = /^word\/[^/]+\.xml$|\.x?html?$/.test(path) ? new TextDecoder().decode(bytes) : ''
    const whole = text.replace(/<w:sym [^<>]*\/>/g, nameSymbol).replace(/<w:ruby>([\s\S]*?)<w:rubyBase>([\s\S]*?)<\/w:ruby>/g, nameReading).replace(/<(rt|rp)\b[^<>]*>[^<]*<\/\1>/g, '')
    return [path, whole === text ? bytes : new TextEncoder().encode(whole)]
  }))
}
