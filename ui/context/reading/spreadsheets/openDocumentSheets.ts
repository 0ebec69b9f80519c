import type { WorkSheet } from '@e965/xlsx'
import { raise } from '#ui/core/texts/raisedText.ts'
import { readOpenDocumentStyles, valueOf } from '../office/markup/openDocumentStyles.ts'
import { decodeEntities } from './entities.ts'
import { LAST_COLUMN } from './excelLooks.ts'
import { textBoxesIn } from './textBoxes.ts'

/** Rows or columns from the first up to the one behind the last. */
type Stretch = [start: number, end: number]

interface OpenDocumentSheet {
  name: string
  isHidden: boolean
  hiddenRows: Stretch[]
  hiddenColumns: Stretch[]
  textBoxes: string[]
}

/** By the name as the file writes it, "P&amp;L": the package gives no other. */
export type OpenDocumentSheets = Map<string, OpenDocumentSheet>

function findHidden(sheet: string, part: 'row' | 'column'): Stretch[] {
  const hidden: Stretch[] = []
  let end = 0
  for (const [tag] of sheet.matchAll(new RegExp(`<table:table-${part}(?=[\\s/>])[^<>]*>`, 'g'))) {
    // The package does not count rows without cells.
    if (part === 'row' && tag.endsWith('/>'))
      continue
    const start = end
    end += Number(/-repeated="(\d+)"/.exec(tag)?.[1]) || 1
    if (/\stable:visibility="(?:collapse|filter)"/.test(tag))
      hidden.push([start, end])
  }
  return hidden
}

/** What the package does not tell of the sheets in an OpenDocument file: which ones are hidden, which of their rows and columns, and what stands in text boxes. */
export function findOpenDocumentSheets(content: string): OpenDocumentSheets {
  const styles = content.matchAll(/(<style:style\s[^<>]*>)\s*(<style:table-properties\s[^<>]*>)/g)
  const hidden = new Set(styles.filter(([,, looks]) => valueOf(looks!, 'table:display') === 'false').map(([, style]) => valueOf(style!, 'style:name')))
  return new Map(
    content.split(/<table:table(?=\s)/).slice(1).map((sheet) => {
      const [tag] = sheet.split('>', 1)
      const written = valueOf(tag!, 'table:name') ?? ''
      return [written, {
        name: decodeEntities(written),
        isHidden: hidden.has(valueOf(tag!, 'table:style-name')),
        hiddenRows: findHidden(sheet, 'row'),
        hiddenColumns: findHidden(sheet, 'column'),
        textBoxes: textBoxesIn(sheet),
      }]
    }),
  )
}

/** Raises the figures of "10⁵", which the package would read as 105. */
export function raiseSpans(content: string): string {
  if (!/\sstyle:text-position="(?:super|[1-9])/.test(content))
    return content
  const findStyle = readOpenDocumentStyles({ 'content.xml': content }, 'text')
  return content.replace(/(<text:span\s[^<>]*(?<!\/)>)([^<]+)/g, (all, tag: string, text: string, place: number) => {
    const position = findStyle(valueOf(tag, 'text:style-name'), 'style:text-position')?.value ?? ''
    return /^(?:super|[1-9])/.test(position) ? tag + raise(text, content.slice(Math.max(0, place - 2), place)) : all
  })
}

/** The hidden rest of a sheet may be a million rows long: only those before the end count. */
function looksOf(hidden: Stretch[], end: number): { hidden: true }[] {
  const looks: { hidden: true }[] = []
  for (const [start, behind] of hidden) {
    for (let place = start; place < Math.min(behind, end); place++)
      looks[place] = { hidden: true }
  }
  return looks
}

/** Notes hidden rows and columns where the package does so for other workbooks. */
export function noteHidden(sheet: WorkSheet, { hiddenRows, hiddenColumns }: OpenDocumentSheet): void {
  sheet['!rows'] = looksOf(hiddenRows, sheet['!data']?.length ?? 0)
  sheet['!cols'] = looksOf(hiddenColumns, LAST_COLUMN)
}
