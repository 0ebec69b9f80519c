import { changeLines } from './changeLines.ts'

/** Between the head of a table and its rows. */
const isDivider = (line: string): boolean => /^[\s|:-]+$/.test(line) && line.includes('|') && line.includes('-')
/** A table ends at an empty line and at what begins another block. */
const END = /^\s*(?:$|>|#{1,6}\s|(?:[-*+]|\d{1,9}[.)])\s)/
const PIPE = /(?<!\\)\|/g
const CODE = /(`+)(?!`).+?(?<!`)\1(?!`)/
/** A price is none. */
const FORMULA = /\$(?!\s)(?:[^$\\]|\\.)+(?<!\s)\$(?![\d$])|\\\(.+?\\\)/

const countCells = (row: string): number => row.trim().replace(/^\||(?<!\\)\|$/g, '').split(PIPE).length

/** Markdown begins a new cell at each "|", also within code and formulas, and drops the cells that are too many. Models do not know that. */
export function keepPipesInCells(markdown: string, hasFormulas: boolean): string {
  if (!markdown.includes('|'))
    return markdown
  const whole = new RegExp(hasFormulas ? `${CODE.source}|${FORMULA.source}` : CODE, 'g')
  let columns = 0
  return changeLines(markdown, (line, isFenced) => {
    if (isFenced || END.test(line))
      columns = 0
    else if (columns === 0 && isDivider(line))
      columns = countCells(line)
    else if (columns > 0 && countCells(line) > columns)
      return line.replace(whole, part => part.replace(PIPE, part.startsWith('`') ? String.raw`\|` : String.raw`\vert{}`))
    return line
  })
}
