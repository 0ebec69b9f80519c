import { toNumeral } from './numerals.ts'
import { readOpenDocumentStyles, valueOf } from './openDocumentStyles.ts'

interface Level {
  format: string
  start: number
  /** With "%1%" in place of the first level's number. */
  text: string
}
type Levels = (Level | undefined)[]

const FORMATS: Record<string, string> = {
  '': 'none',
  'a': 'lowerColumn',
  'A': 'upperColumn',
  'i': 'lowerRoman',
  'I': 'upperRoman',
  '01, 02, 03, ...': 'decimalZero',
}

/** From 1 to 10, whatever the file says. */
const placeOf = (tag: string, attribute: string) => Math.max(1, Math.min(10, Number(valueOf(tag, attribute)) || 1))

function readLevels(style: string): Levels {
  const levels: Levels = []
  for (const [tag] of style.matchAll(/<text:(?:list-level-style-number|outline-level-style)\s[^<>]*>/g)) {
    const place = placeOf(tag, 'text:level')
    const format = valueOf(tag, 'style:num-format') ?? ''
    const name = FORMATS[format] ?? format
    const first = place - Number(valueOf(tag, 'text:display-levels') ?? 1)
    const shown = Array.from({ length: place }, (_, upper) => `%${upper + 1}%`).filter((_, upper) =>
      upper >= first && (upper === place - 1 || levels[upper]?.format !== 'none'),
    )
    levels[place - 1] = {
      format: valueOf(tag, 'style:num-letter-sync') === 'true' ? name.replace('Column', 'Letter') : name,
      start: Number(valueOf(tag, 'text:start-value') ?? 1),
      text: format
        && (valueOf(tag, '(?:loext|style):num-list-format')
          ?? `${valueOf(tag, 'style:num-prefix') ?? ''}${shown.join('.')}${valueOf(tag, 'style:num-suffix') ?? ''}`),
    }
  }
  return levels
}

const LIST_STYLES = /(<text:(?:list|outline)-style\s[^<>]*(?<!\/)>)([\s\S]*?)(?=<\/text:(?:list|outline)-style>)/g
function readListStyles(markup: string) {
  return new Map(Array.from(markup.matchAll(LIST_STYLES), ([, tag, levels]) => [valueOf(tag!, 'style:name'), readLevels(levels!)]))
}

/** Counts an item and writes its sign: "2.1". */
function count(counts: number[], levels: Levels, index: number, start?: number): string {
  const startOf = (at: number) => levels[at]?.start ?? 1
  for (let upper = 0; upper < index; upper++)
    counts[upper] ??= startOf(upper)
  counts[index] = start ?? (index in counts ? counts[index]! + 1 : startOf(index))
  counts.length = index + 1
  return (levels[index]?.text ?? '').replace(/%(\d+)%/g, (_, place) => toNumeral(counts[place - 1] ?? startOf(place - 1), levels[place - 1]?.format ?? 'none'))
}

interface List {
  style?: string
  /** How many other lists are around the list. */
  index: number
  counts: number[]
  /** An item has begun, and the next paragraph shows its number. */
  item?: { start?: number, style?: string }
  /** The item already has a list in it. Another one begins anew. */
  hasInner?: boolean
}

/** Lists, their items and paragraphs, and parts within a paragraph or table that hold lists of their own. */
const PARTS = /<(\/?)(text:(?:list(?:-item|-header)?|[ph]|note-body)|table:table-cell|draw:text-box|office:annotation)(?=[\s/>])([^<>]*?)(\/?)>/g

