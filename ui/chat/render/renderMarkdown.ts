import type { MarkdownRequest, RenderedMarkdown } from './markdownOptions.ts'
import { isFromRight } from '#ui/core/texts/textDirection.ts'
import { FENCED, showUnclosedComments } from './codeRanges.ts'
import { COLLAPSING_TAG_NAMES } from './collapsingTags.ts'
import { keepPipesInCells } from './keepPipesInCells.ts'
import { keepFields, keepSigns } from './keepSigns.ts'
import { createMarkdownProcessor } from './markdownProcessor.ts'
import { normalizeMathDelimiters } from './normalizeMathDelimiters.ts'
import { normalizeWindowsLinkTargets } from './normalizeWindowsLinkTargets.ts'
import { countElements, plainTextHtml } from './plainText.ts'
import { keepLines, markUnclosedCode, TYPED_CODE } from './promptLines.ts'
import { setRenderingTexts } from './renderingTexts.ts'
import { endAddresses, joinEmphasis } from './unspacedText.ts'

/** A model that repeats "1. 1. 1." nests lists without end; 20 KB of that took 15 s to read, and each level makes the page slower. */
const DEEP_NESTING = /^((?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])[ \t])){12})/gm
const ZERO_WIDTH_SPACE = '\u200B'

/** The time to read a paragraph grows with the square of its signs, the time to show it with its lines. */
const SIGNS = /[[\]*_~\n]/g
const MAX_SIGNS = 3000
const ASIDE_TAG = new RegExp(String.raw`${FENCED.source}|<(/?)(${COLLAPSING_TAG_NAMES.join('|')})(?:\s[^<>]*)?>([ \t]*\n(?=.))?`, 'gim')
/** More elements in one block would hold up the page that shows it. */
const MAX_ELEMENTS = 4000

/** What people type and paste has formulas only beside a command of TeX: other dollar signs belong to prices and scripts. */
const TEX = /\\(?:[a-z]{3,}\{|(?:alpha|beta|gamma|[Dd]elta|theta|lambda|mu|pi|phi|sigma|omega|infty|int|sum|cdot|times|pm|leq?|geq?|neq|approx|circ|[cl]?dots)(?![a-z]))/

const processors = new Map<string, ReturnType<typeof createMarkdownProcessor>>()

function processorFor(modules: readonly string[], isPrompt: boolean) {
  const key = [isPrompt, ...modules].join()
  const processor = processors.get(key) ?? createMarkdownProcessor(new Set(modules), isPrompt)
  processors.set(key, processor)
  return processor
}

function isTooDense(text: string, isPrompt: boolean) {
  if (text.length <= MAX_SIGNS)
    return false
  // Fenced code is quick to read, whatever signs it holds.
  const paragraphs = text.replace(isPrompt ? TYPED_CODE : FENCED, '').split(/\n\s*\n/)
  return paragraphs.some(paragraph => (paragraph.match(SIGNS)?.length ?? 0) > MAX_SIGNS)
}

/** Markdown takes the line behind an aside for markup, up to the next empty one. An aside within another stays a part of it. */
function separateAsides(text: string): string {
  let outer: string | undefined
  return text.replace(ASIDE_TAG, (all, _fence?: string, slash?: string, name?: string, lineEnd?: string) => {
    const tag = name?.toLowerCase()
    if (tag && !slash)
      outer ??= tag
    if (!slash || (outer && outer !== tag))
      return all
    outer = undefined
    return lineEnd ? `${all}\n` : all
  })
}

/** The one way from markdown to HTML. It needs no page, so it can run in a worker. */
export async function renderMarkdown({ markdown, modules: allModules, isDollarText, texts, ...options }: MarkdownRequest): Promise<RenderedMarkdown> {
  setRenderingTexts(texts)
  const render = { ...options, isFromRight: options.isFromRight ?? isFromRight(markdown) }
  const brokenDiagrams: RenderedMarkdown['brokenDiagrams'] = []
  const isPrompt = render.isPrompt ?? false
  const modules = allModules.filter(name => name !== 'math' || !isPrompt || TEX.test(markdown))
  let text = isPrompt ? markUnclosedCode(markdown) : normalizeWindowsLinkTargets(markdown).replace(DEEP_NESTING, `$1${ZERO_WIDTH_SPACE}`)
  if (isTooDense(text, isPrompt))
    return { html: plainTextHtml(markdown), brokenDiagrams }
  text = joinEmphasis(endAddresses(isPrompt ? keepLines(text) : keepFields(keepSigns(showUnclosedComments(text)))))
  if (modules.includes('collapse') && !isPrompt)
    text = separateAsides(text)
  if (modules.includes('gfm'))
    text = keepPipesInCells(text, modules.includes('math') && !isDollarText)
  if (modules.includes('math'))
    text = normalizeMathDelimiters(text, { isDollarText, isPrompt })
  const html = String(await processorFor(modules, isPrompt).process({ value: text, data: { render, brokenDiagrams } }))
  return { html: countElements(html) > MAX_ELEMENTS ? plainTextHtml(markdown) : html, brokenDiagrams }
}
