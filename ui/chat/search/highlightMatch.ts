import { isCodeCollapsed, setCodeCollapsed } from '../render/renderedMarkdownActions.ts'
import { findMatches } from './searchPattern.ts'

export const HIGHLIGHT = 'mark[data-chat-search]'
/** Texts that the page adds to a message. Of a formula only the source belongs to the message. */
const ADDED = '.sr-only, .vorn-code-collapsed-bar, .shiki-pre-topbar, .katex-html, .katex semantics > :not(annotation)'
/** Formulas and drawings are marked as a whole: a formula's source is hidden, and a drawing would lose the words in a mark. */
const DRAWN = '.katex, svg'
const SPACE_ABOVE = 60
const EDGE = 10

/** Takes the highlight out of an element; the text is as it was. */
export function removeHighlight(element: Element | null | undefined): void {
  for (const mark of element?.querySelectorAll(HIGHLIGHT) ?? []) {
    const parent = mark.parentNode
    mark.replaceWith(...mark.childNodes)
    parent?.normalize()
  }
}

function textNodesOf(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) {
    if (!walker.currentNode.parentElement?.closest(ADDED))
      nodes.push(walker.currentNode as Text)
  }
  return nodes
}

/** Each piece of the match gets its own mark, so that links, bold words and coloured code stay what they are. Answers the first. */
function mark(element: Element, { start, end }: { start: number, end: number }): HTMLElement {
  const marks: HTMLElement[] = []
  let position = 0
  for (const node of textNodesOf(element)) {
    const [from, to] = [Math.max(start - position, 0), Math.min(end - position, node.length)]
    position += node.length
    if (from >= to)
      continue
    const piece = from > 0 ? node.splitText(from) : node
    if (to - from < piece.length)
      piece.splitText(to - from)
    const highlight = document.createElement('mark')
    highlight.dataset.chatSearch = '1'
    const shown = piece.parentElement?.closest(DRAWN) ?? piece
    highlight.className = `rounded-sm bg-primary/25 text-inherit ${shown.nodeName === 'svg' ? 'block' : ''}`
    shown.replaceWith(highlight)
    highlight.append(shown)
    marks.push(highlight)
  }
  return marks[0]!
}

/** The blocks of a rendered message that are searched, each with its text. */
function blocksOf(message: Element): [block: Element, text: string][] {
  const blocks = [...message.querySelectorAll('.prose')].filter(block => !block.closest('.reasoning-prose'))
  return (blocks.length > 0 ? blocks : [message]).map(block => [block, textNodesOf(block).map(({ data }) => data).join('')])
}

export const drawnTexts = (message: Element): string[] => blocksOf(message).map(([, text]) => text)

/** Marks the n-th match in a rendered message and answers its element; nothing when the message has fewer. */
export function highlightMatch(message: Element, pattern: RegExp, occurrence: number): HTMLElement | undefined {
  removeHighlight(message)
  let before = 0
  for (const [block, text] of blocksOf(message)) {
    const matches = findMatches(text, pattern)
    const match = matches[occurrence - before]
    if (match)
      return mark(block, match)
    before += matches.length
  }
  return undefined
}

/** Opens whatever the match is folded away in. */
export function revealHighlight(highlight: HTMLElement): void {
  const code = highlight.closest<HTMLElement>('.vorn-code-container > pre')
  if (code && isCodeCollapsed(code))
    setCodeCollapsed(code, false)
  for (let details = highlight.closest('details:not([open])'); details; details = details.parentElement!.closest('details:not([open])'))
    details.setAttribute('open', '')
  highlight.dispatchEvent(new Event('beforematch', { bubbles: true }))
}

export function scrollHighlightIntoView(highlight: HTMLElement, container: HTMLElement | null = highlight.closest('.overflow-y-thin')): void {
  if (!container)
    return highlight.scrollIntoView({ block: 'center' })
  const [shown, list] = [highlight.getBoundingClientRect(), container.getBoundingClientRect()]
  if (shown.top < list.top + EDGE || shown.bottom > list.bottom - EDGE)
    container.scrollTop = Math.max(0, container.scrollTop + shown.top - list.top - SPACE_ABOVE)
}
