const ACCENTS: Record<string, string> = {
  '`': '\u0300',
  '´': '\u0301',
  'ˆ': '\u0302',
  '˜': '\u0303',
  '¯': '\u0304',
  '˘': '\u0306',
  '˙': '\u0307',
  '¨': '\u0308',
  '˚': '\u030A',
  '˝': '\u030B',
  'ˇ': '\u030C',
  '¸': '\u0327',
  '˛': '\u0328',
}

/** "´" may be meant as an apostrophe ("it´s"), "`" begins a quote, "ˆ" is a power in code, and "˜" begins the name of a home folder. */
const ACCENTED = /([¨˚ˇ˘˝¸¯˙˛]|´(?!(?:s|m|re|ll)(?![\p{L}´]))|(?<=\p{L})`|(?<=\p{L}{2})[ˆ˜]|(?<=\p{L})[ˆ˜](?=\p{L}{2}))(\p{L})/gu
/** Large letters have the cedilla behind them, then often a gap: "C¸ etin". */
const CEDILLA = /([CST])¸ ?(?=\p{Ll})/gu

/** The stroke of "≠" stands before its sign. That of "∉" is a slash. */
const STRUCK = /(?:\u0338|\/(?=\s*∈))(\s*)(\S)/gu
/** The reader has no blank before the stroke of "Ł". */
const MISSING_BLANK = /(?<=[\p{Ll}\p{Po}])(?=\u0335L)/gu

/** Signs such as "≠" are two in the fonts of TeX, whoever wrote the file. Elsewhere a stroke stands behind its sign. */
export function joinStrokes(text: string): string {
  return text.replace(STRUCK, (both, blanks: string, sign: string) => {
    const joined = `${sign}\u0338`.normalize()
    return joined.length === 1 ? blanks + joined : both
  })
}

/** In the usual fonts of TeX accents are signs of their own: "Schr¨odinger", "na¨ıve". */
export function joinAccents(text: string): string {
  const struck = text.replace(MISSING_BLANK, ' ').replaceAll('\u0335l', 'ł').replaceAll('\u0335L', 'Ł').replaceAll('\u0335', '')
  return struck.replace(CEDILLA, (_, letter: string) => `${letter}\u0327`.normalize()).replace(ACCENTED, (both, accent: string, letter: string) => {
    const joined = `${letter === 'ı' ? 'i' : letter}${ACCENTS[accent]}`.normalize()
    return joined.length === 1 ? joined : both
  })
}
