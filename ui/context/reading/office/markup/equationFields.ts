/** A word with its reading above: "EQ \o\ad(\s\up 9(やまだ),山田)". */
const READING = /\\o\s*\\a[cdlr]\s*\(\s*\\s\s*\\up\s*\d+\s*\(([^()]+)\)\s*[,;]([^()]+)\)/i
/** A sign and what stands within: "EQ \o\ac(○,印)". */
const ENCLOSED = /\\o\s*\\ac\s*\(\s*([○◯□△◇])\s*[,;]([^()]+)\)/i

/** "①" by "1", "㊞" by "印". */
const CIRCLED = new Map([[0x2460, 0x24EA], [0x3244, 0x32FE]].flatMap(([first, last]) =>
  Array.from({ length: last! - first! + 1 }, (_, index) => String.fromCharCode(first! + index)).map(sign => [sign.normalize('NFKC'), sign])))

/** What Word shows for an equation field with Japanese text. Such fields hold no result. */
export function showEquation(instruction: string): string {
  const [, reading, word] = READING.exec(instruction) ?? []
  if (word)
    return `${word.trim()}(${reading!.trim()})`
  const [, frame, text = ''] = ENCLOSED.exec(instruction) ?? []
  const enclosed = text.trim()
  return (/[○◯]/.test(frame ?? '') && CIRCLED.get(enclosed)) || (enclosed && `(${enclosed})`)
}

/** Fields without a result. */
const FIELDS = /<w:fldChar\s[^<>]*["']begin["'](?:(?!<w:fldChar)[\s\S])*?(?=<w:fldChar\s[^<>]*["']end["'])/g

/** Writes before each equation field what Word shows for it. */
export function nameEquations(markup: string): string {
  if (!/<w:instrText(?:\s[^<>]*)?>\s*eq\s/i.test(markup))
    return markup
  return markup.replace(FIELDS, (field) => {
    const instruction = Array.from(field.matchAll(/<w:instrText(?:\s[^<>]*)?>([^<]*)/g), ([, text]) => text).join('')
    const shown = /^\s*eq\s/i.test(instruction) && showEquation(instruction)
    return shown ? `<w:t>${shown}</w:t>${field}` : field
  })
}
