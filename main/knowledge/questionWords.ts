import { inOneSpelling } from '#shared/oneSpelling.ts'

/** Searching for any of a thousand words takes seconds, for any of a long text's words minutes. */
const MOST_WORDS = 50

/** Between words: all of them must occur, or any. */
export type Joint = ' ' | ' OR '

/** The longest words of a text, which tell most: short words are common. */
export const longestWords = (words: string[]): string[] => [...new Set(words)].sort((first, second) => second.length - first.length).slice(0, MOST_WORDS)

/** The index parts words at vowel signs such as those of Hindi, and would find "दान" in "दिन". So it gets letters that no script uses. */
export const writeVowelsAsLetters = (text: string): string => text.replace(/[\p{M}--[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]]/gv, sign => String.fromCodePoint(0xF0000 + sign.codePointAt(0)!))

/** People type "m2", "14C" and "10^5" for "m²", "¹⁴C" and "10⁵", which the index takes for other words. */
function raiseDigits(term: string): string {
  return term.replace(/\^([-−]?\d+)|(?<=\p{L})\d+|\d+(?=\p{L})/gu, (found, power?: string) => (power ?? found).replace(/\d/g, digit => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!))
}

/** Words that `shortenUnknown` has cut, and those of Indian languages, most of which have endings. */
const IS_OPEN = /✂\P{L}*$|[\u0900-\u0DFF]{3}$/u

/** A word between quotation marks, so that nothing a user types is an operator. */
const quote = (term: string): string => `"${writeVowelsAsLetters(term).replaceAll('"', '""')}"${IS_OPEN.test(term) ? ' *' : ''}`
const termsIn = (text: string): string[] => inOneSpelling(text).trim().split(/\s+/).filter(Boolean)

/** Texts have "CO₂" where people type "CO2", and the other way round. */
const lowerDigits = (term: string): string => term.replace(/(?<=[\p{L})\]]\d*)\d/gu, digit => '₀₁₂₃₄₅₆₇₈₉'[Number(digit)]!)
const withoutLowDigits = (term: string): string => term.replace(/[\u2080-\u2089]/g, digit => digit.normalize('NFKC'))

/** A query for each word of a text, and for the other ways to write its digits. */
export function toWordQueries(text: string): string[] {
  return [...new Set(longestWords(termsIn(text)).flatMap(term => [term, raiseDigits(term), lowerDigits(term), withoutLowDigits(term)]))].map(quote)
}

export const toTextQuery = (text: string, joint: Joint = ' '): string => (joint === ' ' ? termsIn(text).map(quote) : toWordQueries(text)).join(joint)

/** The index takes a whole sentence of these scripts for one word, and a Korean word with an ending for another word. The signs are those of Japanese that belong to no script. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ー\uFF70\uFF9E\uFF9F\p{sc=Hangul}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]+/u
const UNSPACED_RUNS = new RegExp(UNSPACED, 'gu')

/** What the index gets of a text. Blanks part these scripts from the names and numbers in them, which it then finds. */
export function toIndexText(text: string): string {
  // Persian joins "کتاب‌ها" by an invisible sign, which many leave out: such a word also counts as its parts.
  const parted = text.replace(/(?<!\S)\S+\u200C\p{sc=Arab}\S*/gu, word => `${word} ${word.replaceAll('\u200C', ' ')}`)
  return writeVowelsAsLetters(inOneSpelling(parted)).replace(UNSPACED_RUNS, ' $& ')
}

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Parts a text as the index does first, or "100บาท" would be one word. */
export function wordsIn(text: string): string[] {
  return [...segmenter.segment(text.replace(UNSPACED_RUNS, ' $& '))].filter(({ isWordLike }) => isWordLike).map(({ segment }) => segment)
}

/** The words of a question that an index does not know, and the rest of it. */
export function splitQuestion(text: string): { unspaced: string[], indexed: string } {
  const terms = text.split(/\s+/)
  return { unspaced: wordsIn(terms.filter(term => UNSPACED.test(term)).join(' ')), indexed: terms.filter(term => !UNSPACED.test(term)).join(' ') }
}

/** Each names one thing, as "srv-203" or the number of a customer does. Round numbers are amounts. */
const NAMES = /\b(?:[a-z]{2,}[-_]?\d{2,}|\d{5,}(?<!00))\b/g
/** What the lowest threshold lets pass. */
export const LEAST_SHARE = 0.1

const plain = (text: string): string => inOneSpelling(text.normalize('NFKC').toLowerCase())

/** Whole words of letters alone: "uuidv4" is a name, of which no part is a word. */
const LONG_WORDS = /(?<![\p{L}\p{M}\p{N}])[\p{L}\p{M}]{5,}(?![\p{L}\p{M}\p{N}])/gu

