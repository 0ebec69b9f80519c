import type { RenderingTexts } from '#ui/chat/render/renderingTexts.ts'
import { changeOutsideCode } from '#ui/chat/render/codeRanges.ts'
import { convertHtmlToMarkdown } from '#ui/chat/render/htmlToMarkdown.ts'
import { plainTextHtml } from '#ui/chat/render/plainText.ts'
import { renderBesidePage, writeBesidePage } from '#ui/chat/render/renderBesidePage.ts'
import { splitStreamingMarkdown } from '#ui/chat/render/splitStreamingMarkdown.ts'
import { withoutBlankEnds } from '#ui/chat/send/editedContent.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { escapeHtml } from '#ui/core/texts/escapeHtml.ts'

/** Texts are rendered in pieces: long ones make the renderer give up, and the page wait. */
const PIECE_LENGTH = 8000
/** A document has all of these, whatever the reader has switched off for messages. */
const MODULES = ['gfm', 'math', 'links']
const PROMPT_MODULES = ['gfm', 'links']

const parse = (html: string): HTMLElement => new DOMParser().parseFromString(html, 'text/html').body

/** What a rendered message shows around its text stays out of documents. */
export function withoutMessageParts(html: string): string {
  const body = parse(html)
  body.querySelectorAll('.shiki-pre-topbar, .vorn-code-collapsed-bar, .math-error-note').forEach(part => part.remove())
  body.querySelectorAll('pre > code').forEach(code => code.replaceChildren(code.textContent))
  body.querySelectorAll<HTMLElement>('a[data-url]').forEach((link) => {
    // A message does not link to files of a project, but their addresses belong to the text.
    if (!link.hasAttribute('href'))
      link.setAttribute('href', link.dataset.url!)
    ;['title', 'class', 'data-url'].forEach(name => link.removeAttribute(name))
  })
  return body.innerHTML
}

/** An address that was typed as plain text is edited as plain text. */
function unlinkAddresses(body: HTMLElement): void {
  for (const link of body.querySelectorAll('a')) {
    const address = URL.parse(link.getAttribute('href') ?? '')?.href
    if (address && ['', 'http://', 'mailto:'].some(start => URL.parse(start + link.textContent)?.href === address))
      link.replaceWith(link.textContent)
  }
}

/** Messages show line breaks and indentation by their style; a document has them in its text. */
function keepLines(html: string): string {
  const body = parse(html)
  // In a prompt, the signs of bold words and code are a part of the text.
  body.querySelectorAll('a, strong, :not(pre) > code').forEach(words => words.replaceWith(...words.childNodes))
  body.querySelectorAll('p')
    .forEach(text => text.innerHTML = text.innerHTML.replaceAll('\n', '<br>').replace(/ {2,}|(?<=^|<br>) /g, spaces => '&nbsp;'.repeat(spaces.length)))
  return body.innerHTML
}

/** Line ends are signs like others in code, and none in formulas and tables. */
const WITHOUT_LINES = 'pre, code, .katex, .katex-display, table'
const isInLine = (node: Node): boolean => !/^(?:BODY|BR|P|H\d|[OU]L|LI|PRE|DIV|BLOCKQUOTE|TABLE|DETAILS|SUMMARY)$/.test(node.nodeName)

function softBreak(): HTMLElement {
  const line = document.createElement('br')
  line.dataset.soft = ''
  return line
}

/** A paragraph may have lines, as a poem or a dialogue. The editor knows no such line ends, so each gets a mark. */
function markLineEnds(html: string): string {
  const body = parse(html)
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode())
    texts.push(walker.currentNode as Text)
  for (const text of texts) {
    const parent = text.parentElement!
    if (!text.data.includes('\n') || parent.closest(WITHOUT_LINES))
      continue
    const start = isInLine(text.previousSibling ?? parent) ? text.data : text.data.replace(/^\s*\n/, '')
    const lines = (isInLine(text.nextSibling ?? parent) ? start : start.replace(/\n\s*$/, '')).split('\n')
    const indent = (line: string) => line.replace(/^\t{2,}/, tabs => '\u00A0'.repeat(tabs.length))
    text.replaceWith(...lines.flatMap((line, index) => index === 0 ? [line] : [softBreak(), indent(line)]))
  }
  return body.innerHTML
}

async function renderPiece(markdown: string, isPrompt: boolean): Promise<string> {
  try {
    const { html } = await renderBesidePage({
      markdown,
      isPrompt,
      isWrapped: true,
      modules: isPrompt ? PROMPT_MODULES : MODULES,
      isDollarText: false,
      texts: {} as RenderingTexts,
      codeTheme: '',
      sources: [],
    })
    const shown = withoutMessageParts(html)
    if (isPrompt)
      return keepLines(shown)
    return shown.startsWith('<p class="plain-text"') ? keepLines(shown) : markLineEnds(shown)
  }
  catch (error) {
    logWarn('A part of a document is opened as plain text', error)
    return keepLines(plainTextHtml(markdown))
  }
}

