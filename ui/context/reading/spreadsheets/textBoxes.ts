import type { ArchiveFiles } from '../unpack.ts'
import { valueOf } from '../office/markup/openDocumentStyles.ts'
import { onOneLine } from '../tableText.ts'
import { decodeEntities } from './entities.ts'

/** What stands in place of a shape: the same words once more for old programs, or a description. */
const FALLBACK = /<(mc:Fallback|svg:(?:title|desc))(?=[\s>])[^<>]*(?<!\/)>[\s\S]*?<\/\1>/g
const BOX = /<(xdr:txBody|draw:(?:text-box|custom-shape|rect|ellipse))(?=[\s>])[^<>]*(?<!\/)>([\s\S]*?)<\/\1>/g
const BLANK = /<(?:\/(?:a|text):p|a:br|text:(?:s|tab|line-break))(?=[\s/>])[^<>]*>/g

/** One line for each text box in a drawing, or in a sheet of OpenDocument. */
export function textBoxesIn(markup: string): string[] {
  return Array.from(markup.replace(FALLBACK, '').matchAll(BOX), ([,, box]) => onOneLine(decodeEntities(box!.replace(BLANK, ' ').replace(/<[^<>]*>/g, ''))))
    .filter(Boolean)
    .map(text => `[Text box: ${text}]`)
}

/** A drawing without another of its kind inside: what is left must still be whole markup. */
const DRAWING = /<(draw:(?:frame|custom-shape|rect|ellipse))(?=[\s>])[^<>]*(?<!\/)>(?:(?!<\1[\s>])[\s\S])*?<\/\1>/g

/** In OpenDocument pictures and text boxes may lie in a cell. The package would lose the cell's own words, or add those of the box. */
export const withoutDrawings = (content: string): string => content.replace(DRAWING, '')

/** Puts a sign before the words of each box to tick. The drawing for old programs alone tells which ones are ticked. */
function showTicks(markup: string, oldMarkup: string): string {
  const boxes = oldMarkup.split('<v:shape ').filter(shape => /ObjectType="(?:Checkbox|Radio)"/.test(shape))
  const signs = new Map(boxes.map(box => [/\bid="(\w+)"/.exec(box)?.[1], box.includes('<x:Checked>1') ? '☒' : '☐']))
  return markup.split(/(?=<xdr:sp\b)/).map((shape) => {
    const sign = signs.get(/\bspid="(\w+)"/.exec(shape)?.[1])
    return sign ? shape.replace('<a:t>', `<a:t>${sign} `) : shape
  }).join('')
}

/** The files that a part of the workbook refers to, by the ids that it has for them. */
function findReferences(files: ArchiveFiles, path: string): Map<string | undefined, string> {
  const references = new TextDecoder().decode(files[path.replace(/[^/]+$/, '_rels/$&.rels')])
  return new Map(Array.from(
    references.matchAll(/<Relationship\s[^<>]*>/g),
    ([tag]) => [valueOf(tag, 'Id'), `xl/${valueOf(tag, 'Target')?.replace(/^(?:\.\.|\/xl)\//, '')}`],
  ))
}

/** The text boxes of each sheet in an .xlsx file, in the order of its sheets. */
export function findTextBoxes(files: ArchiveFiles): string[][] {
  const sheets = findReferences(files, 'xl/workbook.xml')
  const tags = new TextDecoder().decode(files['xl/workbook.xml']).match(/<(?:\w+:)?sheet\s[^<>]*>/g) ?? []
  return tags.map((tag) => {
    const drawings = findReferences(files, sheets.get(valueOf(tag, '\\w+:id')) ?? '').values().filter(path => path.startsWith('xl/drawings/')).toArray()
    const read = (ending: string) => drawings.filter(path => path.endsWith(ending)).map(path => new TextDecoder().decode(files[path])).join('')
    return textBoxesIn(showTicks(read('.xml'), read('.vml')))
  })
}
