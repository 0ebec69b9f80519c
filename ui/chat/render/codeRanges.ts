import type { Nodes } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { visit } from 'unist-util-visit'

export interface Range { start: number, end: number }

/** Fenced code, also behind the sign of an item. Without an end, it takes the rest of the text. */
export const FENCED = /^[ \t]*(?:(?:[*+-]|\d{1,9}[.)])[ \t]+)?(```|~~~)[\s\S]*?(?:^[ \t]*\1|(?![\s\S]))/gm

const parser = unified().use(remarkParse).freeze()

const rangeOf = ({ position }: Nodes): Range => ({ start: position!.start.offset!, end: position!.end.offset! })

/** What has to stay as it is written: code, markup, and the targets of links. In the order of the text. */
export function findCodeRanges(markdown: string): Range[] {
  const ranges: Range[] = []
  visit(parser.parse(markdown), (node) => {
    if (node.type === 'code' || node.type === 'inlineCode' || node.type === 'html' || node.type === 'definition' || node.type === 'image')
      ranges.push(rangeOf(node))
    else if (node.type === 'link')
      ranges.push({ start: node.children.length > 0 ? rangeOf(node.children.at(-1)!).end : rangeOf(node).start, end: rangeOf(node).end })
  })
  return ranges.sort((a, b) => a.start - b.start)
}

/** Changes all that is not code, piece by piece. */
export function changeOutsideCode(markdown: string, change: (text: string) => string): string {
  let text = ''
  let at = 0
  for (const { start, end } of findCodeRanges(markdown)) {
    text += change(markdown.slice(at, start)) + markdown.slice(start, end)
    at = end
  }
  return text + change(markdown.slice(at))
}

const OPENING = /^<(!--|\?|!\[CDATA\[)/
const CLOSING: Record<string, string> = { '!--': '-->', '?': '?>', '![CDATA[': ']]>' }

/** A comment that is never closed would hide the rest of the text: its beginning becomes text. */
export function showUnclosedComments(markdown: string): string {
  let text = markdown
  for (let at = 0; /<[!?]/.test(text.slice(at));) {
    const unclosed = parser.parse(text).children.find((node) => {
      const opening = node.type === 'html' && node.position!.start.offset! >= at && OPENING.exec(node.value)?.[1]
      return opening && !(node.value as string).includes(CLOSING[opening]!)
    })
    if (!unclosed)
      break
    const { start } = rangeOf(unclosed)
    text = `${text.slice(0, start)}\\${text.slice(start)}`
    at = start + 2
  }
  return text
}
