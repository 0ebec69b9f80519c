import type { CellObject } from '@e965/xlsx'
import { SSF } from '@e965/xlsx'
import { writeOtherCalendar } from './otherCalendars.ts'

/** Nothing where the package does not know the format. */
function write(value: number, format: string, date1904?: boolean): string {
  try {
    return SSF.format(format, value, { date1904 })
  }
  catch {
    return ''
  }
}

const digitsOf = (text: string) => text.replace(/\D/g, '')

const DAY_AND_MONTH = /(?<![d\\])(d{1,2})(?:\\?[/. -])+(m{1,2})(?!m)(?:(?:\\?[/. -])+(?=y)|\\?[./])?/gi

/** Alone in a cell, the package does not know it as a date. */
const WEEKDAY = /^(?:\[[^\]]*\])?aaa/

/** Models read "04/03/2026" as April 3: where the day comes first, points say so. The package wants a "\" before each point, but not before parts of a second. */
function clearDateFormat(format: string): string {
  // Excel shows this format as the reader's computer is set.
  if (format === 'm/d/yy h:mm')
    return 'yyyy-mm-dd hh:mm'
  return format
    .replace(DAY_AND_MONTH, '$1\\.$2\\.')
    // "/" stands for the sign that a language has in its dates. Before a blank and the name of a month that is a point: "4. March".
    .replace(/(?<=d|mmm)\/(?=(?:\\? )+(?:mmm|y))/gi, '\\.')
    // The package takes a Japanese era, whose years it does not count, and weekdays for words.
    .replace(/(?:(?<!\\)g+|(?:\\[中華民國国令和平成昭])+(?:\\? )*)(?=e)/g, '')
    .replace(/(?<!\\)a{3,4}/g, days => 'd'.repeat(days.length))
    .replace(/(?<![\\_*])\.(?!0)/g, '\\.')
}

function dateText(text: string, value: number, format: string, date1904?: boolean): string {
  // A "\" before each sign says the same as quotes around all.
  const given = format.replace(/\\.|"([^"]*)"/g, (sign, quoted?: string) => quoted?.replace(/[\s\S]/g, '\\$&') ?? sign)
  const clear = writeOtherCalendar(clearDateFormat(given), value, date1904)
  const shown = clear === given ? text : write(value, clear, date1904)
  // The package writes no time below zero. "[h]:mm;;" hides such times on purpose.
  const isLost = value < 0 && !shown && /[hs]/i.test(clear) && !/y|^[^;]*;(?:;|$)/i.test(clear)
  return isLost ? write(-value, clear, date1904).replace(/\+?(?=\d)/, '-') : shown
}

/** Whether the format has a way of its own to write numbers below zero, such as `[<0]"loss "0`: Excel adds no sign there. */
function hasLossFormat(value: number, format: string) {
  return format.matchAll(/\[<(?:0|=?(-[\d.]+))\]/g).some(([, limit]) => value <= Number(limit ?? 0))
}

