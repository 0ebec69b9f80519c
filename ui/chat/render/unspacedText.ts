import type { Link, Root, Text } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'
import { changeOutsideCode, findCodeRanges } from './codeRanges.ts'
import { EDGE, JOINT } from './standIns.ts'

const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\u3000-\u303F\uFF00-\uFFEF]/u
/** Asterisks or tildes between a sign and a letter: without a blank on either side the parser takes them for text. */
const BEHIND_SIGN = /(?<=([\p{P}\p{S}])(?<![*~]))(?:\*+|~~)(?=([\p{L}\p{N}]))/gu
const BEFORE_SIGN = /(?<=([\p{L}\p{N}]))(?:\*+|~~(?=[\p{Ps}\p{Sc}]))(?=(?![*~])([\p{P}\p{S}]))/gu

/** Bold and struck letters at an apostrophe, as in "l'**eau**". Single stars there are mostly those of formulas: "A'*B". */
const ELISION = /\p{L}['’](?:\*{2,}|~~)\p{L}|\p{L}\*{2,}['’]\p{L}/u

/** Lets bold and struck text begin and end between words that no blank divides, as in Japanese, Chinese, Korean and Thai, and at an apostrophe. */
export function joinEmphasis(markdown: string): string {
  if (!/['’](?:\*\*|~~)|\*\*['’]/.test(markdown) && (!UNSPACED.test(markdown) || !/\*|~~/.test(markdown)))
    return markdown
  let codeRanges: ReturnType<typeof findCodeRanges> | undefined
  const isCode = (at: number) => (codeRanges ??= findCodeRanges(markdown)).some(({ start, end }) => start <= at && at < end)
  const inserted = [BEHIND_SIGN, BEFORE_SIGN].flatMap(pattern => markdown.matchAll(pattern).flatMap(({ 0: stars, 1: before, 2: after, index }) => {
    const end = index + stars.length
    const isJoined = UNSPACED.test(before! + after!) || ELISION.test(markdown.slice(Math.max(0, index - 2), end + 2))
    return isJoined && !isCode(index) ? [pattern === BEHIND_SIGN ? index : end] : []
  }).toArray()).sort((a, b) => a - b)
  return [0, ...inserted].map((at, index) => markdown.slice(at, inserted[index])).join(JOINT)
}

const LETTER_CODE = /(?<=([\p{P}\p{S}])(?<![*~])(?:\*+|~~))&#x([\dA-F]+);|&#x([\dA-F]+);(?=(?:\*+|~~)(?![*~])([\p{P}\p{S}]))/gu

/** Writes letters again that the markdown writer has put as codes beside bold text: it knows no scripts without blanks, and no elisions. */
export function writeLetters(markdown: string): string {
  return markdown.replace(LETTER_CODE, (all, before: string | undefined, codeBehind: string | undefined, codeBefore: string, after: string, place: number) => {
    const letter = String.fromCodePoint(Number.parseInt(codeBehind ?? codeBefore, 16))
    const around = markdown.slice(Math.max(0, place - 5), place) + letter + markdown.slice(place + all.length, place + all.length + 5)
    return UNSPACED.test((before ?? after) + letter) || ELISION.test(around) ? letter : all
  })
}

const ADDRESS = /https?:\/\//i
/** Where a sentence goes on behind an address: at one of its signs or endings, or at a letter right behind a Latin one. */
const SENTENCE = /[\p{sc=Hiragana}\u3000-\u303F\uFF00-\uFFEF،؛؟»”“">\uFEFF]|(?<!\((?:[^()]|\([^()]*\))*)\)|(?<=[a-z\d])[\p{sc=Han}\p{sc=Katakana}\p{sc=Hangul}]/iu

const BARE_ADDRESS = /(?<!<)(?:https?:\/\/|(?<![\w./@-])www\.)(?:(?!https?:\/\/)\S)+/gi

/** Ends each bare address where a sentence goes on without a blank. Else the parser takes all up to the next one for the address, with the signs of bold words and links in it. */
export function endAddresses(markdown: string): string {
  const end = (text: string) => text.replace(BARE_ADDRESS, address => UNSPACED.test(address) ? address.replace(SENTENCE, `${EDGE}$&`) : address)
  return end(markdown) === markdown ? markdown : changeOutsideCode(markdown, end)
}

/** Splits a sentence into its text and the links in it. */
function readSentence(text: string): (Text | Link)[] {
  const parts: (Text | Link)[] = []
  let rest = text
  for (let start = rest.search(ADDRESS); start >= 0; start = rest.search(ADDRESS)) {
    const address = rest.slice(start)
    const end = address.search(SENTENCE)
    const url = end < 0 ? address : address.slice(0, end)
    parts.push({ type: 'text', value: rest.slice(0, start) }, { type: 'link', url, children: [{ type: 'text', value: url }] })
    if (end < 0)
      return parts
    rest = address.slice(end)
  }
  return [...parts, { type: 'text', value: rest }]
}

/** What is left of a field such as "*|EMAIL|*" at the end of an address: the parser takes its last star for a sign of the sentence. */
const CUT_FIELD = /\*\|[\w:]+\|$/

/** Ends a bare address where the sentence goes on without a blank. */
export function bareAddressesStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'link', (link, index, parent) => {
    const [label] = link.children
    const next = parent?.children[index! + 1]
    if (label?.type === 'text' && CUT_FIELD.test(label.value) && next?.type === 'text' && next.value.startsWith('*')) {
      label.value += '*'
      link.url += '*'
      next.value = next.value.slice(1)
      if (next.position)
        next.position.start.offset!++
    }
    const end = label?.type === 'text' ? label.value.search(SENTENCE) : -1
    // The step that finds bare addresses gives most of them no position.
    const isBare = end > 0 && (!link.position || /^(?:https?:|www\.)/i.test(String(file.value).slice(link.position.start.offset)))
    if (!isBare || !parent || index === undefined)
      return
    const { value } = label as Text
    const rest = readSentence(value.slice(end))
    link.url = link.url.slice(0, link.url.length - value.length + end)
    link.children = [{ type: 'text', value: value.slice(0, end) }]
    parent.children.splice(index + 1, 0, ...rest)
    return index + 1 + rest.length
  })
}
