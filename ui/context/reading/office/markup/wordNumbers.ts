import type { Level, List } from './wordLists.ts'
import { joinParagraphs } from './joinParagraphs.ts'
import { toNumeral } from './numerals.ts'
import { readWordLists } from './wordLists.ts'

/** Counts the items of lists, one after the other, and writes the sign of each: "2.1". */
function createCounter(): (list: List, index: number) => string {
  const counters = new Map<string | undefined, Map<number, number>>()
  const begun = new Set<Level>()
  return ({ definition, levels }, index) => {
    const level = levels.get(index)!
    const counts = counters.get(definition) ?? new Map<number, number>()
    counters.set(definition, counts)
    const startOf = (at: number) => levels.get(at)?.start ?? 0
    for (let upper = 0; upper < index; upper++)
      counts.set(upper, counts.get(upper) ?? startOf(upper))
    const next = counts.has(index) ? counts.get(index)! + 1 : level.start
    counts.set(index, begun.has(level) ? next : level.restart ?? next)
    begun.add(level)
    for (const below of counts.keys()) {
      if (below > index && index < (levels.get(below)?.restartLevels ?? below))
        counts.delete(below)
    }
    return level.text.replace(/%([1-9])/g, (_, place) => {
      const { format = 'none' } = levels.get(place - 1) ?? {}
      return toNumeral(counts.get(place - 1) ?? startOf(place - 1), level.isLegal && format !== 'decimalZero' ? 'decimal' : format)
    })
  }
}

/**
 * The properties of a paragraph, with the paragraph's end if nothing else stands in it. Or the beginning or end of what
 * does not count: text boxes that are written once more for older programs.
 */
const PROPERTIES = /<(\/?)mc:Fallback\b[^<>]*?(\/?)>|(<w:pPr(?:\s[^<>]*)?(?<!\/)>)([^<]*(?:<(?!\/?w:pPr)[^<]*)*)(<\/w:pPr>\s*(?:<w:(?:bookmark|proofErr)[^<>]*>\s*)*<\/w:p>)?/g

function changeProperties(markup: string, change: (properties: string, isEmpty: boolean) => string): string {
  let passedOver = 0
  return markup.replace(PROPERTIES, (whole: string, end: string, closed: string, tag: string | undefined, properties: string, rest = '') => {
    if (!tag)
      passedOver += end ? -1 : closed ? 0 : 1
    return tag && !passedOver ? tag + change(properties, rest !== '') + rest : whole
  })
}

/** Gives each paragraph of a Word file the number that Word shows. The package knows only lists that a paragraph names itself, and lets each of them count alone. */
export function numberParagraphs(files: Record<string, string>): Record<string, string> {
  const pathOf = (part: string) => Object.keys(files).find(path => new RegExp(`^word/${part}\\d*\\.xml$`).test(path)) ?? ''
  const [documentPath, numberingPath] = [pathOf('document'), pathOf('numbering')]
  if (!documentPath)
    return files

  const numbering = files[numberingPath] ?? ''
  const styleSheet = files[pathOf('styles')] ?? ''
  const findList = readWordLists(numbering, styleSheet)
  const count = createCounter()
  /** For each sign a level of its own, in a list of its own. */
  const signs = new Map<string, string>()
  const document = changeProperties(joinParagraphs(files[documentPath]!, styleSheet), (properties, isEmpty) => {
    const others = properties.replace(/<w:numPr(?:\s*\/>|>[\s\S]*?<\/w:numPr>)/, '')
    const { list, index = 0 } = findList(properties) ?? {}
    // Where a section ends without a text, Word counts nothing.
    if (!list || (isEmpty && properties.includes('<w:sectPr')))
      return others
    const level = list.levels.get(index)
    if (!level)
      return properties
    const sign = count(list, index)
    const isBullet = level.format === 'bullet'
    if (!isBullet && !sign.trim())
      return others
    const signMarkup = isBullet ? level.markup : `<w:numFmt w:val="none"/><w:lvlText w:val="${sign.replaceAll('"', '&quot;')}"/>`
    const look = `<w:lvl w:ilvl="${index}">${signMarkup}</w:lvl>`
    const id = signs.get(look) ?? `sign${signs.size}`
    signs.set(look, id)
    return `<w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="${id}"/></w:numPr>${others}`
  })
  const lists = Array.from(signs, ([look, id]) =>
    `<w:abstractNum w:abstractNumId="${id}">${look}</w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`)
  return { ...files, [documentPath]: document, ...numbering && { [numberingPath]: numbering.replace('</w:numbering>', end => lists.join('') + end) } }
}
