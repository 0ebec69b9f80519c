import type { ReadDocument, TextPiece } from './documentReader.ts'
import type { UnreadableReason } from './unreadableFile.ts'
import { CFB, read, utils } from '@e965/xlsx'
import { onOneLine } from './tableText.ts'
import { UnreadableFile } from './unreadableFile.ts'

export function readSpreadsheet(bytes: Uint8Array, fileName: string): ReadDocument {
  try {
    const { SheetNames, Sheets } = read(bytes, { type: 'array', dense: true, dateNF: 'yyyy-mm-dd' })
    const pieces = SheetNames.map((sheetName): TextPiece => {
      // As a person sees them, formats included.
      const rows = utils.sheet_to_json<string[]>(Sheets[sheetName]!, { header: 1, raw: false, defval: '', blankrows: false })
      const lines = rows.map(cells => cells.map(onOneLine).join('\t').trimEnd())
      return { content: `${[`Sheet: ${sheetName}`, ...lines].join('\n')}\n\n`, sheetName, rowCount: rows.length, columnCount: rows.reduce((most, { length }) => Math.max(most, length), 0) }
    })
    return { metadata: { title: fileName.replace(/\.(?:xlsx?|ods)$/i, '') }, pieces }
  }
  catch (error) {
    throw new UnreadableFile(/password|encrypt/i.test(String(error)) ? 'protected' : 'damaged', { cause: error })
  }
}

/** Why an old Office file that is no spreadsheet cannot be read. */
function refusalOf(entries: string[]): UnreadableReason | undefined {
  if (entries.some(path => path.endsWith('/EncryptedPackage')))
    return 'protected'
  // A mail of Outlook has no newer format.
  if (entries.some(path => path.endsWith('/__properties_version1.0')))
    return 'unknownFormat'
  return entries.some(path => /\/(?:Workbook|Book)$/i.test(path)) ? undefined : 'oldOffice'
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
  return readSpreadsheet(bytes, fileName)
}
