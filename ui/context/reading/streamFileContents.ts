import type { TextPiece } from './documentReader.ts'
import { streamBesidePage } from './readBesidePage.ts'

interface StreamedFile {
  name: string
  type: string
  size: number
  contentStream: AsyncIterable<TextPiece>
}

/** The texts of files piece by piece, as people read them: a page of a PDF, a sheet of a workbook, a slide. */
export async function* streamAttachmentFileContents(
  files: Iterable<File>,
  { pdfStartPage, signal }: { pdfStartPage?: number, signal?: AbortSignal } = {},
): AsyncGenerator<StreamedFile> {
  for await (const file of files)
    yield { name: file.name, type: file.type, size: file.size, contentStream: streamBesidePage(file, { startPage: pdfStartPage, asShown: true, signal }) }
}
