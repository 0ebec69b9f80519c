const ROMAN = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 }

function toRoman(count: number): string {
  let rest = count
  return Object.entries(ROMAN).map(([numeral, value]) => {
    const times = Math.floor(rest / value)
    rest %= value
    return numeral.repeat(times)
  }).join('')
}

/** After "z" come "aa" and "bb". */
const toLetters = (count: number): string => String.fromCharCode(97 + (count - 1) % 26).repeat(Math.ceil(count / 26))

/** A number as Word's lists write it. Formats without letters or numerals of their own here are written in digits. */
export function toNumeral(count: number, format: string): string {
  if (format === 'none' || format === 'bullet')
    return ''
  if (format === 'decimalZero')
    return String(count).padStart(2, '0')
  // Beyond, Word has no numerals either.
  const numeral = count < 1 || count > 3999 ? '' : format.endsWith('Roman') ? toRoman(count) : /^(?:lower|upper)Letter$/.test(format) ? toLetters(count) : ''
  return (format.startsWith('upper') ? numeral.toUpperCase() : numeral) || String(count)
}
