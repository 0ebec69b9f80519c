import type { CellObject } from '@e965/xlsx'
import type { ArchiveFiles } from '../unpack.ts'
import { raise } from '#ui/core/texts/raisedText.ts'
import { signAt } from '../office/markup/symbolFonts.ts'
import { strike } from '../office/struckText.ts'
import { decodeRareLetters } from './entities.ts'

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

const RAISED_FONT = /<(?:\w+:)?vertAlign\s+val=["']superscript["']/
const SYMBOL_FONT = /<(?:\w+:)?rFont\s+val=["']Symbol["']/
/** Letters, but none of a sign such as "&lt;". */
const LETTERS = /(?<!&\w*)[a-z]/gi

/** Writes what the looks of a text's parts say: which one is crossed out, that "105" is "10⁵", and that "m" in the font Symbol is "μ". */
function tellParts(strings: string): string {
  let before = ''
  return strings.replace(/<((?:\w+:)?r)>[\s\S]*?<\/\1>/g, part => part.replace(/(<(?:\w+:)?t\b[^<>]*>)([^<]*)/, (_, tag: string, text: string) => {
    const named = SYMBOL_FONT.test(part) ? text.replace(LETTERS, letter => signAt('Symbol', letter.charCodeAt(0))!) : text
    const raised = RAISED_FONT.test(part) ? raise(named, before) : named
    before = text
    return tag + (STRUCK_FONT.test(part) ? strike(raised) : raised)
  }))
}

/** Scripts write a text of several looks into its cell, Excel among the shared texts. */
const TEXTS = /\/(?:sharedStrings|worksheets\/[^/]+)\.xml$/i

function tellLooks(path: string, xml: string): string {
  if (!/strike|superscript|Symbol/.test(xml))
    return xml
  return /\/styles\.xml$/i.test(path) ? tellStruckCells(xml) : TEXTS.test(path) ? tellParts(xml) : xml
}

function tellWhole(path: string, bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const xml = new TextDecoder().decode(bytes)
  const told = tellLooks(path, decodeRareLetters(xml))
  return told === xml ? bytes : new TextEncoder().encode(told)
}

/** A picture that lies in a cell, and not upon it, is an error for older programs. */
const PICTURE = /t="e"([^<>]* vm="\d+">(?:<f[^<]*<\/f>)?<v>)#VALUE!/g

/** Shares, places and newer errors look the same: a workbook that has any of them stays as it is. */
function namePictures(files: ArchiveFiles): void {
  const kinds = new TextDecoder().decode(files['xl/richData/rdrichvaluestructure.xml'])
  if (!kinds || /<s t="(?!_(?:local|web)image")/i.test(kinds))
    return
  for (const path of Object.keys(files).filter(path => path.startsWith('xl/worksheets/sheet')))
    files[path] = new TextEncoder().encode(new TextDecoder().decode(files[path]).replace(PICTURE, 't="str"$1[Picture]'))
}

/** Of .xlsx the package tells hidden rows only together with all looks. A theme that the package cannot read would make the whole file count as damaged. */
export function prepareLooks(files: ArchiveFiles): void {
  namePictures(files)
  for (const [path, bytes] of Object.entries(files)) {
    if (path.includes('/theme/'))
      delete files[path]
    else if (path.endsWith('.xml'))
      files[path] = keepHiddenColumns(tellWhole(path, bytes))
  }
}

/** In a text with several looks each part has a font of its own, whatever the font of the cell is. */
export function isStruck({ s: background, r: parts }: CellObject): boolean {
  return (background as { patternType?: string } | undefined)?.patternType === STRUCK_PATTERN && !/<(?:\w+:)?rPr\b/.test(String(parts))
}
