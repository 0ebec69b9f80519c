import type { CellObject, Comment, SheetProps, WorkSheet } from '@e965/xlsx'
import type { ReadDocument, TextPiece } from '../documentReader.ts'
import type { ArchiveFiles } from '../unpack.ts'
import type { UnreadableReason } from '../unreadableFile.ts'
import type { OpenDocumentSheets } from './openDocumentSheets.ts'
import { CFB, read, utils } from '@e965/xlsx'
import { nameStruck, strike } from '../office/struckText.ts'
import { commentInText, onOneLine } from '../tableText.ts'
import { packPlainly } from '../unpack.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { setText, showWhole } from './cellText.ts'
import { decodeEntities, decodeRareLetters } from './entities.ts'
import { isStruck, prepareLooks } from './excelLooks.ts'
import { findOpenDocumentSheets, noteHidden, raiseSpans } from './openDocumentSheets.ts'
import { findTextBoxes, withoutDrawings } from './textBoxes.ts'

/** Some texts in .xlsx the package gives as bytes. */
function readLetters(text: string): string {
  try {
    return /^[\0-\xFF]*$/.test(text) ? new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(text, letter => letter.charCodeAt(0))) : text
  }
  catch {
    return text
  }
}

/** The package has a name of its own for nobody. */
const authorOf = (name = '') => name === 'sheetjsghost' ? '' : readLetters(name)

function addComments(cell: CellObject): void {
  // Comments that others can answer stand in the file as markup. In .xls the package takes the looks of a comment for its last letters.
  const textOf = ({ t: text, T: isThreaded }: Comment) => isThreaded ? decodeEntities(readLetters(text)) : text.replace(/\0[\s\S]*/, '')
  const comments = cell.c?.map(comment => commentInText(textOf(comment), authorOf(comment.a))).join('')
  if (comments)
    setText(cell, `${cell.w ?? cell.v ?? ''}${comments}`)
}

const hasText = (cell: CellObject | undefined) => cell !== undefined && utils.format_cell(cell).trim() !== ''

/** The columns that hold something, each with its first text. */
type FilledColumns = Map<number, CellObject | undefined>

/** A list may have been filtered for what counts, and months folded away beside their quarter. Many people forget a filter: a model gets all rows and columns, and learns which ones the sheet does not show. */
function markHidden({ '!data': rows = [], '!rows': looksOfRows = [], '!cols': looksOfColumns = [] }: WorkSheet, filled: FilledColumns): void {
  const mark = (cell: CellObject | undefined, text: string) => cell && setText(cell, `${utils.format_cell(cell)} [hidden ${text}]`)
  looksOfColumns.forEach((looks, column) => looks.hidden && mark(filled.get(column), 'column'))
  looksOfRows.forEach((looks, row) => looks.hidden && mark(rows[row]?.findLast(hasText), 'row'))
}

/** Takes the columns that hold something. One row may be coloured over all that there are, and OpenDocument writes equal cells only once. */
function showFilled(sheet: WorkSheet, date1904?: boolean): void {
  const filled: FilledColumns = new Map()
  for (const cells of sheet['!data'] ?? []) {
    cells?.forEach((cell, column) => {
      showWhole(cell, date1904)
      if (cell.t !== 'z' && isStruck(cell))
        setText(cell, strike(utils.format_cell(cell)))
      addComments(cell)
      if (cell.t !== 'z')
        filled.set(column, filled.get(column) ?? (hasText(cell) ? cell : undefined))
    })
  }
  markHidden(sheet, filled)
  const { s: start, e: end } = utils.decode_range(sheet['!ref'] ?? 'A1')
  sheet['!ref'] = filled.size > 0 ? utils.encode_range({ ...start, c: Math.min(...filled.keys()) }, { ...end, c: Math.max(...filled.keys()) }) : undefined
}

/** A forged file may have one long text in all of its cells: more together than any machine holds. */
const MOST_LETTERS = 200_000_000

function assertHoldable(rows: string[][]): void {
  let letters = 0
  for (const cells of rows)
    letters += cells.reduce((sum, { length }) => sum + length, 0)
  if (letters > MOST_LETTERS)
    throw new Error('The cells of a sheet have too many letters')
}

/** In .xlsx old macros may leave the name of a sheet that has no file. Other sheets without cells are lost: somebody may have got only the first part of a workbook. */
function leftoverSheet(named: SheetProps & { sheetId?: string, id?: string } = {}): WorkSheet {
  if (!named.sheetId || named.id)
    throw new Error('The cells of a sheet are missing')
  return {}
}

interface SheetLooks {
  cellStyles: boolean
  openDocumentSheets?: OpenDocumentSheets
  /** The text boxes of each sheet in an .xlsx file. */
  textBoxes?: string[][]
}

