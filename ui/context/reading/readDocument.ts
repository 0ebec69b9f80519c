import type { ReadDocument, ReadingOptions, TextPiece } from './documentReader.ts'
import { nameOfPacked } from './documentReader.ts'
import { HEAD_LENGTH, kindOf } from './fileKind.ts'
import { isMail, readMails } from './readMail.ts'
import { decodeText } from './readPlainText.ts'
import { packPlainly, unpack } from './unpack.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** Pictures within office files are large and have no text. */
const isOfficeText = (path: string) => !/\/(?:media|embeddings|Pictures)\/|^Pictures\//.test(path)
const isHidden = (path: string) => path.startsWith('__MACOSX/') || path.split('/').some(name => name.startsWith('.'))

/** What lies in a packed folder or came with a mail, each file under its path; what has no text is only named. */
async function* readPackedFiles(files: [path: string, bytes: Uint8Array][], options: ReadingOptions): AsyncGenerator<TextPiece> {
  for (const [path, bytes] of files) {
    options.signal?.throwIfAborted()
    const kind = kindOf(bytes.subarray(0, HEAD_LENGTH))
    yield nameOfPacked(path)
    if (kind === 'picture' || kind === 'media')
      continue
    try {
      for await (const piece of (await readDocument(bytes, path, { ...options, startPage: 1, onProgress: undefined }, true)).pieces)
        yield { ...piece, filePath: path }
    }
    catch (error) {
      if (!(error instanceof UnreadableFile))
        throw error
      // A font or a program, which are of no known kind, is no failure.
      if (kind !== 'text')
        yield { content: '', filePath: path, isUnreadable: true }
    }
    yield { content: '\n\n', filePath: path }
  }
}

async function* readWholeMails(bytes: Uint8Array, options: ReadingOptions): AsyncGenerator<TextPiece> {
  for await (const { text, files } of readMails(bytes)) {
    yield { content: `${text}\n\n` }
    yield* readPackedFiles(files, options)
  }
}

async function readZip(bytes: Uint8Array, fileName: string, options: ReadingOptions, isPacked: boolean): Promise<ReadDocument> {
  const paths = new Set<string>()
  unpack(bytes, path => !paths.add(path))
  const has = (path: string) => paths.has(path)
  const office = await import('./readOfficeFile.ts')
  if (has('word/document.xml'))
    return office.readWordDocument(unpack(bytes, isOfficeText))
  if (has('xl/workbook.xml') || has('xl/workbook.bin'))
    return (await import('./readSpreadsheet.ts')).readSpreadsheet(packPlainly(unpack(bytes, isOfficeText)), fileName)
  if (has('ppt/presentation.xml'))
    return office.readPresentation(unpack(bytes, office.isPresentationText))
  if (has('mimetype') && has('content.xml')) {
    const files = unpack(bytes, isOfficeText)
    if (decodeText(files.mimetype!).includes('spreadsheet'))
      return (await import('./readSpreadsheet.ts')).readSpreadsheet(packPlainly(files), fileName)
    if (files['META-INF/manifest.xml'] && decodeText(files['META-INF/manifest.xml']).includes('encryption-data'))
      throw new UnreadableFile('protected')
    return office.readOpenDocument(files)
  }
  // An archive in an archive stays shut: each could hold the next. Pages, Numbers and Keynote have a format of their own, with only notes beside it that are texts.
  if (isPacked || has('Index/Document.iwa') || has('Index.zip'))
    throw new UnreadableFile('unknownFormat')
  return { pieces: readPackedFiles(Object.entries(unpack(bytes, path => !isHidden(path))), options) }
}

/** The text of any file that has one. */
export async function readDocument(bytes: Uint8Array, fileName: string, options: ReadingOptions = {}, isPacked = false): Promise<ReadDocument> {
  switch (kindOf(bytes.subarray(0, HEAD_LENGTH))) {
    case 'pdf': return (await import('./readPdf.ts')).readPdf(bytes, options)
    case 'zip': return readZip(bytes, fileName, options, isPacked)
    case 'oldOffice': return (await import('./readSpreadsheet.ts')).readOldOfficeFile(bytes, fileName)
    case 'rtf': return { pieces: [{ content: (await import('./readRtf.ts')).readRtf(bytes) }] }
    case 'text': return { pieces: isMail(bytes) ? readWholeMails(bytes, options) : [{ content: decodeText(bytes) }] }
    default: throw new UnreadableFile('noText')
  }
}
