/** What the package would write as a hat or a fraction, by the sign above a letter or the kind of a fraction. */
const COMMANDS: Record<string, string> = {
  'noBar': '\\genfrac{}{}{0pt}{}',
  '\u0303': '\\tilde',
  '\u0308': '\\ddot',
  '\u20DB': '\\dddot',
  '\u030C': '\\check',
  '\u0306': '\\breve',
  '\u0301': '\\acute',
  '\u0300': '\\grave',
  '\u0305': '\\overline',
  '\u203E': '\\overline',
}
const KINDS = Object.keys(COMMANDS)

/** The beginnings of such formulas, and of what stands below the accent or above the missing bar. */
const PARTS = /<m:accPr>\s*<m:chr\s+m:val=["'](.)["']|<m:type\s+m:val=["'](noBar)["']|<m:(?:e|num)\s*(\/?)>/g

/** Marks them by private signs, which the package hands on. It would also write a round bracket where a formula has none. */
export function markFormulas(markup: string): string {
  let kind = -1
  return markup.replace(/(<m:(?:beg|end)Chr\s+m:val=)(?:""|'')/g, '$1" "').replace(PARTS, (tag, accent, type, isEmpty) => {
    const mark = kind >= 0 && isEmpty === '' ? `<m:r><m:t>${String.fromCharCode(0xE000 + kind)}</m:t></m:r>` : ''
    kind = KINDS.indexOf(accent ?? type)
    return tag + mark
  })
}

/** Writes the commands that the marks stand for. */
export function nameFormulas(formula: string): string {
  return formula.replace(/\\(?:hat|frac)\{([\uE000-\uE009])/g, (_, mark: string) => `${COMMANDS[KINDS[mark.charCodeAt(0) - 0xE000]!]}{`)
}
