/** How links to files are told apart in one render. */
export interface FileLinkContext {
  isDirectory?: (target: { filePath: string }) => Promise<boolean>
  /** Whether the address is a page of the program itself. */
  isApplicationRoute?: (target: { href: string }) => boolean
}

export interface RenderMarkdownOptions {
  /** Leaves code plain; the view highlights what comes into sight. */
  disableCodeHighlight?: boolean
  fileLinks?: FileLinkContext
  /** The text still grows: no highlighting, no diagrams, no questions to the desktop. */
  isStreaming?: boolean
}

/** Where a statement comes from. Citation number n means the n-th of a message's sources. */
export interface CitationSource {
  id?: string
  url?: string
  title?: string
  siteName?: string
  snippet?: string
}

export interface CodeBlockHighlight {
  html: string
  /** No highlighter was there; the code is only escaped. */
  isFallback: boolean
}

/** What the steps of one render read. It travels as the data of the processed file. */
export interface RenderContext extends RenderMarkdownOptions {
  codeTheme: string
  sources: readonly CitationSource[]
}
declare module 'vfile' {
  interface DataMap {
    render: RenderContext
  }
}