const NOTE = /\[\^[^\]\s]+\]:/
const NOTE_BEHIND_LINE = /(?<=[^\n]\n)(?= {0,3}\[\^[^\]\s]+\]:)/g

/** An editor knows no footnotes: they stay text, each note a paragraph of its own. */
function notesAsText(markdown: string): string {
  return NOTE.test(markdown) ? changeOutsideCode(markdown, text => text.replace(NOTE_BEHIND_LINE, '\n').replace(/(?<!\\)\[(?=\^)/g, '&#91;')) : markdown
}

/** Markdown as the editor takes it in. The beginning of a long text can be read before the rest is there. */
export async function markdownToDocument(
  markdown: string,
  { isPrompt = false, onBeginning }: { isPrompt?: boolean, onBeginning?: (html: string) => void } = {},
): Promise<string> {
  const pieces: string[] = []
  for (const block of splitStreamingMarkdown(isPrompt ? markdown : notesAsText(markdown), false).stableBlocks) {
    const last = pieces.at(-1)
    if (last === undefined || last.length > PIECE_LENGTH)
      pieces.push(block.markdown)
    else
      pieces[pieces.length - 1] = last + block.markdown
  }
  const rendered = pieces.map(piece => renderPiece(piece, isPrompt))
  if (rendered.length > 1)
    onBeginning?.(await rendered[0]!)
  return (await Promise.all(rendered)).join('')
}

/** Parts that were written last. Mostly, only one of them has changed since. */
const known = new Map<string, string>()
const MOST_KNOWN = 100

function keepWritten(html: string, markdown: string): string {
  known.delete(html)
  known.set(html, markdown)
  if (known.size > MOST_KNOWN)
    known.delete(known.keys().next().value!)
  return markdown
}

const writePart = (html: string): string => keepWritten(html, known.get(html) ?? withoutBlankEnds(convertHtmlToMarkdown(html)))

/** So that typing is not slowed down. */
async function writePartBesidePage(html: string): Promise<string> {
  if (known.has(html))
    return writePart(html)
  try {
    return keepWritten(html, withoutBlankEnds(await writeBesidePage(html)))
  }
  catch (error) {
    logWarn('A part of a document is written by the page itself', error)
    return writePart(html)
  }
}

/** Splits a document into pieces that can be read by themselves, so that the page can draw in between. */
export function* partsOf(html: string, isPrompt = false): Generator<string> {
  const body = parse(html)
  if (isPrompt)
    unlinkAddresses(body)
  let part = ''
  for (const block of body.childNodes) {
    // Not between two lists, which would join, nor between words outside of paragraphs.
    if (part.length > PIECE_LENGTH && /^(?:H\d|P|PRE)$/.test(block.nodeName)) {
      yield part
      part = ''
    }
    part += block instanceof Element ? block.outerHTML : escapeHtml(block.textContent ?? '')
  }
  yield part
}

const joinParts = (parts: string[]): string => parts.filter(Boolean).join('\n\n')

/** Each line of pasted code is a paragraph, and markdown drops blanks at its beginning. Only for what is written: `partsOf` also reads prompts, which keep their tabs. */
function keepIndentation(html: string): string {
  return html.replace(/(?<=<p\b[^<>]*>)(?: {2}|\t)[ \t]*(?![ \t]|<\/p>)/g, blanks => '\u00A0'.repeat(blanks.replaceAll('\t', '    ').length))
}

export const documentToMarkdownNow = (html: string): string => joinParts([...partsOf(keepIndentation(html))].map(writePart))

const ESCAPED = /\\((?=\p{ASCII})[^a-z\d\s]|\n)|&#x([\dA-F]+);/giu

/** What a person typed is read sign by sign. */
function withoutEscapes(markdown: string): string {
  return changeOutsideCode(
    markdown,
    text => text.replace(ESCAPED, (_, sign?: string, code?: string) => sign ?? String.fromCodePoint(Number.parseInt(code!, 16))).replaceAll('\u00A0', ' '),
  )
}

/** A document as models and other screens read it. */
export async function documentToMarkdown(html: string, isPrompt = false): Promise<string> {
  const markdown = joinParts(await Promise.all([...partsOf(keepIndentation(html), isPrompt)].map(writePartBesidePage)))
  await new Promise(resolve => setTimeout(resolve))
  return isPrompt ? withoutEscapes(markdown) : markdown
}
