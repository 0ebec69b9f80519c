const RAISED: Record<string, string> = {
  ...Object.fromEntries(Array.from('⁰¹²³⁴⁵⁶⁷⁸⁹', (sign, digit) => [digit, sign])),
  'n': 'ⁿ',
  '+': '⁺',
  '-': '⁻',
  '−': '⁻',
  '–': '⁻',
  ')': '⁾',
}

/** The small cents of "9.99", which often stand above the line, too. */
export const areCents = (text: string, before = ''): boolean => /\d(?:[.,]\||\|[.,])(?:\d\d|[-–−]+)\s*$/.test(`${before}|${text}`)

/** Plain text for what stands above the line: "10²" would otherwise be read as "102". Words such as the "st" of "1st" stay as they are, and so do cents behind the text `before`. */
export function raise(text: string, before?: string): string {
  return /^(?:[\s\dn+\-−–.,/]|(?<=\d)\))*$/.test(text) && !areCents(text, before) ? text.replace(/[\dn+\-−–)]/g, sign => RAISED[sign]!) : text
}
