import type { ReadDocument } from '../documentReader.ts'
import { readSpreadsheet } from './readSpreadsheet.ts'

/** Formats that otherwise depend on the reader's computer: euros would become dollars. */
const PLAIN_FORMATS: Record<string, string> = {
  'Short Date': 'yyyy-mm-dd',
  'General Date': 'yyyy-mm-dd hh:mm',
  'Currency': '#,##0.00',
  'Euro Currency': '#,##0.00 €',
}

/** A workbook in the XML of Excel 2003. */
export function readWorkbookMarkup(markup: string, fileName: string): ReadDocument {
  const plain = markup
    // The first line may name the encoding of the file, but the text was decoded.
    .replace(/^\s*<\?xml[^>]*>/, '<?xml version="1.0"?>')
    .replace(/(?<=:Format=")[^"]+/g, format => PLAIN_FORMATS[format] ?? format)
  return readSpreadsheet(new TextEncoder().encode(plain), fileName, { cellStyles: true })
}