function writeNumbers(markup: string, styles: Map<string | undefined, Levels>, outlineNumber: (heading: string) => string): string {
  const byId = new Map<string | undefined, List>()
  /** The lists that have begun, and nothing for parts that hold lists of their own. */
  const around: (List | undefined)[] = []
  let last: List | undefined

  function begin(tag: string): List {
    const outer = around.at(-1)
    const style = valueOf(tag, 'text:style-name') ?? outer?.style
    const goesOn = valueOf(tag, 'text:continue-numbering') === 'true'
    if (outer) {
      if (outer.hasInner && !goesOn)
        outer.counts.length = Math.min(outer.counts.length, outer.index + 1)
      Object.assign(outer, { item: undefined, hasInner: true })
      return { style, index: outer.index + 1, counts: outer.counts }
    }
    const continued = byId.get(valueOf(tag, 'text:continue-list')) ?? (goesOn && last?.style === style ? last : undefined)
    last = { style, index: 0, counts: continued?.counts ?? [] }
    byId.set(valueOf(tag, 'xml:id') ?? '', last)
    return last
  }

  return markup.replace(PARTS, (whole: string, end: string, name: string, attributes: string, isEmpty: string) => {
    const list = around.at(-1)
    if (name === 'text:p' || name === 'text:h') {
      const { item } = list ?? {}
      if (end || (list && !item))
        return whole
      const sign = list && item
        ? count(list.counts, styles.get(item.style ?? list.style) ?? [], list.index, item.start)
        : name === 'text:h'
          ? outlineNumber(attributes)
          : ''
      if (list)
        list.item = undefined
      return sign.trim() ? `<${name}${attributes}>${sign} ${isEmpty && `</${name}>`}` : whole
    }
    if (name === 'text:list-item' || name === 'text:list-header') {
      const start = valueOf(attributes, 'text:start-value')
      const item = !end && name === 'text:list-item'
        ? { start: start === undefined ? undefined : Number(start), style: valueOf(attributes, 'text:style-override') }
        : undefined
      Object.assign(list ?? {}, { item, hasInner: false })
    }
    else if (end) {
      around.pop()
    }
    else if (!isEmpty) {
      around.push(name === 'text:list' ? begin(attributes) : undefined)
    }
    return whole
  })
}

/** Writes the numbers of lists and headings into an OpenDocument text. The package has none for headings and tables, and begins anew where a list goes on behind another text. */
export function numberItems(files: Record<string, string>): Record<string, string> {
  const { 'content.xml': content = '', 'styles.xml': styleSheet = '' } = files
  if (!content.includes('<office:text'))
    return files
  const styles = new Map([...readListStyles(styleSheet), ...readListStyles(content)])
  const findStyle = readOpenDocumentStyles(files, 'paragraph')
  const [outlineStyle = ''] = /<text:outline-style[\s>][\s\S]*?<\/text:outline-style>/.exec(styleSheet) ?? []
  const outlineLevels = readLevels(outlineStyle)
  /** Headings may name the outline as their list. */
  const outlineNames = [undefined, 'Outline', valueOf(outlineStyle, 'style:name')]
  const outline: number[] = []
  function outlineNumber(heading: string): string {
    const style = valueOf(heading, 'text:style-name')
    const isCounted = findStyle(style, 'style:default-outline-level') && outlineNames.includes(findStyle(style, 'style:list-style-name')?.value)
      && valueOf(heading, 'text:is-list-header') !== 'true'
    const start = valueOf(heading, 'text:restart-numbering') === 'true' ? Number(valueOf(heading, 'text:start-value') ?? 1) : undefined
    return isCounted ? count(outline, outlineLevels, placeOf(heading, 'text:outline-level') - 1, start) : ''
  }

  /** Keeps the package from writing numbers of its own. No text stands on level 11: it only marks the list as numbered. */
  const withoutNumbers = (markup: string) => markup.replace(LIST_STYLES, (whole: string, tag: string, levels: string) => {
    if (!/<text:list-level-style-number[^<>]*\sstyle:num-format="[^"]/.test(levels))
      return whole
    const plain = levels.replace(/(?<=<text:list-level-style-number[^<>]*)\s(?:style:num-(?:format|prefix|suffix)|text:display-levels)="[^"]*"/g, '')
    return `${tag}${plain}<text:list-level-style-number text:level="11" style:num-format="1"/>`
  })
  // Deleted paragraphs stand before all others.
  const begin = content.lastIndexOf('</text:tracked-changes>') + 1
  return {
    ...files,
    'content.xml': withoutNumbers(content.slice(0, begin)) + writeNumbers(withoutNumbers(content.slice(begin)), styles, outlineNumber),
    ...styleSheet && { 'styles.xml': writeNumbers(withoutNumbers(styleSheet), styles, () => '') },
  }
}