/** Whether a colour alone says that the number is below zero. Where a format has conditions, the package forgets the sign. */
function hasLostSign(text: string, value: number, format: string): boolean {
  return value < 0 && /[1-9]/.test(text) && !/[-−(▼↓]/.test(text)
    && ((/\[[<>=]/.test(format) && !hasLossFormat(value, format)) || (/\[(?:red|color)/i.test(format) && write(value, format) === write(-value, format)))
}

/** The number that somebody has typed, where the text shows only a part of it. A number with more decimals is a result, which its author has rounded. */
function hiddenNumber(text: string, value: number): string | undefined {
  const typed = String(Number(value.toFixed(5)))
  const digits = digitsOf(typed.replace(/e.*/, '')).replace(/^0+|0+$/g, '')
  return typed === String(Number(value.toPrecision(15))) && /\d/.test(text) && !digitsOf(text).includes(digits) ? typed : undefined
}

/** Excel rounds a number as it reads, half of 12.35 to 6.18. For this machine 6.175 is a little less. */
function roundAsRead(text: string, value: number, format: string): string {
  const read = Number(value.toPrecision(15))
  // A number that a condition names, as in `[=5]"all"`, would miss it.
  const canRound = /50*$/.test(String(read)) && !format.includes('?/') && !format.includes(`${read}]`)
  const rounded = canRound ? write(read * (1 + 4 * Number.EPSILON), format) : ''
  // Of 15 digits, as the number of a phone has, the last one would change.
  return rounded && digitsOf(rounded).length < 15 ? rounded : text
}

const isEnglish = new Intl.NumberFormat().format(12_345.5) === '12,345.5'

/** In most languages "1,250" is 1.25, but the package writes all numbers in the English way. The texts of OpenDocument are written as their author's language has it: there a comma may begin the decimals, as one in quotes does. */
function clearNumber(text: string, value: number, format: string): string {
  const rounded = roundAsRead(text, value, format)
  const clear = !isEnglish && /[#0],[#0]/.test(format) ? rounded.replace(/(?<=\d),(?=\d{3}(?!\d))/g, '\u202F') : rounded
  return clear !== text && text.trim() === write(value, format).trim() ? clear : text
}

/** "0.0," with a point that stands for itself shows thousands, whose last digit is behind the point. "!" says the same as "\". */
const OWN_POINT = /[0#](?:[!\\]\.|"\.")(0+)(,*)/g

function numberText(text: string, value: number, format: string, isResult: boolean): string {
  // Behind "General" the package stops to read, unless a colour stands before it.
  const coloured = format.replace(/(?<=^|;)(?=General *[\\"])/gi, '[Black]')
  if (coloured !== format)
    return numberText(write(value, coloured), value, coloured, isResult).replace(/-(?=-\d)/, '')
  // The package takes a language for a currency.
  if (format.includes('[$-')) {
    const plain = format.replace(/\[\$-[^\]]*\]/g, '')
    return numberText(write(value, plain), value, plain, isResult)
  }
  // The package takes a slash behind a digit for a fraction, also one that stands for itself.
  const marked = format.replace(/\\.|"[^"]*"/g, sign => /^(?:\\\/|"\/")$/.test(sign) ? '\\\uE000' : sign)
  if (marked !== format)
    return numberText(write(value, marked), value, marked, isResult).replaceAll('\uE000', '/')
  // The package counts a comma behind such a point as one more digit. Without the point it divides as it should.
  const withoutPoint = format.replace(OWN_POINT, (digits, decimals: string, commas: string) =>
    commas ? `0${decimals}${commas}${'\\\uE001'.repeat(decimals.length)}` : digits.replace('!', '\\'))
  if (withoutPoint !== format) {
    return numberText(write(value, withoutPoint), value, withoutPoint, isResult)
      .replace(/(\d+)(\uE001+)/, (_, digits: string, { length }: string) => `${digits.slice(0, -length)}.${digits.slice(-length)}`)
  }
  // A narrow column shows bar codes and account numbers as "4.00638E+12".
  if (['General', 'GENERAL', '@'].includes(format))
    return String(Number.isSafeInteger(value) ? value : Number(value.toPrecision(15)))
  const typed = isResult ? undefined : hiddenNumber(text, value)
  return `${hasLostSign(text, value, format) ? '-' : ''}${clearNumber(text, value, format)}${typed ? ` [${typed}]` : ''}`
}

/** The package shows `w` as it is. The value alone it would write by the format of the cell, and any text in a date cell as "1900-01-00". */
export const setText = (cell: CellObject, text: string): CellObject => Object.assign(cell, { t: 's', v: text, w: text })

/** Writes into a cell what a person sees there, and what its format hides of a date or a number. What a program has written nobody may have calculated yet, and "#N/A" counts as nothing. */
export function showWhole(cell: CellObject, date1904?: boolean): void {
  const { t: type, f: formula, F: formulaRange, z: format, w: text = '' } = cell
  if (type === 'n' && typeof format === 'string') {
    const value = Number(cell.v)
    const whole = SSF.is_date(format) || WEEKDAY.test(format)
      ? dateText(text, value, format, date1904)
      : numberText(text, value, format, Boolean(formula ?? formulaRange))
    // Of OpenDocument formats the package may know only a part: then the text says more than the format.
    if (whole && whole !== text && digitsOf(write(value, format, date1904)) === digitsOf(text))
      cell.w = whole
  }
  else if (type === 'z' && formula) {
    // In OpenDocument `w` is empty where the result is an empty text.
    setText(cell, cell.w ?? `=${formula}`)
  }
  else if (type === 'e') {
    setText(cell, text)
  }
}
