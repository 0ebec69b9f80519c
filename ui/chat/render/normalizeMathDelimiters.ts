const FENCE = / {0,3}(`{3,}|~{3,})/y
const TICKS = /`+/y

/** End of the fenced code that begins at this line start, or undefined. */
function endOfFence(text: string, at: number): number | undefined {
  FENCE.lastIndex = at
  const marker = FENCE.exec(text)?.[1]
  if (!marker)
    return
  const close = new RegExp(`^ {0,3}${marker[0]}{${marker.length},}[^\\S\\n]*$`, 'gm')
  close.lastIndex = (text.indexOf('\n', at) + 1) || text.length
  return close.test(text) ? close.lastIndex : text.length
}

function endOfInlineCode(text: string, at: number): number | undefined {
  TICKS.lastIndex = at
  const ticks = TICKS.exec(text)![0]
  const close = text.indexOf(ticks, at + ticks.length)
  return close < 0 ? undefined : close + ticks.length
}

const PAIRS = [['\\[', '\\]'], ['$$', '$$'], ['\\(', '\\)']] as const

/** Writes a formula as lines of its own that stay in the list item or quote where it stood. */
function buildDisplay(formula: string, lineBefore: string, hasTextBehind: boolean): string {
  const container = /^(?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t])*/.exec(lineBefore)![0]
  const prefix = container.replace(/[^\s>]/g, ' ')
  const text = formula.replace(prefix.includes('>') ? /\n[ \t]*>?[ \t]*/g : /\n[ \t]*/g, '\n').trim()
  const lines = ['$$', ...text.split('\n'), '$$']
  if (lineBefore !== container)
    lines.unshift('')
  if (hasTextBehind)
    lines.push('')
  return lines.join(`\n${prefix}`)
}

/**
 * Brings the ways in which models write formulas to the two that are read: `$…$` and `$$` on lines of their own.
 * With `isDollarText` a dollar sign is money and opens none.
 */
export function normalizeMathDelimiters(markdown: string, isDollarText = false): string {
  if (!/\\[[(]|\$/.test(markdown))
    return markdown
  let result = ''
  let at = 0
  // A closing mark that is missing once is missing for all that follows.
  const missing = new Set<string>()
  while (at < markdown.length) {
    const character = markdown[at]!
    const isLineStart = at === 0 || markdown[at - 1] === '\n'
    const codeEnd = (isLineStart ? endOfFence(markdown, at) : undefined) ?? (character === '`' ? endOfInlineCode(markdown, at) : undefined)
    if (codeEnd) {
      result += markdown.slice(at, codeEnd)
      at = codeEnd
      continue
    }
    if (isDollarText && (character === '$' || markdown.startsWith('\\$', at))) {
      result += '\\$'
      at += character === '$' ? 1 : 2
      continue
    }
    const pair = PAIRS.find(([open]) => markdown.startsWith(open, at) && !missing.has(open))
    const close = pair ? markdown.indexOf(pair[1], at + 2) : -1
    if (pair && close < 0)
      missing.add(pair[0])
    if (!pair || close < 0) {
      result += character
      at++
      continue
    }
    const formula = markdown.slice(at + 2, close)
    at = close + 2
    const lineBefore = result.slice(result.lastIndexOf('\n') + 1)
    // A row of a table has no lines to give.
    if (pair[0] === '\\(' || lineBefore.trimStart().startsWith('|')) {
      result += `$${formula}$`
      continue
    }
    result += buildDisplay(formula, lineBefore, at < markdown.length && markdown[at] !== '\n')
  }
  return result
}
