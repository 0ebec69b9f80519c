/** A line across the text; then blanks, markup and signs, of which markdown is made and which everybody sets in another way. */
const SIGNS = /(^ {0,3}(?:[-*_][ \t]*){3,}$)|<!--[\s\S]*?-->|<\/?[a-z][a-z\d-]*(?:\s[^<>]*)?>|\s|(?![!?])\p{ASCII}(?<![a-z\d])/gimu

/** The text with a blank for each sign that is no letter, and one letter for a line. */
export const maskSigns = (text: string): string => text.replace(SIGNS, (sign: string, line?: string) => (line ? '—' : ' ').padEnd(sign.length))
export const withoutBlanks = (mask: string): string => mask.replaceAll(' ', '')
export const lettersOf = (text: string): string => withoutBlanks(maskSigns(text))
