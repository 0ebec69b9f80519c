import type { Root } from 'mdast'
import type { Processor } from 'unified'
import type { VFile } from 'vfile'
import { SKIP, visit } from 'unist-util-visit'

/** Markdown that would take signs from what a person typed. Tables, fenced code, addresses and bold words remain. */
const HIDING = [
  // Only the rows of a table still begin so: `keepLines` makes text of all other lines.
  'list',
  'blockQuote',
  'headingAtx',
  'thematicBreak',
  'definition',
  'htmlFlow',
  'htmlText',
  'autolink',
  'labelStartLink',
  'labelStartImage',
  'gfmFootnoteCall',
  'gfmPotentialFootnoteCall',
  'strikethrough',
  'characterEscape',
  'characterReference',
  'hardBreakEscape',
  'codeIndented',
]

/** Reads a text as typed. */
export function promptSyntax(this: Processor): void {
  (this.data().micromarkExtensions ??= []).push({ disable: { null: HIDING } })
}

/** Signs that no text holds stand for characters that the markdown parser would drop, until the text is HTML. */
const STAND_INS: Record<string, string> = { '\uFDD0': '$', '\uFDD1': ' ', '\uFDD2': '\t', '\uFDD3': '', '\uFEFF': '' }
export const DOLLAR = '\uFDD0'
/** Counts as a letter and is none. */
export const JOINT = '\uFDD3'
/** Counts as a blank: behind it, a word may become bold, and before it, an address ends. */
const EDGE = '\uFEFF'
const standInFor = (blanks: string) => EDGE + blanks.replaceAll(' ', '\uFDD1').replaceAll('\t', '\uFDD2') + EDGE

export const resolveStandIns = (html: string): string => html.replace(/[\uFDD0-\uFDD3\uFEFF]/g, sign => STAND_INS[sign]!)

/** Fenced code that has an end. It may begin behind the sign of an item. */
export const TYPED_CODE = /^([ \t]*(?:[-*+]|\d{1,9}[.)]))?([ \t]*(`{3,})[^`\n]*\n(?:[\s\S]*?\n)??[ \t]*\3`*[ \t]*$)/gm
/** The head of a table, the line below it, and its rows. */
const TABLE = /^([^|\n]*\|.*\r?\n[ \t:]*(?:\|[ \t|:]*-|-[ \t:-]*\|)[ \t|:-]*$(?:\r?\n[^|\n]*\|.*)*)/
const PARTS = new RegExp(String.raw`${TYPED_CODE.source}|${TABLE.source}|^[^\S\r\n]*\S.*$`, 'gm')

/** Puts a sign before each "```" that no line below can close, or the patterns would search the whole rest for its end. */
export function markUnclosedCode(prompt: string): string {
  let end = 0
  for (const { 0: line, index } of prompt.matchAll(/^[ \t]*`{3,}[ \t]*$/gm))
    end = index + line.length
  return prompt.slice(0, end) + prompt.slice(end).replaceAll('```', `${JOINT}\`\`\``)
}

/** Makes text of each line outside of fenced code and tables, with the blanks at both ends: no lists, quotes, headings or rules. */
export function keepLines(prompt: string): string {
  return prompt.replace(PARTS, (line: string, item = '', code?: string, _signs?: string, table?: string) => {
    // Code behind the sign of an item has lines as far in as its first one.
    if (code)
      return (item && `${JOINT}${item}\n${item.replace(/\S/g, ' ')}`) + code
    // Only an empty line ends a table.
    return table ? `${table}\n` : JOINT + line.replace(/^[ \t]*|(?<![ \t])[ \t]+$/g, standInFor)
  })
}

/** Gives bold words and code their signs back. What goes over a line end is neither, nor are signs such as those of `a*b*c` and `__init__`. */
export function promptStep() {
  return (tree: Root, file: VFile): void => visit(tree, (node, index, parent) => {
    if ((node.type !== 'emphasis' && node.type !== 'strong' && node.type !== 'inlineCode') || !parent || index === undefined)
      return
    const typed = String(file.value).slice(node.position!.start.offset, node.position!.end.offset)
    const isInLine = !typed.includes('\n')
    if (node.type === 'inlineCode') {
      const [signs] = /^`+/.exec(typed)!
      // In a table, "\|" in code is a "|".
      const shown = typed.includes(node.value) ? typed : signs + node.value + signs
      parent.children[index] = isInLine ? { ...node, value: shown } : { type: 'text', value: typed }
      return SKIP
    }
    const signs = { type: 'text' as const, value: typed[0]!.repeat(node.type === 'strong' ? 2 : 1) }
    node.children = [signs, ...node.children, { ...signs }]
    if (node.type === 'strong' && signs.value === '**' && isInLine)
      return
    parent.children.splice(index, 1, ...node.children as typeof parent.children)
    return [SKIP, index + 1]
  })
}