export function readSpreadsheet(bytes: Uint8Array, fileName: string, { cellStyles, openDocumentSheets, textBoxes }: SheetLooks): ReadDocument {
  try {
    // Some programs leave the size of an old sheet in the file: "nodim" reads all cells.
    const options = { dense: true, dateNF: 'yyyy-mm-dd', cellNF: true, cellStyles, sheetStubs: true, nodim: true }
    const { SheetNames, Sheets, Workbook } = read(bytes, { type: 'array', ...options })
    const pieces = SheetNames.map((givenName, index): TextPiece => {
      const sheet = Sheets[givenName] ?? leftoverSheet(Workbook?.Sheets?.[index])
      const openDocumentSheet = openDocumentSheets?.get(givenName)
      const { name: sheetName, isHidden } = openDocumentSheet ?? { name: givenName, isHidden: Workbook?.Sheets?.[index]?.Hidden }
      if (openDocumentSheet)
        noteHidden(sheet, openDocumentSheet)
      showFilled(sheet, Workbook?.WBProps?.date1904)
      // As a person sees them, formats included.
      const rows = utils.sheet_to_json<string[]>(sheet, { header: 1, raw: false, defval: '', blankrows: false })
      assertHoldable(rows)
      const lines = rows.map(cells => cells.map(onOneLine).join('\t').trimEnd())
      const boxes = openDocumentSheet?.textBoxes ?? textBoxes?.[index] ?? []
      const title = `Sheet: ${sheetName}${isHidden ? ' (hidden)' : ''}`
      return {
        content: `${nameStruck([title, ...lines, ...boxes].join('\n'))}\n\n`,
        sheetName,
        rowCount: rows.length,
        columnCount: rows.reduce((most, { length }) => Math.max(most, length), 0),
      }
    })
    return { metadata: { title: fileName.replace(/\.(?:xlsx?|ods)$/i, '') }, pieces }
  }
  catch (error) {
    throw new UnreadableFile(/password|encrypt/i.test(String(error)) ? 'protected' : 'damaged', { cause: error })
  }
}

/** So many cells may OpenDocument write once and repeat: a few letters could ask for more than any machine holds. */
const MAX_REPEATED = 5_000_000
const ROW_OR_CELL = /<(?:[\w-]+:)?(table-row|table-cell|covered-table-cell)\b[^<]*/g

function assertFewRepeats(content: string): void {
  let [rows, cells] = [1, 0]
  for (const [tag, name] of content.matchAll(ROW_OR_CELL)) {
    const count = Number(/-repeated\s*=\s*["']?([^"'\s>]+)/.exec(tag)?.[1] ?? 1)
    if (name === 'table-row')
      rows = count
    // Empty cells take no room.
    else if (name === 'covered-table-cell' || !tag.trimEnd().endsWith('/>'))
      cells += name === 'table-cell' ? rows * count : count
    if (cells > MAX_REPEATED)
      throw new UnreadableFile('unpacksTooLarge')
  }
}

/** Checks each "content.xml", whatever the other files are: the package looks for OpenDocument first. */
export function readPackedSpreadsheet(files: ArchiveFiles, fileName: string): ReadDocument {
  let openDocumentSheets: OpenDocumentSheets | undefined
  for (const path of Object.keys(files).filter(path => /(?:^|\/)content\.xml$/i.test(path))) {
    const content = decodeRareLetters(new TextDecoder().decode(files[path]))
    assertFewRepeats(content)
    // Charts have files of the same name in folders of their own.
    if (!path.includes('/')) {
      openDocumentSheets = findOpenDocumentSheets(content)
      // The package wants this file, which may be missing.
      files['styles.xml'] ??= new TextEncoder().encode('<office:document-styles/>')
    }
    // Several blanks in a cell count as one.
    files[path] = new TextEncoder().encode(raiseSpans(withoutDrawings(content)).replace(/<text:s text:c="\d+"\/>/g, '<text:s/>'))
  }
  const isXlsx = 'xl/workbook.xml' in files
  const textBoxes = findTextBoxes(files)
  if (isXlsx)
    prepareLooks(files)
  return readSpreadsheet(packPlainly(files), fileName, { cellStyles: isXlsx, openDocumentSheets, textBoxes })
}

/** Why an old Office file that is no spreadsheet cannot be read. */
function refusalOf(entries: string[]): UnreadableReason | undefined {
  if (entries.some(path => path.endsWith('/EncryptedPackage')))
    return 'protected'
  // An Outlook mail cannot be saved in a newer format.
  if (entries.some(path => path.endsWith('/__properties_version1.0')))
    return 'unknownFormat'
  // Texts and slides may hold a workbook, too.
  if (entries.some(path => /^[^/]+\/(?:Workbook|Book)$/i.test(path)))
    return undefined
  // Programs for drawings and circuits write files of this form, too.
  return entries.some(path => /\/(?:WordDocument|PowerPoint Document|PP40)$/i.test(path)) ? 'oldOffice' : 'unknownFormat'
}

export function readOldOfficeFile(bytes: Uint8Array, fileName: string): ReadDocument {
  let entries: string[]
  try {
    entries = CFB.read(bytes, { type: 'array' }).FullPaths
  }
  catch (error) {
    throw new UnreadableFile('damaged', { cause: error })
  }
  const refusal = refusalOf(entries)
  if (refusal)
    throw new UnreadableFile(refusal)
  return readSpreadsheet(bytes, fileName, { cellStyles: true })
}
