import type { Link, Root } from 'mdast'
import type { Processor } from 'unified'
import type { VFile } from 'vfile'
import { SKIP, visit } from 'unist-util-visit'
import { changeLines } from '../changeLines.ts'
import { isPatchLine } from '../patchLines.ts'

/** Markdown that would hide signs of what a person typed, often code without a fence. Lists, tables, code, links and bold text remain. */
const HIDING = [
  'htmlFlow',
  'htmlText',
  'codeIndented',
  'definition',
  'headingAtx',
  'setextUnderline',
  'thematicBreak',
  'characterEscape',
  'characterReference',
  'hardBreakEscape',
]

/** Reads a text as typed. */
export function promptSyntax(this: Processor): void {
  (this.data().micromarkExtensions ??= []).push({ disable: { null: HIDING } })
}

/** Lines whose indentation says to what they belong. */
const STRUCTURED = /^\s*(?:[*+>|-]|\d{1,9}[.)])(?:\s|$)/

/** Signs that no text holds stand for characters that the markdown parser would drop, until the text is HTML. */
const STAND_INS: Record<string, string> = { '\uFDD0': '$', '\uFDD1': ' ', '\uFDD2': '\t', '\uFDD3': '' }
export const DOLLAR = '\uFDD0'
/** Counts as a letter and is none. */
export const JOINT = '\uFDD3'
const standInFor = (spaces: string) => spaces.replaceAll(' ', '\uFDD1').replaceAll('\t', '\uFDD2')

export const resolveStandIns = (html: string): string => html.replace(/[\uFDD0-\uFDD3]/g, sign => STAND_INS[sign]!)

const PYTHON = /^>>>(?: |$)/
/** A quoted line of another depth. In a mail, lines with ">>>" stand beside such quotes. */
const QUOTE = /^>(?!>>(?: |$))/m

/** Keeps the spaces at both ends of each line outside code, and the signs of patches and Python examples, which markdown takes for those of lists and quotes. */
export function keepSpaces(prompt: string): string {
  const hasQuotes = QUOTE.test(prompt)
  let isPatch = false
  return changeLines(prompt, (line, isFenced) => {
    isPatch = !isFenced && isPatchLine(line, isPatch)
    const isCode = isPatch || (!hasQuotes && PYTHON.test(line))
    if (isFenced || !line.trim() || (!isCode && STRUCTURED.test(line)))
      return line
    return (isCode ? JOINT : '') + line.replace(/^[ \t]+|[ \t]+$/g, standInFor)
  })
}

/** Right behind a name, "[0](event)" calls what a list holds. Bare addresses have no position. */
function isCall(text: string, { url, position }: Link): boolean {
  return position !== undefined && /[\w\])]/.test(text[position.start.offset! - 1] ?? '') && !/[/:#]/.test(url)
}

/** Emphasis by one sign or by underscores is mostly code: `a*b*c`, `__init__`. */
export function promptStep() {
  return (tree: Root, file: VFile): void => visit(tree, (node, index, parent) => {
    if (node.type === 'link' && parent && index !== undefined && isCall(String(file.value), node)) {
      parent.children[index] = { type: 'text', value: String(file.value).slice(node.position!.start.offset, node.position!.end.offset) }
      return SKIP
    }
    // Items become paragraphs, which keep their line breaks.
    if (node.type === 'list' || node.type === 'listItem')
      node.spread = true
    if ((node.type !== 'emphasis' && node.type !== 'strong') || !parent || index === undefined)
      return
    const marker = String(file.value)[node.position!.start.offset!]!
    if (node.type === 'strong' && marker === '*')
      return
    const signs = { type: 'text' as const, value: marker.repeat(node.type === 'strong' ? 2 : 1) }
    parent.children.splice(index, 1, signs, ...node.children as typeof parent.children, { ...signs })
    return [SKIP, index + 1]
  })
}
