import { changeLines } from './changeLines.ts'

/** Between the head of a table and its rows. */
const isDivider = (line: string): boolean => /^[\s|:-]+$/.test(line) && line.includes('|') && line.includes('-')
/** A table ends at an empty line and at what begins another block. */
const END = /^\s*(?:$|#{1,6}\s|(?:[-*+]|\d{1,9}[.)])\s)/
const QUOTE_MARKS = /^(?:\s*>)*/
const PIPE = /(?<!\\)\|/g
const CODE = /(`+)(?!`).+?(?<!`)\1(?!`)/
/** A price is no formula. */
const FORMULA = /\$\$.+?\$\$|\$(?!\s)(?:[^$\\]|\\.)+(?<!\s)\$(?![\d$])|\\\(.+?\\\)/

const countCells = (row: string): number => row.trim().replace(/^\||(?<!\\)\|$/g, '').split(PIPE).length

/** Markdown begins a new cell at each "|", also within code and formulas, and drops the cells that are too many. Models do not know that. */
export function keepPipesInCells(markdown: string, hasFormulas: boolean): string {
  if (!markdown.includes('|'))
    return markdown
  const whole = new RegExp(hasFormulas ? `${CODE.source}|${FORMULA.source}` : CODE, 'g')
  let columns = 0
  let quote = ''
  return changeLines(markdown, (line, isFenced, next = '') => {
    const marks = QUOTE_MARKS.exec(line)![0]
    if (isFenced || END.test(line.slice(marks.length)) || marks.trim() !== quote)
      columns = 0
    quote = marks.trim()
    const below = next.replace(QUOTE_MARKS, '')
    if (!isFenced && columns === 0 && isDivider(below))
      columns = countCells(below)
    return columns > 0 && countCells(line.slice(marks.length)) > columns
      ? line.replace(whole, part => part.replace(PIPE, part.startsWith('`') ? String.raw`\|` : String.raw`\vert{}`))
      : line
  })
}
