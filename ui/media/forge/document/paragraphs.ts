import { diffArrays } from 'diff'
import { MOST_CHANGES } from './changeWritten.ts'

/** Paragraphs as the editor writes them, and the same text as it stands in the message. */
export interface Pair { before: string[], written: string }

const FENCE = /^[ \t]*(`{3,}|~{3,})/
const ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:[ \t]|$)/

/** Blanks, markup and signs, of which markdown is made and which everybody sets in another way; of a line across the text one is left. */
const SIGNS = /(^ {0,3}(?:[-*_][ \t]*){3,}$)|<!--(?:(?!<!--)[\s\S])*?-->|<\/?[a-z][a-z\d-]*(?:\s[^<>]*)?>|\s|(?![!?])\p{ASCII}(?<![a-z\d])/gimu
/** A picture, and the target of a link, each in the ways to write it. */
const PICTURE = /<img\s[^<>]*>|!\[[^\]\n]*\](?:\([^()\n]*\)|\[[^\]\n]*\])/gi
const TARGET = /(?<=\])(?:\([^()\n]*\)|\[[^\]\n]*\])/g
const lettersOf = (text: string): string => text.replace(PICTURE, '▣').replace(TARGET, '').replace(SIGNS, (_, line?: string) => line ? '—' : '')

/** Cuts a text at its blank lines, each of which stays with what it follows. Code and lists are one paragraph. */
export function paragraphsOf(text: string): string[] {
  const paragraphs: string[] = []
  let fence: string | undefined
  let isList = false
  let isAfterBlank = false
  for (const line of text.match(/[^\n]*\n|[^\n]+$/g) ?? []) {
    const isBlank = !line.trim()
    if (isAfterBlank && !isBlank && !fence && !(isList && (ITEM.test(line) || /^(?: {2}|\t)/.test(line)))) {
      isList = false
      paragraphs.push('')
    }
    paragraphs.push((paragraphs.pop() ?? '') + line)
    isList ||= !fence && ITEM.test(line)
    const marker = FENCE.exec(line)?.[1]
    if (marker && (!fence || marker.startsWith(fence)))
      fence = fence ? undefined : marker
    isAfterBlank = isBlank
  }
  return paragraphs
}

/** Another list below a list, or indented code, becomes a part of it. */
export const wouldJoin = (above: string, text: string): boolean => ITEM.test(paragraphsOf(above).at(-1)!) && (ITEM.test(text) || /^[ \t]/.test(text))

/** Takes paragraphs from both sides until their letters match: one side may have a blank line where the other has none. */
function takePair(before: string[], written: string[]): Pair {
  let [i, j] = [1, 1]
  let [left, right] = [lettersOf(before[0]!), lettersOf(written[0]!)]
  while (left.length !== right.length && (left.length < right.length ? i < before.length : j < written.length)) {
    if (left.length < right.length)
      left += lettersOf(before[i++]!)
    else
      right += lettersOf(written[j++]!)
  }
  const isAlike = left === right
  return { before: before.splice(0, isAlike ? i : before.length), written: written.splice(0, isAlike ? j : written.length).join('') }
}

/** The letters of each paragraph, by which it is found again. One without letters, or like another one, gets a name that the other side does not know. */
function namesOf(paragraphs: string[], side: string): string[] {
  const letters = paragraphs.map(lettersOf)
  const alike = Map.groupBy(letters, text => text)
  return letters.map((text, index) => /[^—]/.test(text) && alike.get(text)!.length === 1 ? text : `${side} ${index}`)
}

/** Finds where each paragraph of the editor comes from. */
export function pairUp(before: string[], written: string[]): Pair[] {
  const pairs: Pair[] = []
  let [i, j] = [0, 0]
  const takeUpTo = (endOfBefore: number, endOfWritten: number) => {
    const [left, right] = [before.slice(i, endOfBefore), written.slice(j, endOfWritten)]
    while (left.length > 0 && right.length > 0)
      pairs.push(takePair(left, right))
    // A paragraph that only one side has, such as a comment, is added to the pair above, or at the beginning to the one below.
    const last = pairs.at(-1)
    if (!last)
      return
    last.before.push(...left)
    last.written += right.join('')
    ;[i, j] = [endOfBefore, endOfWritten]
  }
  let [b, w] = [0, 0]
  for (const { added, removed, count } of diffArrays(namesOf(before, 'before'), namesOf(written, 'written'), { maxEditLength: MOST_CHANGES }) ?? []) {
    const isSame = !added && !removed
    if (isSame)
      takeUpTo(b, w)
    for (let left = isSame ? count : 0; left > 0; left--)
      takeUpTo(++b, ++w)
    b += removed ? count : 0
    w += added ? count : 0
  }
  takeUpTo(before.length, written.length)
  return pairs
}
