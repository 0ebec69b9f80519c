/** What a file says about itself. */
export interface DocumentMetadata {
  title?: string
  author?: string
  subject?: string
  keywords?: string[]
  creator?: string
  producer?: string
  createdDate?: string
  modifiedDate?: string
}

export interface TextPiece {
  content: string
  pageNumber?: number
  /** What is printed on the page, where this is not its number in the file. */
  printedPage?: string
  totalPages?: number
  sheetName?: string
  rowCount?: number
  columnCount?: number
  /** Within a packed folder. */
  filePath?: string
  /** Marks a packed file that should have a text, but could not be read. */
  isUnreadable?: true
  /** Marks a packed picture or recording. It needs no text, but the model does not get it. */
  isUnseen?: true
}

/** The line before the text of a packed file. It does not count as text. */
export const nameOfPacked = (path: string): TextPiece => ({ content: `File: ${path}\n`, filePath: path })

/** Stands behind a text that was cut off, before the limits that it has reached. */
export const TRUNCATION_NOTE = '\n\n[Conversion truncated for stability]'
/** Only limits follow the note. */
export const isCutOff = (text: string): boolean => text.slice(-500).includes(`${TRUNCATION_NOTE}\n- `)

/** A text as one previews it: where only its beginning was read for this, the limits say nothing to the user. */
export const previewOf = (text: string): string => isCutOff(text) ? `${text.slice(0, text.lastIndexOf(TRUNCATION_NOTE))}…` : text

/** Whether there is anything to read in a piece. */
export const hasText = ({ content, filePath }: TextPiece): boolean => content.trim() !== '' && (!filePath || content !== nameOfPacked(filePath).content)

/** Pictures included. Larger files are logs or tables, not pages, and too much to be read at once. */
const LARGEST_PAGE = 30_000_000

/** A saved web page that can be read as it is shown. */
export const isWebPage = (name: string, size = 0): boolean => /\.x?html?$/i.test(name) && size <= LARGEST_PAGE

export interface ReadingOptions {
  signal?: AbortSignal
  /** Web pages as they are shown, else as they are written. */
  asShown?: boolean
  /** For PDFs. */
  startPage?: number
  maxPages?: number
  maxTextItemsPerPage?: number
  maxCharsPerPage?: number
  /** For the whole text. */
  maxChars?: number
  timeoutMs?: number
  onProgress?: (progress: ReadingProgress) => void
}

export interface ReadingProgress { done: number, total: number }

export interface ReadDocument {
  metadata?: DocumentMetadata
  pieces: AsyncIterable<TextPiece> | Iterable<TextPiece>
}
