import type { Element, ElementContent } from 'hast'
import type { BundledLanguage } from 'shiki/langs'
import type { BundledTheme } from 'shiki/themes'
import { toHtml } from 'hast-util-to-html'
import { createHighlighterCore } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { bundledLanguages } from 'shiki/langs'
import { bundledThemes } from 'shiki/themes'
import { once } from '#shared/once.ts'

export interface HighlightRequest {
  code: string
  language: string
  theme: string
  /** Answers one HTML text instead of thousands of elements, which would block the page. */
  isWritten?: boolean
}

export interface HighlightedCode {
  /** Classes and colours of the theme, for the `pre`. */
  className: string
  style: string
  lines: ElementContent[]
}

/** What would be too pale to read in the default themes: names, keys and types of the light one; comments, brackets, quotation marks and the like of both. */
const READABLE = {
  'vitesse-light': {
    '#b07d48': '#90663b',
    '#998418': '#816f14',
    '#2e8f82': '#287c71',
    '#59873a': '#507934',
    '#b56959': '#a15d4f',
    '#a0ada0': '#6b746b',
    '#999999': '#6f6f6f',
    '#b5695977': '#a15d4f',
    '#99841877': '#816f14',
    '#bda437': '#7f6e24',
  },
  'vitesse-dark': {
    '#758575dd': '#758575',
    '#666666': '#808080',
    '#c98a7d77': '#c98a7d',
    '#b8a96577': '#b8a965',
  },
}

/** Names that models give to code, for which there is no grammar of the same name. */
const GRAMMARS: Partial<Record<string, BundledLanguage>> = {
  vba: 'vb',
  postgresql: 'sql',
  mysql: 'sql',
  tsql: 'sql',
  python3: 'python',
  svg: 'xml',
  gradle: 'groovy',
  fortran: 'fortran-free-form',
}

// Without grammars: all of them together take seconds and 170 MB.
const openHighlighter = once(() => createHighlighterCore({ engine: createJavaScriptRegexEngine({ forgiving: true }) }))

/** The code's lines in the theme's colours; in a language that nobody knows, in its text colour. */
export async function highlightCode({ code, language, theme, isWritten }: HighlightRequest): Promise<HighlightedCode> {
  const highlighter = await openHighlighter()
  const usedTheme = Object.hasOwn(bundledThemes, theme) ? theme as BundledTheme : 'vitesse-dark'
  if (!highlighter.getLoadedThemes().includes(usedTheme))
    await highlighter.loadTheme(bundledThemes[usedTheme])
  const name = language.trim().toLowerCase()
  const id = Object.hasOwn(GRAMMARS, name) ? GRAMMARS[name]! : name
  const lang = Object.hasOwn(bundledLanguages, id) ? id as BundledLanguage : 'text'
  if (lang !== 'text' && !highlighter.getLoadedLanguages().includes(lang))
    await highlighter.loadLanguage(bundledLanguages[lang])
  // No time limit: on a busy machine it would leave lines in one colour for good. The caller has a limit of its own.
  const pre = highlighter.codeToHast(code, { lang, theme: usedTheme, colorReplacements: READABLE, tokenizeTimeLimit: 0 }).children[0] as Element
  const lines = (pre.children[0] as Element).children
  return { className: String(pre.properties.class), style: String(pre.properties.style), lines: isWritten ? [{ type: 'raw', value: toHtml(lines) }] : lines }
}
