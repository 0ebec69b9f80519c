/** What stands for characters that the markdown parser would drop or read as its own, until the text is HTML. Unicode keeps these signs free, so no text holds them. */
const STAND_INS: Record<string, string> = { '\uFDD0': '$', '\uFDD1': ' ', '\uFDD2': '\t', '\uFDD3': '', '\uFDD4': '*', '\uFDD5': '|', '\uFEFF': '' }
export const DOLLAR = '\uFDD0'
/** Counts as a letter in markdown, but is not shown. */
export const JOINT = '\uFDD3'
/** Counts as a blank: behind it, a word may become bold, and before it, an address ends. */
export const EDGE = '\uFEFF'

/** Keeps blanks at the end of a line as they are. */
export const standInForBlanks = (blanks: string): string => EDGE + blanks.replaceAll(' ', '\uFDD1').replaceAll('\t', '\uFDD2') + EDGE

/** What newsletter programs fill in, without its stars: "FNAME" of "*|FNAME|*", "IF:CITY". */
export const FIELD_NAME = String.raw`[A-Z]{2}[A-Z\d_:][^|*\n]*`

/** Keeps "*|FNAME|*" as it is, also in a formula or cell. */
export const standInForField = (field: string): string => field.replaceAll('*', '\uFDD4').replaceAll('|', '\uFDD5')

export const resolveStandIns = (html: string): string => html.replace(/[\uFDD0-\uFDD5\uFEFF]/g, sign => STAND_INS[sign]!)
