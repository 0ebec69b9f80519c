export interface Level {
  markup: string
  format: string
  /** With "%1" in place of the first level's number. */
  text: string
  start: number
  /** Where the first item of the list begins anew, though another list of the same definition has counted before. */
  restart?: number
  /** So many of the upper levels let this one begin anew. */
  restartLevels: number
  /** Writes the numbers of upper levels in digits, too. */
  isLegal: boolean
  /** The style whose paragraphs belong to the level. */
  style?: string
}
type Levels = Map<number, Level>

export interface List {
  /** Lists of the same definition count together. */
  definition?: string
  levels: Levels
}

/** An attribute of the first such element, as it is written. */
export function valueOf(markup: string, element: string, attribute = 'val'): string | undefined {
  return new RegExp(`<w:${element}\\s[^<>]*?\\bw:${attribute}=(["'])(.*?)\\1`, 's').exec(markup)?.[2]
}

/** Each such element, with all that follows it up to the next. */
const partsOf = (markup: string, element: string): string[] => markup.split(new RegExp(`(?=<w:${element}\\s)`)).slice(1)

function readLevels(markup: string): Levels {
  return new Map(partsOf(markup, 'lvl').map((part) => {
    const index = Number(valueOf(part, 'lvl', 'ilvl'))
    return [index, {
      markup: part.slice(part.indexOf('>') + 1).split('</w:lvl>')[0]!,
      // A format of the author's own is named "custom", and stands beside that: "001, 002, 003, ...".
      format: valueOf(part, 'numFmt', 'format') ?? valueOf(part, 'numFmt') ?? 'decimal',
      text: valueOf(part, 'lvlText') ?? '',
      start: Number(valueOf(part, 'start') ?? 0),
      restartLevels: Math.min(index, Number(valueOf(part, 'lvlRestart') ?? index)),
      isLegal: /<w:isLgl\b(?![^<>]*["'](?:0|false|off)["'])/.test(part),
      style: valueOf(part, 'pStyle'),
    }]
  }))
}

/** The levels that a list defines itself, or begins anew. */
function readOwnLevels(list: string, defined: Levels): Levels {
  return new Map(partsOf(list, 'lvlOverride').flatMap((part) => {
    const index = Number(valueOf(part, 'lvlOverride', 'ilvl'))
    const level = readLevels(part).get(index) ?? defined.get(index)
    const restart = valueOf(part, 'startOverride')
    return level ? [[index, restart === undefined ? level : { ...level, restart: Number(restart) }]] : []
  }))
}

function readLists(numbering: string): Map<string | undefined, List> {
  const definitions = partsOf(numbering.split(/<w:num\s/, 1)[0]!, 'abstractNum').map(part => ({
    id: valueOf(part, 'abstractNum', 'abstractNumId'),
    levels: readLevels(part),
    name: valueOf(part, 'styleLink'),
    /** The name of another definition that holds instead. */
    link: valueOf(part, 'numStyleLink'),
  }))
  const byId = new Map(definitions.map(definition => [definition.id, definition]))
  const byName = new Map(definitions.map(definition => [definition.name, definition]))
  return new Map(partsOf(numbering, 'num').map((part) => {
    const own = byId.get(valueOf(part, 'abstractNumId'))
    const { id, levels = new Map() } = (own?.link && byName.get(own.link)) || own || {}
    return [valueOf(part, 'num', 'numId'), { definition: id, levels: new Map([...levels, ...readOwnLevels(part, levels)]) }]
  }))
}

interface Style {
  id?: string
  base?: string
  numId?: string
  level?: string
}

/** Finds the list of a paragraph, and its level there, by the paragraph's properties. What these leave open is said by its style, or by one that this is based on. */
export function readWordLists(numbering: string, styleSheet: string): (properties: string) => { list: List, index: number } | undefined {
  const lists = readLists(numbering)
  const styles = new Map(partsOf(styleSheet, 'style').map((part): [string | undefined, Style] => {
    const id = valueOf(part, 'style', 'styleId')
    return [id, { id, base: valueOf(part, 'basedOn'), numId: valueOf(part, 'numId'), level: valueOf(part, 'ilvl') }]
  }))

  return (properties) => {
    const asked = new Set<Style>()
    for (let style = styles.get(valueOf(properties, 'pStyle')); style && !asked.has(style); style = styles.get(style.base))
      asked.add(style)
    const list = lists.get(valueOf(properties, 'numId') ?? [...asked].find(({ numId }) => numId)?.numId)
    if (!list)
      return
    const levels = Array.from(asked, ({ id, level }) => [...list.levels].find(([, { style }]) => style === id)?.[0] ?? level)
    return { list, index: Number(valueOf(properties, 'ilvl') ?? levels.find(level => level !== undefined) ?? 0) }
  }
}
