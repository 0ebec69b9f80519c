import type { ReadDocument, ReadingOptions, TextPiece } from './documentReader.ts'
import type { OfficeFileType } from './office/readOfficeFile.ts'
import { isWebPage, nameOfPacked } from './documentReader.ts'
import { HEAD_LENGTH, kindOf } from './fileKind.ts'
import { isMail } from './mailHead.ts'
import { markupKindOf } from './markupKind.ts'
import { decodeText } from './readPlainText.ts'
import { unpack } from './unpack.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** Each mail may hold another one. */
const MAX_DEPTH = 20

/** Pictures within office files are large and have no text. */
const isOfficeText = (path: string) => !/\/(?:media|embeddings|Pictures)\/|^Pictures\/|\.(?:jpe?g|png|gif|webp|[ot]tf|woff2?|mp[34])$/i.test(path)
/** Files and folders that say how a project is built. Others with a dot hold passwords (".env"), or thousands of files (".git"). */
const SHOWN = new Set([
  '.github',
  '.gitlab',
  '.circleci',
  '.gitlab-ci.yml',
  '.gitignore',
  '.gitattributes',
  '.dockerignore',
  '.editorconfig',
  '.env.example',
  '.env.sample',
  '.env.template',
])
const isHidden = (path: string) => path.startsWith('__MACOSX/') || path.split('/').some(name => name.startsWith('.') && !SHOWN.has(name))

/** Smaller pictures are logos. */
const SMALLEST_PHOTO = 50_000
/** Pictures and fonts of a web page that was saved as one file have no names, and go by their type. */
const isNameless = (path: string) => /^\w+\/[\w.+-]+$/.test(path)

/** What lies in a packed folder or came with a mail, each file under its path; what has no text is only named. */
async function* readPackedFiles(
  files: [path: string, bytes: Uint8Array][],
  options: ReadingOptions,
  depth: number,
  isOfMail = false,
): AsyncGenerator<TextPiece> {
  const canUnpack = isOfMail && depth < 2
  for (const [path, bytes] of files) {
    options.signal?.throwIfAborted()
    const kind = kindOf(bytes.subarray(0, HEAD_LENGTH))
    const isPartOfPage = isOfMail && isNameless(path)
    yield nameOfPacked(path)
    if (kind === 'picture' || kind === 'media') {
      if (bytes.length > SMALLEST_PHOTO && !isPartOfPage)
        yield { content: '', filePath: path, isUnseen: true }
      continue
    }
    try {
      // Drawings and programs are archives, too, and would fill the prompt.
      const { pieces } = await readDocument(bytes, path, { ...options, startPage: 1, onProgress: undefined }, depth + 1, canUnpack && /\.zip$/i.test(path))
      for await (const piece of pieces)
        yield { ...piece, filePath: piece.filePath ? `${path}/${piece.filePath}` : path }
    }
    catch (error) {
      if (!(error instanceof UnreadableFile))
        throw error
      // Fonts, programs and other files of unknown kind need no text, unless somebody has sent them.
      if ((isOfMail && !isPartOfPage) || kind !== 'text' || error.reason === 'damaged')
        yield { content: '', filePath: path, isUnreadable: true }
    }
    yield { content: '\n\n', filePath: path }
  }
}

async function* readWholeMails(bytes: Uint8Array, options: ReadingOptions, depth: number): AsyncGenerator<TextPiece> {
  const { readMails } = await import('./readMail.ts')
  for await (const { text, files } of readMails(bytes, options.onProgress)) {
    yield { content: `${text}\n\n` }
    yield* readPackedFiles(files, options, depth, true)
  }
}

async function readZip(bytes: Uint8Array, fileName: string, options: ReadingOptions, depth: number, canUnpack: boolean): Promise<ReadDocument> {
  const paths = new Set<string>()
  await unpack(bytes, path => !paths.add(path))
  const has = (path: string) => paths.has(path)
  const readOffice = async (fileType: OfficeFileType) =>
    (await import('./office/readOfficeFile.ts')).readOfficeFile(await unpack(bytes, isOfficeText), fileType)
  // Some programs write "word/document2.xml".
  if (paths.keys().some(path => /^word\/document\d*\.xml$/.test(path)))
    return readOffice('docx')
  if (has('xl/workbook.xml') || has('xl/workbook.bin'))
    return (await import('./spreadsheets/readSpreadsheet.ts')).readPackedSpreadsheet(await unpack(bytes, isOfficeText), fileName)
  if (has('ppt/presentation.xml'))
    return readOffice('pptx')
  if (has('mimetype') && has('content.xml')) {
    const files = await unpack(bytes, isOfficeText)
    const type = await decodeText(files.mimetype!)
    if (type.includes('spreadsheet'))
      return (await import('./spreadsheets/readSpreadsheet.ts')).readPackedSpreadsheet(files, fileName)
    if (files['META-INF/manifest.xml'] && (await decodeText(files['META-INF/manifest.xml'])).includes('encryption-data'))
      throw new UnreadableFile('protected')
    return (await import('./office/readOfficeFile.ts')).readOfficeFile(files, type.includes('text') ? 'odt' : 'odp')
  }
  // Korea's word processor packs its texts much like a book.
  if (has('Contents/content.hpf'))
    throw new UnreadableFile('unknownFormat')
  if (has('mimetype') && has('META-INF/container.xml'))
    return readOffice('epub')
  // Archives in archives are not opened: each could hold the next. The texts of Pages, Numbers and Keynote have a format of their own, and so have drawings of Visio.
  if (!canUnpack || has('Index/Document.iwa') || has('Index.zip') || has('[Content_Types].xml'))
    throw new UnreadableFile('unknownFormat')
  return { pieces: readPackedFiles(Object.entries(await unpack(bytes, path => !isHidden(path))), options, depth) }
}

/** The text as it is written; with `asShown`, a web page as browsers show it. */
async function readText(bytes: Uint8Array, fileName: string, { asShown }: ReadingOptions): Promise<ReadDocument> {
  const kind = markupKindOf(fileName, bytes)
  if (kind === 'workbook')
    return (await import('./spreadsheets/readWorkbookMarkup.ts')).readWorkbookMarkup(await decodeText(bytes), fileName)
  const isPage = kind === 'page' || (asShown && isWebPage(fileName, bytes.length))
  return { pieces: [{ content: isPage ? await (await import('./readWebPage.ts')).readWebPage(bytes) : await decodeText(bytes) }] }
}

/** The text of any file that has one. `depth` grows with each file around it. `canUnpack` opens archives: those that were added, or came with a mail. */
export async function readDocument(
  bytes: Uint8Array,
  fileName: string,
  options: ReadingOptions = {},
  depth = 0,
  canUnpack = depth === 0,
): Promise<ReadDocument> {
  if (depth > MAX_DEPTH)
    throw new UnreadableFile('damaged')
  switch (kindOf(bytes.subarray(0, HEAD_LENGTH))) {
    case 'pdf': return (await import('./pdf/readPdf.ts')).readPdf(bytes, options)
    case 'zip': return readZip(bytes, fileName, options, depth, canUnpack)
    case 'oldOffice': return (await import('./spreadsheets/readSpreadsheet.ts')).readOldOfficeFile(bytes, fileName)
    case 'rtf': return { pieces: [{ content: (await import('./office/rtf/readRtf.ts')).readRtf(bytes) }] }
    case 'text': return isMail(bytes) ? { pieces: readWholeMails(bytes, options, depth) } : readText(bytes, fileName, options)
    default: throw new UnreadableFile('noText')
  }
}
