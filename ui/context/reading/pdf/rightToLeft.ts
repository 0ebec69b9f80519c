import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { heightOf, isLevel, leftOf, sizeOf } from './textPlaces.ts'

// In sizes of a letter.
/** A narrower gap lies within a word. */
const SMALLEST_GAP = 1 / 7
/** A wider one parts cells. */
const WIDEST_GAP = 2
/** Neighbouring letters may overlap. */
const OVERLAP = 0.1

/** A single letter with its vowel signs. */
const LETTER = /^\p{M}*\p{L}\p{M}*$/u
/** Each form of an Arabic letter has a sign of its own, which no search finds. */
const FORMS = /[\uFB50-\uFBFF\uFE80-\uFEFC]/g

export const isLeftward = ({ dir }: TextItem): boolean => dir === 'rtl'
const rightOf = (text: TextItem): number => leftOf(text) + text.width
const lettersIn = (texts: readonly TextItem[]): number => texts.reduce((sum, { str }) => sum + (str.match(/\p{L}/gu)?.length ?? 0), 0)
const areOnLine = (a: TextItem, b: TextItem): boolean => isLevel(a) && isLevel(b) && Math.abs(heightOf(a) - heightOf(b)) < sizeOf(a) / 2

function linesOf(texts: readonly TextItem[]): TextItem[][] {
  const lines: TextItem[][] = [[]]
  for (const text of texts) {
    lines.at(-1)!.push(text)
    if (text.hasEOL)
      lines.push([])
  }
  return lines
}

/** Whether both are parts of a word, or words, in the script of Urdu, which go down to their line. */
export function areSteps(text: TextItem, before: TextItem): boolean {
  const size = sizeOf(before)
  return isLeftward(text) && isLeftward(before) && isLevel(text) && isLevel(before)
    && Math.abs(leftOf(text) - rightOf(before)) < size / 2 && Math.abs(heightOf(text) - heightOf(before)) < 1.5 * size
}

function isNextTo(text: TextItem, before: TextItem): boolean {
  const size = sizeOf(before)
  const follows = areOnLine(before, text) && rightOf(text) > leftOf(before) + OVERLAP * size && leftOf(text) - rightOf(before) < WIDEST_GAP * size
  return follows || areSteps(text, before)
}

/** Texts that follow each other to the right. The blanks of the reader have wrong widths. An empty text ends a line, and has the place of the next one. */
function phrasesOf(line: readonly TextItem[]): TextItem[][] {
  const phrases: TextItem[][] = []
  let word: TextItem | undefined
  /** The blanks since the last word. */
  let blanks: TextItem[] = []
  for (const text of line) {
    if (text.str && !text.str.trim()) {
      blanks.push(text)
      continue
    }
    if (word && text.str && isNextTo(text, word))
      phrases.at(-1)!.push(...blanks, text)
    else
      phrases.push(...blanks.map(blank => [blank]), [text])
    blanks = []
    word = text.str ? text : undefined
  }
  return [...phrases, ...blanks.map(blank => [blank])]
}

const BRACKETS = '()[]{}<>«»'
const mirror = (sign: string) => BRACKETS[BRACKETS.indexOf(sign) ^ 1] ?? sign
export const mirrorBrackets = (text: string): string => Array.from(text, mirror).join('')
const turnSigns = (signs: readonly string[]) => signs.map(mirror).reverse().join('')

/** Signs that go to the other end of a number, or of Latin words. */
const ENDS = ' .,:;،؛!?–—"\''
const ARABIC_ENDS = `${ENDS}%٪$€£`

/** ".12-" is drawn for "-12.", as behind "ב", and "972+" for "+972". But "-12" may be a negative number. */
function turnEnds(part: string, ends: string): string {
  const signs = Array.from(part)
  const isInner = (sign: string) => !ends.includes(sign)
  const start = signs.findIndex(isInner)
  if (start < 0)
    return turnSigns(signs)
  const end = Math.max(start, signs.findLastIndex((sign, index) => isInner(sign) && (!'-+'.includes(sign) || index < signs.length - 1)) + 1)
  return turnSigns(signs.slice(end)) + signs.slice(start, end).join('') + turnSigns(signs.slice(0, start))
}

/** What parts numbers: blanks, but none within a phone number that is set to go right, as "+966 11 234 5678". */
const GAPS = /((?<!\S)\+\d[\d\s-]*\d|\s+|(?<=\d)–(?=\d))/
/** Behind Arabic letters "2020-2024" is drawn as "2024-2020". */
const ARABIC_GAPS = /((?<!\S)\+\d[\d\s-]*\d|\s+|(?<=\p{Nd})[-–](?=\p{Nd}))/u
/** "50%" and "$9" as they are drawn behind Arabic letters, or digits that are Arabic themselves. */
const ARABIC_NUMBER = /[%٪]\d|\d[$€£]|[\u0660-\u0669]/

/** "17 496", whose blank must not break, is drawn as it is. But "350 500" may as well be two numbers, or be drawn for "500 350". */
const AMOUNT = /^\D*[1-9](?:\d?(?:\s\d{3})+|\d\d\s(?:0\d\d|\d{3}(?=[.,]\d)))(?:[.,]\d+)?\D*$/
/** What parts an amount from the signs around it, as in "= 17 496". */
const AMOUNT_GAPS = /((?<!\d)\s+|\s+(?!\d))/

/** Brackets whose other halves stand in a Hebrew or Arabic text, and what lies between them. */
const UNPAIRED = /(?:\([^()]*\)|[^()])+|[()]/g

