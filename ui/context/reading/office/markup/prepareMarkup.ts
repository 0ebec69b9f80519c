import type { ArchiveFiles } from '../../unpack.ts'
import { nameResolvedComments, placeComments } from './comments.ts'
import { nameEquations } from './equationFields.ts'
import { markFormulas } from './formulaSigns.ts'
import { hideOpenDocumentText } from './hiddenOpenDocumentText.ts'
import { hideWordText } from './hiddenWordText.ts'
import { numberItems } from './openDocumentNumbers.ts'
import { namePageStyles } from './pageStyles.ts'
import { nameOpenDocumentSymbols, nameSymbols } from './symbolFonts.ts'
import { nameRaisedLooks, raiseRuns, withoutFormerLooks } from './textLooks.ts'
import { numberParagraphs } from './wordNumbers.ts'

const textIn = (markup: string) => Array.from(markup.matchAll(/<w:t(?: [^<>]*)?>([^<]*)/g), ([, text]) => text).join('')

/** Above Japanese words Word writes how they are read: "漢(かん)". */
const nameReading = (_: string, reading: string, word: string) => `<w:t>${textIn(word)}(${textIn(reading)})</w:t>`
const nameReadings = (markup: string) => markup.replace(/<w:ruby>((?:(?!<w:ruby>)[\s\S])*?)<w:rubyBase>((?:(?!<w:ruby>)[\s\S])*?)<\/w:ruby>/g, nameReading)

/** In books the package would add the reading to the word. */
const withoutReadings = (markup: string) => markup.replace(/<(rt|rp)\b[^<>]*>[^<]*(?:<(?!\/?r[bptu])[^<]*)*<\/\1>/g, '')

/** In formulas of books the package would take the blanks between parts for parts: "x²" would lose its 2. */
function withoutGapsInFormulas(markup: string) {
  return markup.replace(/<((?:\w+:)?math)\b[^<>]*(?<!\/)>[\s\S]*?<\/\1>/g, formula =>
    formula.replace(/(?<!<(?:\w+:)?mtext\b[^<>]*)>\s+(?=<)/g, '>'))
}

/** The package knows the parts of a book's list only without the prefix that some programs write. */
const withoutPrefix = (list: string) => list.replace(/(<\/?)opf:/g, '$1')

/** In cells of slides the package reads nothing but runs, so that "10⏎15" would become 1015, and a date would be missing. */
function nameCellParts(markup: string): string {
  const nameParts = (cell: string) => cell
    .replace(/<a:br\b[^<>]*?(?:\/>|>[\s\S]*?<\/a:br>)/g, '<a:r><a:t> </a:t></a:r>')
    .replace(/(<\/?)a:fld\b/g, '$1a:r')
  return markup.split(/(?=<\/?a:tc[\s>])/).map(part => part.startsWith('<a:tc') ? nameParts(part) : part).join('')
}

/** In drawn shapes of OpenDocument the package would join paragraphs: "10⏎15" would become 1015. */
const partParagraphs = (markup: string) => markup.replace(/<\/(?:text:[hp]|svg:title)>/g, '$&\n')

/** In OpenDocument the package leaves out what was filled into a form: a date, a choice, a ticked box. */
const readControls = (markup: string) => markup.replace(/(<\/?)loext:content-control\b/g, '$1text:span')

/** No search finds a word with such a hyphen in it. */
const withoutSoftHyphens = (markup: string) => markup.replaceAll('\u00AD', '')

const CHANGES: [RegExp, (markup: string) => string][] = [
  [/^word\/[^/]+\.xml$/, markup => nameReadings(markFormulas(nameSymbols(markup)))],
  [/^ppt\/slides\/[^/]+\.xml$/, markup => nameCellParts(raiseRuns(markFormulas(nameSymbols(markup))))],
  [/^(?:content|styles)\.xml$/, markup => partParagraphs(nameRaisedLooks(readControls(placeComments(withoutSoftHyphens(markup)))))],
  [/\.x?html?$/, markup => withoutGapsInFormulas(withoutReadings(markup))],
  [/\.opf$/, withoutPrefix],
]

/** Steps that need several parts of a file. Each leaves other kinds of files as they are. */
const STEPS = [nameResolvedComments, hideWordText, numberParagraphs, nameOpenDocumentSymbols, numberItems, hideOpenDocumentText, namePageStyles]

/** Writes what the package passes over or mistakes so that it reads it as it is shown. */
export function prepareMarkup(files: ArchiveFiles): ArchiveFiles {
  const changeOf = (path: string) => CHANGES.find(([paths]) => paths.test(path))?.[1]
  const texts = Object.fromEntries(Object.entries(files).filter(([path]) => changeOf(path)).map(([path, bytes]) => [path, new TextDecoder().decode(bytes)]))
  const present = Object.fromEntries(Object.entries(texts).map(([path, text]) => [path, nameEquations(withoutFormerLooks(text))]))
  const prepared = Object.entries(STEPS.reduce((parts, step) => step(parts), present)).map(([path, text]) => [path, changeOf(path)!(text)] as const)
  const changed = prepared.filter(([path, text]) => text !== texts[path])
  return { ...files, ...Object.fromEntries(changed.map(([path, text]) => [path, new TextEncoder().encode(text)])) }
}
