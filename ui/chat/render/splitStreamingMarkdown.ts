import { isMarkupTag } from './htmlTags.ts'

interface StreamingMarkdownBlock {
  id: string
  markdown: string
  /** Offsets in the text, the end exclusive. */
  start: number
  end: number
}

interface SplitMarkdown {
  /** What follows cannot change these any more. */
  stableBlocks: StreamingMarkdownBlock[]
  /** Still growing; none once the stream has ended. */
  activeBlock?: StreamingMarkdownBlock
}

const FENCE = /^[\s\-*+\d.)]*(?:(`{3,})[^`]*$|(~{3,}))/
const LIST_ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/
const FOOTNOTE = /^ {0,3}\[\^[^\]]+\]:/
const FOOTNOTE_IN_TEXT = new RegExp(FOOTNOTE, 'm')
const DEFINED = /^[ \t>*+\-\d.)]*\[(?!\^)([^\]\n]+)\]:/gm
const REFERENCE = /\[([^[\]\n]+)\](?![:(])/g
const TAG = /<(\/?)([a-z][\w-]*)(?:\s[^<>]*)?(\/?)>/gi
const VOID_TAGS = new Set(['br', 'col', 'hr', 'img', 'input', 'source', 'track', 'wbr'])

/** Whether links are written as "[name]", with their targets elsewhere in the text. */
function usesDefinitions(markdown: string): boolean {
  const names = new Set([...markdown.matchAll(DEFINED)].map(([, name]) => name!.toLowerCase()))
  return names.size > 0 && markdown.matchAll(REFERENCE).some(([, name]) => names.has(name!.toLowerCase()))
}

/** In "\\[2pt]" a line of a formula ends. */
const OPENED_FORMULA = /(?<!\\)\\\[/g
const count = (text: string, part: string) => text.split(part).length - 1

/** How many blocks of markup, formulas and comments a line leaves open, less those that it closes. */
function openedBy(line: string): number {
  if (!/[<$\\-]/.test(line))
    return 0
  const text = line.replace(/(?<!`)(`+)[^`]+\1/g, '')
  let depth = count(text, '<!--') - count(text, '-->') + (text.match(OPENED_FORMULA)?.length ?? 0) - count(text, '\\]')
  for (const [, closing, name, isVoid] of text.matchAll(TAG)) {
    if (isMarkupTag(name!) && !VOID_TAGS.has(name!.toLowerCase()) && !isVoid)
      depth += closing ? -1 : 1
  }
  return depth
}

/**
 * Cuts a growing text where a block has surely ended, so that each block renders alone as it would in the whole.
 * In doubt two blocks stay one.
 */
export function splitStreamingMarkdown(markdown: string, isStreaming: boolean): SplitMarkdown {
  const blocks: StreamingMarkdownBlock[] = []
  let start = 0
  let fence: string | undefined
  let depth = 0
  let isFormula = false
  let isList = false
  let isAfterBlank = false
  let hasFootnotes = false

  function cut(end: number): void {
    const text = markdown.slice(start, end)
    if (!text.trim())
      return
    blocks.push({ id: `${start}:${end}`, markdown: text, start, end })
    start = end
    isList = false
    depth = 0
  }

  for (let at = 0; at < markdown.length;) {
    const next = markdown.indexOf('\n', at) + 1 || markdown.length
    const line = markdown.slice(at, next)
    const [, ticks, tildes] = FENCE.exec(line) ?? []
    const marker = ticks ?? tildes
    if (fence) {
      if (line.trim().startsWith(fence) && !line.trim().replaceAll(fence[0]!, '')) {
        fence = undefined
        if (!isList && depth <= 0 && next > at && line.endsWith('\n'))
          cut(next)
      }
    }
    else if (!line.trim()) {
      isAfterBlank = true
      at = next
      continue
    }
    else {
      const isContinued = /^[ \t]/.test(line) || (isList && LIST_ITEM.test(line))
      if ((isAfterBlank || (marker && !isList)) && !isContinued && depth <= 0 && !isFormula)
        cut(at)
      fence = marker
      if (!marker) {
        isList ||= LIST_ITEM.test(line)
        depth += openedBy(line)
        if (count(line, '$$') % 2 === 1)
          isFormula = !isFormula
        hasFootnotes ||= FOOTNOTE.test(line)
      }
      else if (LIST_ITEM.test(line)) {
        isList = true
      }
    }
    isAfterBlank = false
    at = next
  }
  // Footnotes are numbered and gathered over the whole text. Links find their targets at its end.
  if (hasFootnotes || (!isStreaming && usesDefinitions(markdown))) {
    blocks.length = 0
    start = 0
  }
  cut(markdown.length)
  const activeBlock = isStreaming ? blocks.pop() : undefined
  return {
    stableBlocks: blocks,
    activeBlock: activeBlock && { ...activeBlock, id: `${activeBlock.start}:${activeBlock.end}:active` },
  }
}

/** Cuts the same growing text again and again, and reads only what came since the last cut. */
export function createGrowingSplitter(): (markdown: string) => string[] {
  let read = ''
  let stable: string[] = []
  return (markdown) => {
    if (!markdown.startsWith(read)) {
      read = ''
      stable = []
    }
    const rest = markdown.slice(read.length)
    const { stableBlocks, activeBlock } = splitStreamingMarkdown(rest, true)
    // A footnote makes one block of the whole text.
    if (read && activeBlock?.start === 0 && FOOTNOTE_IN_TEXT.test(rest))
      return [markdown]
    stable = [...stable, ...stableBlocks.map(block => block.markdown)]
    read = markdown.slice(0, read.length + (stableBlocks.at(-1)?.end ?? 0))
    return activeBlock ? [...stable, activeBlock.markdown] : stable
  }
}
