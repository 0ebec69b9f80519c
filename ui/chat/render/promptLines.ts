import { JOINT, standInForBlanks } from './standIns.ts'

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
    return table ? `${table}\n` : JOINT + line.replace(/^[ \t]*|(?<![ \t])[ \t]+$/g, standInForBlanks)
  })
}
