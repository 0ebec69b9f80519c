/**
 * Signs without weight, as part of an expression: accents, the vowel signs of Arabic and Hebrew, which are written seldom, the dot of Indian letters
 * for foreign sounds, what colours an emoji, and invisible signs such as soft hyphens. The vowel signs of other scripts are letters.
 */
export const WEIGHTLESS = '[\\u0300-\\u036F\\u0483-\\u0489\\u0591-\\u05BD\\u05BF\\u05C1\\u05C2\\u05C4\\u05C5\\u05C7\\u0610-\\u061A\\u064B-\\u065F\\u0670\\u06D6-\\u06ED\\u093C\\u09BC\\u0A3C\\u0ABC\\u0B3C\\u0CBC\\u1AB0-\\u1ACE\\u1DC0-\\u1DFF\\u20D0-\\u20F0\\uFE00-\\uFE0F\\uFE20-\\uFE2F\\u00AD\\u0640\\u200B-\\u200F]'
const ANY_WEIGHTLESS = new RegExp(WEIGHTLESS, 'g')
export const withoutWeightless = (text: string): string => text.replace(ANY_WEIGHTLESS, '')

/** Letters that Unicode does not take apart, or that other keyboards have, behind what they count as. */
const ALIKE = ['oø', 'lł', 'dđð', 'iı', 'σς', 'اٱ', 'هةہە', 'كک', 'يىی', 'ंँ']
const PLAIN = new Map(ALIKE.flatMap(([plain, ...others]) => others.map(other => [other, plain!])))
const ANY_ALIKE = new RegExp(`[${[...PLAIN.keys()].join('')}]`, 'gi')

/** Letters that many write as two: in Hindi the sound of "n" before another letter, in Malayalam those that end a syllable. */
export const PAIRS = Object.entries({ 'ं': /[ङञणनम]्/g, 'ൺ': /ണ്/g, 'ൻ': /ന്/g, 'ർ': /ര്/g, 'ൽ': /ല്/g, 'ൾ': /ള്/g, 'ൿ': /ക്/g })
export const joinPairs = (text: string): string => PAIRS.reduce((joined, [letter, pair]) => joined.replace(pair, letter), text)

/** Unicode has the digits of each script in a row, from 0 on. */
function valueOf(digit: string): string {
  let value = 0
  while (/\p{Nd}/u.test(String.fromCodePoint(digit.codePointAt(0)! - value - 1)))
    value++
  return String(value % 10)
}

export const inPlainDigits = (text: string): string => text.replace(/[\p{Nd}--\d]/gv, valueOf)

/** Writes what people type in several ways in one: "μῆνιν" and "μηνιν", "٤٥" and "45", "کریمی" and "كريمي", "हिन्दी" and "हिंदी", "ﾃｰﾌﾟ" and "テープ". */
export function inOneSpelling(text: string): string {
  const apart = text.replace(/[\uFB00-\uFF9F]+/g, signs => signs.normalize('NFKC')).normalize('NFD')
  // Japanese names have signs that choose one of the forms of a character.
  const plain = inPlainDigits(withoutWeightless(apart.replace(/[\u{E0100}-\u{E01EF}]/gu, '')).replace(ANY_ALIKE, letter => PLAIN.get(letter.toLowerCase()) ?? letter))
  return joinPairs(plain).normalize()
}
