import type { RenderingTexts } from './renderingTexts.ts'

export interface RenderMarkdownOptions {
  /** Leaves code plain; the view highlights what comes into sight. */
  disableCodeHighlight?: boolean
  /** The text still grows: no highlighting, no diagrams. */
  isStreaming?: boolean
  /** A person typed it: line breaks, indentation and tags stay as they are. */
  isPrompt?: boolean
  /** Its lines are wrapped at some width, as in documents of others, and join again. */
  isWrapped?: boolean
  /** The text of which this is a part is written from the right. Left out, the markdown itself tells. */
  isFromRight?: boolean
  /** Code starts open, whatever the settings say. */
  isCodeOpen?: boolean
  /** Formulas come as MathML alone: it has a quarter of the elements, and needs no fonts, for which paper does not wait. */
  isMathMl?: boolean
}

/** Where a statement comes from. */
export interface CitationSource {
  id?: string
  /** By which the text cites the source: it means the same source in a whole branch. Without it, the place among the message's sources counts. */
  number?: number
  url?: string
  title?: string
  siteName?: string
  snippet?: string
}

export interface CodeBlockHighlight {
  html: string
  /** No highlighter was available: the code is only escaped. */
  isFallback: boolean
}

/** What the steps of one render read. It travels as the data of the processed file. */
export interface RenderContext extends RenderMarkdownOptions {
  codeTheme: string
  sources: readonly CitationSource[]
  /** How diagrams are drawn. */
  isDark?: boolean
  fontFamily?: string
}

/** A diagram whose text cannot be read. */
export interface BrokenDiagram { diagram: string, reason: string }

export interface MarkdownRequest extends RenderContext {
  markdown: string
  modules: readonly string[]
  /** Dollar signs open no formulas. */
  isDollarText: boolean
  texts: RenderingTexts
}

export interface RenderedMarkdown {
  html: string
  brokenDiagrams: BrokenDiagram[]
}

declare module 'vfile' {
  interface DataMap {
    render: RenderContext
    brokenDiagrams: BrokenDiagram[]
  }
}
