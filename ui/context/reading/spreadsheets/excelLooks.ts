import type { CellObject } from '@e965/xlsx'
import type { ArchiveFiles } from '../unpack.ts'
import { strike } from '../office/struckText.ts'

function insertAt(place: number, xml: Uint8Array, tags: string): Uint8Array<ArrayBuffer> {
  const added = new TextEncoder().encode(tags)
  const all = new Uint8Array(xml.length + added.length)
  all.set(xml.subarray(0, place))
  all.set(added, place)
  all.set(xml.subarray(place), place + added.length)
  return all
}

export const LAST_COLUMN = 16_384
/** So many hidden columns of a sheet are told: many people hide all that lie behind their table, and the package keeps an object for each. */
const MOST_HIDDEN = 500

/** Gives each tag "col" a name that the package does not know: the package would keep the width of each column, and a file may claim to have billions. Hidden columns get a new tag without a width. */
function keepHiddenColumns(xml: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const [c, o, l, x] = [0x63, 0x6F, 0x6C, 0x78]
  const hidden: string[] = []
  let place = 0
  let room = MOST_HIDDEN
  for (let at = xml.indexOf(c); at > 0; at = xml.indexOf(c, at + 1)) {
    // A cell's own text may hold ":col ".
    const begin = xml[at + 1] === o && xml[at + 2] === l && /<(?:\w+:)?col\s$/.exec(String.fromCharCode(...xml.subarray(Math.max(0, at - 50), at + 4)))
    if (!begin)
      continue
    xml[at] = x
    const tag = String.fromCharCode(...xml.subarray(at, at + 500)).split('>')[0]!
    const first = Number(/\smin=["'](\d+)/.exec(tag)?.[1])
    const last = Math.min(Number(/\smax=["'](\d+)/.exec(tag)?.[1]), first + room - 1, LAST_COLUMN)
    if (first <= last && /\shidden=["'](?:1|true)/.test(tag)) {
      room -= last - first + 1
      place ||= at + 4 - begin[0].length
      hidden.push(`<col min="${first}" max="${last}" hidden="1"/>`)
    }
  }
  return hidden.length > 0 ? insertAt(place, xml, hidden.join('')) : xml
}

const STRUCK_FONT = /<(?:\w+:)?strike(?:\s+val=["'](?:1|true)["'])?\s*\/?>/
const FONT = /<((?:\w+:)?font)\s*(?:\/>|>[\s\S]*?<\/\1>)/g
const sectionOf = (name: string) => new RegExp(`<((?:\\w+:)?${name})\\b[^<>]*>[\\s\\S]*?</\\1>`)

/** A pattern of ours in the background of crossed-out cells: the package tells a cell's background, but not its font. */
const STRUCK_PATTERN = 'struck'
const BACKGROUNDS = `<fills><fill/><fill><patternFill patternType="${STRUCK_PATTERN}"/></fill></fills>`

function tellStruckCells(styles: string): string {
  const struck = (sectionOf('fonts').exec(styles)?.[0].match(FONT) ?? []).map(font => STRUCK_FONT.test(font))
  if (!struck.includes(true))
    return styles
  return styles
    .replace(sectionOf('fills'), BACKGROUNDS)
    .replace(sectionOf('cellXfs'), formats => formats.replace(/<(?:\w+:)?xf\b[^<>]*/g, (format) => {
      const font = Number(/\sfontId=["'](\d+)/.exec(format)?.[1])
      return format.replace(/\sfillId=["']\d*["']/, '').replace(/(?=\/?$)/, ` fillId="${struck[font] ? 1 : 0}"`)
    }))
}

/** Marks the crossed-out parts of texts. */
function tellStruckParts(strings: string): string {
  return strings.replace(
    /<((?:\w+:)?r)>[\s\S]*?<\/\1>/g,
    part => STRUCK_FONT.test(part) ? part.replace(/(<(?:\w+:)?t\b[^<>]*>)([^<]*)/, (_, tag: string, text: string) => tag + strike(text)) : part,
  )
}

function tellStruck(path: string, bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const tell = /\/styles\.xml$/i.test(path) ? tellStruckCells : /\/sharedStrings\.xml$/i.test(path) ? tellStruckParts : undefined
  const xml = tell ? new TextDecoder().decode(bytes) : ''
  return tell && xml.includes('strike') ? new TextEncoder().encode(tell(xml)) : bytes
}

/** Of .xlsx the package tells hidden rows only together with all looks. A theme that the package cannot read would make the whole file count as damaged. */
export function prepareLooks(files: ArchiveFiles): void {
  for (const [path, bytes] of Object.entries(files)) {
    if (path.includes('/theme/'))
      delete files[path]
    else if (path.endsWith('.xml'))
      files[path] = tellStruck(path, keepHiddenColumns(bytes))
  }
}

/** In a text with several looks each part has a font of its own, whatever the font of the cell is. */
export function isStruck({ s: background, r: parts }: CellObject): boolean {
  return (background as { patternType?: string } | undefined)?.patternType === STRUCK_PATTERN && !/<(?:\w+:)?rPr\b/.test(String(parts))
}