/** Numbers of parts, such as "TPS62840". Lists have them with the letters of their packages. */
const PART_NUMBERS = /(?<![\p{L}\p{M}\p{N}])(?=\d*[A-Z])(?=[A-Z\d]{5})[A-Z\d]*\d[A-Z]*\d(?![\p{L}\p{M}\p{N}])/giu

/** Cuts the words of a question that no text has. Many languages decline names, too: the contract with "Шевченко" is asked for as that "з Шевченком". A part's number is not cut, but becomes a beginning: with fewer signs, it could name another thing. */
export function shortenUnknown(text: string, countOf: (word: string) => number): string {
  const findUnknown = (pattern: RegExp) => {
    const words = (text.match(pattern) ?? []).filter(word => !UNSPACED.test(word))
    return new Set(longestWords(words).filter(word => countOf(plain(word)) === 0))
  }
  const [words, parts] = [findUnknown(LONG_WORDS), findUnknown(PART_NUMBERS)]
  return text
    .replace(LONG_WORDS, word => words.has(word) ? `${word.slice(0, Math.ceil(word.length * 2 / 3))}✂` : word)
    .replace(PART_NUMBERS, part => parts.has(part) ? `${part}✂` : part)
}

/** A Korean sign holds up to three letters: as one, it would count far less than a word such as "GitHub" beside it, and "보내" would not stand in "보낸". */
const inLetters = (text: string): string => plain(text).normalize('NFD')

/**
 * How much of a question's words stands in a text, from 0 to 1. Long words count more, and so do rare ones where
 * their rarity is known: "where", "does" and "when" stand in texts on anything.
 */
export function createWordShare(question: string, rarityOf: (word: string) => number = () => 1): (text: string) => number {
  const words = longestWords(wordsIn(question).map(inLetters))
  const weights = new Map(words.map(word => [word, (word.length * rarityOf(word.normalize())) ** 2]))
  const weigh = (some: string[]) => some.reduce((sum, word) => sum + weights.get(word)!, 0)
  const all = weigh(words)
  const names = plain(question).match(NAMES) ?? []
  return (text) => {
    const found = inLetters(text)
    const share = all && weigh(words.filter(word => found.includes(word))) / all
    // Enough for the lowest threshold, however long the question's other words are.
    return names.some(name => found.includes(name)) ? Math.max(LEAST_SHARE, share) : share
  }
}

/** How rare the words must be that a question shares with a name. A word that stands in 2 % of the texts names nothing. */
const NAMING_RARITY = 4
/** Long titles share a word or two with any question. */
const NAMING_SHARE = 0.4

/** "FY2018" and "BESTBUY_2018" share the year. Only texts without blanks need to be parted into words, which takes longer. */
function partsOf(text: string): string[] {
  const parts = plain(text).match(/[\p{L}\p{M}]+|\p{N}+/gu) ?? []
  return parts.flatMap(part => UNSPACED.test(part) ? wordsIn(part) : part)
}

/** The files that a question names: many files of one kind, such as the reports of companies, are told apart by their names alone. */
export function findNamed<File extends { fileName: string }>(question: string, files: File[], rarityOf: (word: string) => number): File[] {
  const parts = partsOf(question)
  // "Best Buy" may be one word in a name.
  const asked = new Set(parts.flatMap((_, index) => [1, 2, 3, 4].map(count => parts.slice(index, index + count).join(''))))
  const weigh = (words: string[]) => words.reduce((sum, word) => sum + rarityOf(word), 0)
  const scored = files.map((file) => {
    const words = [...new Set(partsOf(file.fileName.replace(/\.\w+$/, '')))]
    return { file, words, score: weigh(words.filter(word => asked.has(word))) }
  })
  const telling = scored.filter(({ words, score }) => score > NAMING_RARITY && score > NAMING_SHARE * weigh(words))
  const best = telling.reduce((most, { score }) => Math.max(most, score), 0)
  const named = telling.filter(({ score }) => score >= 0.99 * best)
  return 2 * named.length <= files.length ? named.map(({ file }) => file) : []
}

/**
 * How well a hit fits the question, from 0 to 1, whatever else was found. For some models texts that have
 * nothing in common are alike as well: what they reach "ordinarily" counts as nothing.
 */
export function toSimilarity(wordShare: number, cosine: number | null | undefined, ordinaryLikeness = 0): number {
  const likeness = ((cosine ?? 0) - ordinaryLikeness) / (1 - ordinaryLikeness)
  return Math.min(1, Math.max(0, wordShare, likeness || 0))
}
