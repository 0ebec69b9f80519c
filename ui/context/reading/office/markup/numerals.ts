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

/** After "z" come "aa" and "ab", as in the columns of a spreadsheet. */
const toColumn = (count: number): string => count > 0 ? toColumn(Math.floor((count - 1) / 26)) + toLetters((count - 1) % 26 + 1) : ''

/** A number in a format of Word's lists, or in one of OpenDocument's ("Column"). Formats that are not named here are written in digits. */
export function toNumeral(count: number, format: string): string {
  if (format === 'none' || format === 'bullet')
    return ''
  // A list may begin at any number, and letters for a large one would have no end.
  if (count < 1 || count > 3999)
    return String(count)
  switch (format) {
    case 'decimalZero': return String(count).padStart(2, '0')
    case 'lowerLetter': return toLetters(count)
    case 'upperLetter': return toLetters(count).toUpperCase()
    case 'lowerColumn': return toColumn(count)
    case 'upperColumn': return toColumn(count).toUpperCase()
    case 'lowerRoman': return toRoman(count)
    case 'upperRoman': return toRoman(count).toUpperCase()
    default: return String(count)
  }
}
