import type { ConvertedAttachmentFile } from './convertFile.ts'
import type { TextPiece } from './documentReader.ts'
import { convertBesidePage, streamBesidePage } from './readBesidePage.ts'

type Files = AsyncIterable<File> | Iterable<File>

/** Files as they are stored, one after the other; the first that cannot be read ends it. */
export async function* convertAttachmentFiles(files: Files, signal?: AbortSignal): AsyncGenerator<ConvertedAttachmentFile> {
  for await (const file of files)
    yield await convertBesidePage(file, { signal })
}

export interface StreamedFile {
  name: string
  type: string
  size: number
  contentStream: AsyncIterable<TextPiece>
}

/** The texts of files piece by piece: a page of a PDF, a sheet of a workbook, a slide. */
export async function* streamAttachmentFileContents(files: Files, { pdfStartPage, signal }: { pdfStartPage?: number, signal?: AbortSignal } = {}): AsyncGenerator<StreamedFile> {
  for await (const file of files)
    yield { name: file.name, type: file.type, size: file.size, contentStream: streamBesidePage(file, { startPage: pdfStartPage, signal }) }
}
