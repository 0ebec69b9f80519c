import { showEquation } from '../markup/equationFields.ts'
import { signAt } from '../markup/symbolFonts.ts'
import { PAGE_COUNT, PAGE_NUMBER } from '../pageHeaders.ts'
import { strike, STRUCK } from '../struckText.ts'

/** What Word keeps of a sign that was chosen from its table. The field mostly shows no text. */
const SYMBOL_FIELD = /^[^}]*?\bSYMBOL (\d+) [^}]*?\\\\f "([^"]+)"/
/** The number of the page, or with "num" how many there are. */
const PAGE_FIELD = /^(?:[{\s]|\\[a-z]+-?\d*)*(num)?pages?\b/i
/** A box to tick or a list to choose from. */
const FORM_FIELD = /^[^}]*?\bFORM(?:CHECKBOX|DROPDOWN)\b/
/** In Japanese texts, a word with its reading or a sign in a circle. */
const EQUATION_FIELD = /^(?:[{\s]|\\[a-z]+-?\d*)*eq\s/i

/** The part of a field that holds the field's name, which may stand behind words for its look. */
const beginningOf = (field: string) => field.slice(0, 300)

export const isEquation = (field: string): boolean => EQUATION_FIELD.test(beginningOf(field))

/** What an equation field shows, by the text of its instruction. Where a part is crossed out, all is. */
export function showEquationField(instruction: string): string {
  const shown = showEquation(instruction.replaceAll(STRUCK, ''))
  return instruction.includes(STRUCK) ? strike(shown) : shown
}

/**
 * What stands in place of a field whose result the file does not hold, or before the number of pages.
 * `field` is the file from the field's instruction on, and `read` reads a text from there.
 */
export function showField(field: string, isInHeader: boolean, read: (written: string) => string): string | undefined {
  const beginning = beginningOf(field)
  const form = FORM_FIELD.test(beginning) && field.split('\\fldrslt')[0]
  if (form)
    return answerOf(form, read)
  const page = isInHeader && PAGE_FIELD.exec(beginning)
  if (page)
    return page[1] ? PAGE_COUNT : PAGE_NUMBER
  const [, place, font] = SYMBOL_FIELD.exec(beginning) ?? []
  return font && signAt(font, Number(place))
}

/** A box as it is ticked, or the chosen entry of a list. Some programs do not store the answer. With the result 25 the default counts. */
function answerOf(form: string, read: (written: string) => string): string {
  const [, result = 0] = /\\ffres((?!25)\d+)/.exec(form) ?? /\\ffdefres(\d+)/.exec(form) ?? []
  if (/\\fftype1/.test(form))
    return Number(result) ? '☒' : '☐'
  const choices = Array.from(form.matchAll(/\\ffl ([^{}]*)/g), ([, choice]) => choice!)
  return read(choices[Number(result)] ?? '')
}