/** What stands between Hebrew or Arabic texts. "03 1234567" is drawn as "1234567 03", but "Windows 11 (64-bit)" as it is. */
function turnBetween(text: string, isArabic: boolean): string {
  const ends = isArabic ? ARABIC_ENDS : ENDS
  const gaps = AMOUNT.test(text) ? AMOUNT_GAPS : isArabic ? ARABIC_GAPS : GAPS
  if (!/\p{L}/u.test(text))
    return text.split(gaps).map(part => turnEnds(part, `${ends}/${BRACKETS}`)).reverse().join('')
  const hasPairs = text.split(/[([{<«]/).length === text.split(/[)\]}>»]/).length
  return hasPairs ? turnEnds(text, ends) : text.match(UNPAIRED)!.map(part => turnEnds(part, ends + BRACKETS)).reverse().join('')
}

/** Browsers write lines from their left end. Writes such texts as one, from the right. */
function turn(texts: readonly TextItem[]): TextItem {
  const [first, last] = [texts[0]!, texts.at(-1)!]
  const isArabic = texts.some(({ str }) => /\p{Script=Arabic}/u.test(str))
  const groups: { str: string, isLeftward: boolean }[] = []
  for (const text of texts) {
    const group = groups.at(-1)
    if (group && !group.isLeftward && !isLeftward(text))
      group.str += text.str
    else
      groups.push({ str: text.str, isLeftward: isLeftward(text) })
  }
  // No letter stands before a number that begins the line.
  const isBehindArabic = (str: string, index: number) => isArabic && (index > 0 || ARABIC_NUMBER.test(str))
  const parts = groups.reverse().map(({ str, isLeftward }, index) => isLeftward ? str : turnBetween(str, isBehindArabic(str, index)))
  return { ...first, str: parts.join('').replace(/( +)(\p{M}+)/gu, '$2$1'), dir: 'rtl', width: rightOf(last) - leftOf(first), hasEOL: last.hasEOL }
}

/** Turns Hebrew or Arabic words within an English sentence. */
function turnWithin(phrase: readonly TextItem[]): TextItem[] {
  const turned: TextItem[] = []
  for (let index = 0; index < phrase.length; index++) {
    let end = index
    // Vowel signs and blanks do not count as leftward, but belong to the words around them.
    for (let next = index; isLeftward(phrase[index]!) && next < phrase.length && (isLeftward(phrase[next]!) || /^[\s\p{M}]*$/u.test(phrase[next]!.str)); next++)
      end = isLeftward(phrase[next]!) ? next : end
    turned.push(end > index ? turn(phrase.slice(index, end + 1)) : phrase[index]!)
    index = end
  }
  return turned
}

function readPhrase(phrase: TextItem[], isLeftwardPage: boolean): TextItem[] {
  // Where a line is written from the right, only a vowel sign stands to the right of its letter.
  if (phrase.length === 1 || !phrase.some(isLeftward) || /^\p{M}/u.test(phrase.at(-1)!.str))
    return phrase
  // Numbers go either way.
  const ways = phrase.filter(({ str }) => /\p{L}/u.test(str)).map(isLeftward)
  const goesLeft = ways[0] === ways.at(-1) ? ways[0] ?? isLeftwardPage : isLeftwardPage
  return goesLeft ? [turn(phrase)] : turnWithin(phrase)
}

/** The blank between a phrase and the next one, if that stands further left. */
function blankBetween(phrase: readonly TextItem[], next: readonly TextItem[]): TextItem[] {
  const [last, first] = [phrase.at(-1)!, next[0]!]
  const right = Math.max(...next.map(rightOf))
  const width = leftOf(phrase[0]!) - right
  const isGap = areOnLine(last, first) && width > SMALLEST_GAP * sizeOf(last)
  // In some files each letter is a text, and the widths are too small. But a calendar has single letters above its days.
  const isWithinWord = width < sizeOf(last) && LETTER.test(last.str) && LETTER.test(first.str)
  if (!isGap || isWithinWord || /(?:^|\s)$/.test(last.str) || /^(?:\s|$)/.test(first.str))
    return []
  return [{ ...last, str: ' ', width, transform: [...last.transform.slice(0, 4), right, heightOf(last)] }]
}

/** Whether a page is in a script that goes to the left. There a row of a table may have only Latin names and numbers. */
export function goLeft(texts: readonly TextItem[]): boolean {
  // Browsers write each Arabic letter as a text.
  return texts.some(isLeftward) && lettersIn(texts.filter(isLeftward)) >= lettersIn(texts.filter(text => !isLeftward(text)))
}

/**
 * Reads lines that go to the left, whichever end the file begins them at. Where a line is written from the right, the reader has no blank
 * for a gap: "פרק 12" would read "פרק12".
 */
export function readLeftwardLines(texts: readonly TextItem[]): TextItem[] {
  if (!texts.some(isLeftward))
    return [...texts]
  const letters = texts.map(text => isLeftward(text) ? { ...text, str: text.str.replace(FORMS, form => form.normalize('NFKC')) } : text)
  const isLeftwardPage = goLeft(letters)
  return linesOf(letters).flatMap((line) => {
    const phrases = phrasesOf(line).map(phrase => readPhrase(phrase, isLeftwardPage))
    return phrases.flatMap((phrase, index) => index === 0 ? phrase : [...blankBetween(phrases[index - 1]!, phrase), ...phrase])
  })
}
