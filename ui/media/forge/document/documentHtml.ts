import type { RenderingTexts } from '#ui/chat/render/renderingTexts.ts'
import { convertHtmlToMarkdown } from '#ui/chat/render/htmlToMarkdown.ts'
import { plainTextHtml } from '#ui/chat/render/plainText.ts'
import { renderBesidePage } from '#ui/chat/render/renderBesidePage.ts'
import { splitStreamingMarkdown } from '#ui/chat/render/splitStreamingMarkdown.ts'
import { logWarn } from '#ui/core/log/log.ts'

/** The renderer gives up on what takes it too long, and the page has to draw in between. */
const PIECE_LENGTH = 8000
/** A document has all of these, whatever the reader has switched off for messages. */
const MODULES = ['gfm', 'math', 'links']

const parse = (html: string): HTMLElement => new DOMParser().parseFromString(html, 'text/html').body

/** What a rendered message shows around its text stays out of documents. */
export function withoutMessageParts(html: string): string {
  const body = parse(html)
  body.querySelectorAll('.shiki-pre-topbar, .vorn-code-collapsed-bar, .math-error-note').forEach(part => part.remove())
  body.querySelectorAll('pre > code').forEach(code => code.replaceChildren(code.textContent))
  body.querySelectorAll('a[data-url]').forEach(link => ['title', 'class', 'data-url'].forEach(name => link.removeAttribute(name)))
  return body.innerHTML
}

/** Handlers never run here, but the browser would report each of them, which takes seconds on a large page. */
const withoutHandlers = (html: string): string => html.replace(/<[a-z][^<>]*>/gi, tag => tag.replace(/\son\w+=(?:"[^"]*"|'[^']*')/gi, ''))

/** Copied from a message or from elsewhere. */
export function readPastedHtml(html: string): string {
  const clean = withoutHandlers(html)
  return /shiki-pre-topbar|vorn-code|data-url/.test(clean) ? withoutMessageParts(clean) : clean
}

async function renderPiece(markdown: string): Promise<string> {
  try {
    const { html } = await renderBesidePage({ markdown, modules: MODULES, isDollarText: false, texts: {} as RenderingTexts, codeTheme: '', sources: [] })
    return withoutMessageParts(html)
  }
  catch (error) {
    logWarn('A part of a document is opened as plain text', error)
    return plainTextHtml(markdown)
  }
}

/** Markdown as the editor takes it in. The beginning of a long text can be read before the rest is there. */
export async function markdownToDocument(markdown: string, onBeginning?: (html: string) => void): Promise<string> {
  const pieces: string[] = []
  for (const block of splitStreamingMarkdown(markdown, false).stableBlocks) {
    const last = pieces.at(-1)
    if (last === undefined || last.length > PIECE_LENGTH)
      pieces.push(block.markdown)
    else
      pieces[pieces.length - 1] = last + block.markdown
  }
  const rendered = pieces.map(renderPiece)
  if (rendered.length > 1)
    onBeginning?.(await rendered[0]!)
  return (await Promise.all(rendered)).join('')
}

function* markdownParts(html: string): Generator<string> {
  const body = parse(html)
  // In markdown the lines of a list stand close together.
  body.querySelectorAll('li > p:first-child, li > div > p:first-child').forEach(line => line.parentElement!.querySelector(':scope > p ~ p') || line.replaceWith(...line.childNodes))
  let part = ''
  for (const block of body.childNodes) {
    // Two lists in a row have to be told apart.
    if (part.length > PIECE_LENGTH && !/^[OU]L$/.test(block.nodeName)) {
      yield convertHtmlToMarkdown(part).trim()
      part = ''
    }
    part += block instanceof Element ? block.outerHTML : block.textContent
  }
  yield convertHtmlToMarkdown(part).trim()
}

const joinParts = (parts: string[]): string => parts.filter(Boolean).join('\n\n')

export const documentToMarkdownNow = (html: string): string => joinParts([...markdownParts(html)])

/** A document as models and other screens read it. */
export async function documentToMarkdown(html: string): Promise<string> {
  const parts: string[] = []
  for (const part of markdownParts(html)) {
    parts.push(part)
    await new Promise(resolve => setTimeout(resolve))
  }
  return joinParts(parts)
}
