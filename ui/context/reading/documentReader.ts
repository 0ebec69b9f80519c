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
  totalPages?: number
  sheetName?: string
  rowCount?: number
  columnCount?: number
  /** Within a packed folder. */
  filePath?: string
  /** Stands in the place of a packed file that should have a text. */
  isUnreadable?: true
}

export interface ReadingOptions {
  signal?: AbortSignal
  /** Of a PDF. */
  startPage?: number
  maxPages?: number
  maxTextItemsPerPage?: number
  maxCharsPerPage?: number
  /** Of the whole text. */
  maxChars?: number
  timeoutMs?: number
  onProgress?: (progress: ReadingProgress) => void
}

export interface ReadingProgress { done: number, total: number }

export interface ReadDocument {
  metadata?: DocumentMetadata
  pieces: AsyncIterable<TextPiece> | Iterable<TextPiece>
}
