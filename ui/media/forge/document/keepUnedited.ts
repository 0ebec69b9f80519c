import type { Pair } from './paragraphs.ts'
import { diffArrays } from 'diff'
import { changeOutsideCode } from '#ui/chat/render/codeRanges.ts'
import { withoutBlankEnd } from '#ui/chat/send/editedContent.ts'
import { changeWritten, MOST_CHANGES } from './changeWritten.ts'
import { pairUp, paragraphsOf, wouldJoin } from './paragraphs.ts'

/** For each paragraph, its place before the change. */
function findOrigins(before: string[], after: string[]): (number | undefined)[] {
  const origins: (number | undefined)[] = []
  let at = 0
  let removedCount = 0
  for (const { added, removed, count } of diffArrays(before, after, { maxEditLength: MOST_CHANGES }) ?? []) {
    if (added)
      origins.push(...Array.from({ length: count }, (_, i) => i < removedCount ? at - removedCount + i : undefined))
    else if (!removed)
      origins.push(...Array.from({ length: count }, (_, i) => at + i))
    at += added ? 0 : count
    removedCount = removed ? count : 0
  }
  return origins
}

/** Links may have their targets in lines of their own, which the editor does not show. */
const DEFINITION = /^ {0,3}\[(?!\^)[^\]\n]+\]:.*$/gm
const nameOf = (definition: string): string => definition.slice(definition.indexOf('['), definition.indexOf(']') + 1)
const isUsedIn = (text: string) => (definition: string): boolean => text.toLowerCase().includes(nameOf(definition).toLowerCase())

/** The editor writes a mark before each sign that could mean something: "4,90 €\*", and "3\\,\\%" for "3\,\%". Formulas have none, "\$" is always read as "$", and "\<" keeps other programs from taking "List<String>" for markup. */
const MARKS = /(\$+)(?:\\[\s\S]|[^\\$])+\1|\\{3}\$|\\((?=\p{ASCII})[^a-z\d\s<])/giu

function withoutMarks(text: string): string {
  return text.includes('\\') ? changeOutsideCode(text, part => part.replace(MARKS, (all, _, sign?: string) => sign ?? all)) : text
}

/** "\%" and "\&" of LaTeX show their backslash only beside one of its commands: who adds the first command, or removes the last, has not edited them. */
const SHOWN_BACKSLASH = /\b\\{3}(?=_\w)|\\\\(?=\\?[%&#_,])/g
const isAlike = (text: string, other: string): boolean => text.replace(SHOWN_BACKSLASH, '') === other.replace(SHOWN_BACKSLASH, '')

/** A paragraph of the changed text. Where it cannot be read by itself, as a part of a web page, `text` is written anew, and `guess` keeps what was written. In `plain`, what was typed has no marks. */
interface Written { text: string, guess?: string, plain?: string }

/**
 * The changed text of a document, in which all that nobody has edited stands as it was written.
 * `before` and `after` are the document as the editor writes it, and `read` tells how it would write another text.
 */
export async function keepUnedited(written: string, before: string, after: string, read: (markdown: string) => Promise<string>): Promise<string> {
  const [old, next] = [before, after].map(text => paragraphsOf(text).map(withoutBlankEnd)) as [string[], string[]]
  const pairs = new Map<number, Pair>()
  let place = 0
  for (const pair of pairUp(old, paragraphsOf(written))) {
    pairs.set(place, pair)
    place += pair.before.length
  }
  const origins = findOrigins(old, next)
  const definitions = written.match(DEFINITION)?.filter(line => !before.includes(`${nameOf(line)}:`)) ?? []

  /** Reading such a text once more would take seconds, in which the program may be quit. */
  const isLong = after.length > 200_000

  /** How the editor would write a paragraph. */
  async function readAlone(text: string): Promise<string> {
    const shown = text.replace(DEFINITION, line => definitions.includes(line) ? '' : line)
    return await read([shown, ...definitions.filter(isUsedIn(shown))].join('\n\n'))
  }

  async function write({ before, written }: Pair, after: string): Promise<Written> {
    const old = before.join('\n\n')
    if (after === old)
      return { text: written }
    const changed = written === old ? after : changeWritten(written, old, after)
    const part = changed === after || isAlike(await readAlone(changed), after) ? { text: changed } : { text: after, guess: changed }
    const unmarked = isLong ? after : withoutMarks(after)
    const plain = unmarked === after ? changed : changeWritten(written, withoutMarks(old), unmarked)
    return plain === changed ? part : { ...part, plain }
  }

  const parts: (Written & { now: string, gap: string })[] = []
  /** The paragraph that stood below the last one. */
  let follower = 0
  for (let at = 0; at < next.length;) {
    // A new paragraph has no origin: NaN equals nothing.
    const origin = origins[at] ?? Number.NaN
    const found = pairs.get(origin)
    const pair = found?.before.every((_, index) => origins[at + index] === origin + index) ? found : undefined
    const count = pair?.before.length ?? 1
    const now = next.slice(at, at + count).join('\n\n')
    const own = withoutBlankEnd(pair?.written ?? '')
    const gap = pair?.written.slice(own.length) ?? ''
    // The last paragraph may end without a blank line.
    const part = { now, ...await write(own ? { ...pair!, written: own } : { before: [], written: '' }, now), gap: /\n\s*\n/.test(gap) ? gap : '\n\n' }
    const above = parts.at(-1)
    // New neighbours that would join: the editor's own text keeps them apart.
    if (above && origin !== follower && wouldJoin(above.now, part.text)) {
      above.text = above.now
      part.text = now
      above.plain = part.plain = undefined
    }
    parts.push(part)
    follower = origin + count
    at += count
  }
  /** Among the others, each guess may well be right, and a sign may need its mark. */
  async function choose(kind: 'plain' | 'guess'): Promise<string | undefined> {
    if (parts.every(part => part[kind] === undefined))
      return undefined
    const text = withoutBlankEnd(parts.map(part => (part[kind] ?? part.guess ?? part.text) + part.gap).join(''))
    return await read(text) === after ? text : undefined
  }
  let chosen = await choose('plain')
  if (chosen === undefined) {
    await Promise.all(parts.map(async (part) => {
      if (part.plain !== undefined && await readAlone(part.plain) !== part.now)
        part.plain = undefined
    }))
    chosen = await choose('plain') ?? await choose('guess')
  }
  if (chosen !== undefined)
    return chosen
  const text = parts.map(({ text, gap }) => text + gap).join('')
  const changed = withoutBlankEnd(text + definitions.filter(line => !text.includes(line) && isUsedIn(text)(line)).join('\n'))
  // Markup and targets of links may stand apart from what they show. Rather is all written anew than something lost or doubled.
  const isSure = definitions.length === 0 && !/<[a-z]/i.test(written)
  const shown = isSure ? after : await read(changed)
  return isAlike(shown, after) || shown === await read(after) ? changed : after
}
