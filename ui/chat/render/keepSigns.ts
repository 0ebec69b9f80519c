import { changeOutsideCode, FENCED } from './codeRanges.ts'
import { FIELD_NAME, JOINT, standInForField } from './standIns.ts'

/** What people read as text, and markdown as signs of its own. Fenced code is found, too, so that nothing in it is taken for such text. */
const TEXTS = new RegExp([
  FENCED.source,
  // Sums, which are no items of a list: "- 50 € paid" above "= 69 € to pay", but not above "=> so it is".
  String.raw`(?<!^[+-] .*\n)^(?:[+-] .*\n)*[+-] .*$(?=\n= ?[^=>\s])`,
  // A date that begins with the year: "2026. november 3-án", also in a list. Markdown takes the year for the number of an item.
  String.raw`(?=(?:19|20)\d\d\. [\p{Ll}\d])(?<=^[ \t>]*(?:(?:[-+*]|\d{1,3}[.)])[ \t]+)*)`,
  // A line to sign on.
  String.raw`^(?= {0,3}_{5,}[ \t]*$)`,
  // The dashes of a signature, and a line across the page, which would make a heading of the text right above.
  String.raw`^(?= {0,3}--[ \t]*$)(?<=^[ \t]*[^|\s][^|\n]+[^|\s][ \t]*\n)`,
  String.raw`^(?= {0,3}(---)[ \t]*$)(?<=^[ \t]*[^|\s][^|\n]{2,}[^|\s][ \t]*\n)`,
  // "\\server\files", of which markdown would drop a backslash.
  String.raw`(?<=(?<![\\\w]|\]\(<?)\\)(?=\\[\p{L}\p{N}][^\s\\]*\\[\p{L}\p{N}])`,
  // The brackets of "Ann Lee <ann@a.example>", without which mail programs take no list of addresses.
  String.raw`(?<=[\p{Lu}\p{Lo}][^\s<>]*(?<!:) <)(?=[\w.+-]+@[\w.-]+>)`,
].join('|'), 'gmu')

/** Shows the signs of letters, sums and forms as they were written. */
export function keepSigns(text: string): string {
  return text.replace(TEXTS, (all, fence?: string, line?: string) => fence ? all : all.replace(/^/gm, line ? '\n' : JOINT))
}

/** Fields of newsletters, and what is none. */
const FIELD = new RegExp([
  // Addresses.
  String.raw`(?::\/\/|www\.)\S+`,
  // Emphasised words, as in "|*a*|TOTAL|*b*|" and "**|ABC|**". None ends behind the opening sign of "*„*|FNAME|*, hallo“*".
  String.raw`(?<!\*)(\*\*|\*(?!\|))[^\s*][^*\n]*(?<![\s(„])(?<![\s*]["“»«‘])\1`,
  String.raw`(\*\|${FIELD_NAME}\|\*)`,
].join('|'), 'g')

/** Markdown takes the stars of such a field for emphasis, and its lines for the ends of cells. */
export function keepFields(text: string): string {
  if (!text.includes('*|'))
    return text
  return changeOutsideCode(text, part => part.replace(FIELD, (all, _stars?: string, field?: string) => field ? standInForField(field) : all))
}
