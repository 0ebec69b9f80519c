import { sourceOfTyped } from '#shared/searchWords.ts'
import { isTextInBrackets } from '../render/formulaOrText.ts'

export interface SearchOptions { matchCase: boolean, wholeWords: boolean, regex: boolean }

function compile(source: string, flags: string): RegExp | undefined {
  try {
    return new RegExp(source, flags)
  }
  catch {
    return undefined
  }
}

/** What a query looks for; nothing for an empty query and for an expression that does not compile. */
export function createSearchPattern(query: string, { matchCase, wholeWords, regex }: SearchOptions): RegExp | undefined {
  if (!query)
    return undefined
  const source = regex ? query : matchCase ? query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&') : sourceOfTyped(query)
  const flags = matchCase ? 'g' : 'gi'
  const between = (letter: string) => wholeWords ? `(?<!${letter})(?:${source})(?!${letter})` : source
  // The flag "u" knows the letters of all scripts, but rejects expressions such as "a\-b". Vowel signs are letters, too, unlike the sign that colours an emoji.
  return compile(between('(?:[\\p{L}\\p{N}_]|(?!\\uFE0F)\\p{M})'), `${flags}u`) ?? compile(between('\\w'), flags)
}

const FENCED_CODE = /(^ {0,3}```.*\n[\s\S]*?^ {0,3}```)/m
const HAS_SIGNS = /[[*~`_]|\\\$/
const LINK = /!?\[([^\]\n]*)\]\([^)\n]*\)/g
/** First what stands between stars within words, as in "Kolleg*innen und Kund*innen": those are shown. */
const EMPHASIS = /(?<=[\p{sc=Latin}\d])\*[\p{sc=Latin}\d][^\n*]*(?<=[\p{sc=Latin}\d])\*(?=[\p{sc=Latin}\d])|(?<!\\)(\*{1,3}|~~|`+)(?=\S)([^\n]*?\S)\1/gu
const UNDERLINED = /(?<![\p{L}\p{N}_\\])(__?)(?=\S)([^\n]*?\S)\1(?![\p{L}\p{N}_])/gu

/** As in "Dear \[Name\]". A formula stands so, too. */
const BRACKETS = /\\\[([^\n]*?)\\\]/g

/** Longer lines keep their signs: in a line of nothing but signs, finding the pairs takes long. */
const MAX_LINE = 5000

const withoutEmphasis = (piece: string) => piece.replace(EMPHASIS, (all, _sign?: string, words: string = all) => words)
const withoutBackslashes = (piece: string) => piece.replace(/\\(?=[*_~]|\$\d)/g, '').replace(BRACKETS, (all, words: string) => isTextInBrackets(words) ? `[${words}]` : all)
const withoutSigns = (piece: string) => withoutBackslashes(withoutEmphasis(withoutEmphasis(piece.replace(LINK, '$1'))).replace(UNDERLINED, '$2'))

/** A message's text about as it is read: "a **bold** word" is found by "bold word". Code keeps its signs and loses its fences, and a prompt keeps all other signs. */
export function readableText(markdown: string, isPrompt = false): string {
  const readableLine = (line: string) => line.length > MAX_LINE || !HAS_SIGNS.test(line) ? line : withoutSigns(line)
  const pieces = markdown.split(FENCED_CODE).map((piece, index) => {
    const isCode = index % 2 === 1
    if (isCode)
      return piece.slice(piece.indexOf('\n') + 1, piece.lastIndexOf('\n') + 1)
    return !isPrompt && HAS_SIGNS.test(piece) ? piece.split('\n').map(readableLine).join('\n') : piece
  })
  return pieces.join('')
}

/** Where the pattern matches, from the start. Empty matches do not count. */
export function findMatches(text: string, pattern: RegExp): { start: number, end: number }[] {
  return [...text.matchAll(pattern)].flatMap(({ index, 0: match }) => match ? [{ start: index, end: index + match.length }] : [])
}
