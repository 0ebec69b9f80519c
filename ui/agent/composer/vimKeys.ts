/**
 * Reads vim keys one at a time and answers each with a step: an edit, a caret, a mode or an undo.
 * Pressed keys are collected until they form a whole command, which is then run as a motion, an
 * operator over a range, or a single action. All of it works on offsets in a plain string and
 * changes no text itself; the caller applies the edit first, then the caret, and in normal mode
 * passes that caret through "rest". Between keys, only the unfinished command and the last cut or
 * copied text are remembered.
 */
export type VimMode = 'insert' | 'normal'

/**
 * Offsets in the text before the edit; "to" is the first place that stays. Equal offsets make a
 * pure insertion.
 */
export interface VimEdit { from: number, to: number, insert: string }

/** What a key does. The caret is where it stands afterwards. */
export interface VimStep { edit?: VimEdit, caret?: number, mode?: VimMode, history?: 'undo' | 'redo' }

/**
 * The two flags matter only to an operator: linewise widens the range to whole lines, inclusive
 * adds the place at "to" itself. A bare motion uses "to" alone.
 */
interface Target { to: number, isLinewise?: boolean, isInclusive?: boolean }
/**
 * Gives undefined where there is nowhere to go. The character is used by "f" and "t" only.
 */
type Motion = (text: string, caret: number, character: string) => Target | undefined

/**
 * The search begins before "at", so that a caret standing on a line break still belongs to the
 * line which that break ends. In "one\ntwo", place 5 gives 4.
 */
const lineStart = (text: string, at: number): number => text.lastIndexOf('\n', at - 1) + 1
/**
 * Without a further break, indexOf gives -1, the sum is 0 and the text's length is taken: in
 * "one\ntwo", place 1 gives 3 and place 5 gives 7.
 */
const lineEnd = (text: string, at: number): number => (text.indexOf('\n', at) + 1 || text.length + 1) - 1
const firstLetter = (text: string, at: number): number => lineStart(text, at) + /^[^\S\n]*/.exec(text.slice(lineStart(text, at)))![0].length

/** Some letters take two places. */
const letterAfter = (text: string, at: number): number => at + ((text.codePointAt(at) ?? 0) > 0xFFFF ? 2 : 1)
/**
 * Can give a place before the line, even -1 at the start of the text; callers have to limit it to
 * the line's start.
 */
const letterBefore = (text: string, at: number): number => at - ((text.codePointAt(at - 2) ?? 0) > 0xFFFF ? 2 : 1)

/** Words, signs and gaps are runs of the same kind. */
const kindOf = (character: string | undefined): number => !character || /\s/.test(character) ? 0 : /[\p{L}\p{M}\p{N}_]/u.test(character) ? 1 : 2

/**
 * Leaves the run under the caret, then the gap behind it. Line breaks count as gap, so this can
 * end on a later line. From a gap, only the gap is skipped.
 */
function nextWord(text: string, caret: number): number {
  let at = caret
  while (at < text.length && kindOf(text[at]) === kindOf(text[caret]) && kindOf(text[caret]) > 0)
    at++
  while (at < text.length && kindOf(text[at]) === 0)
    at++
  return at
}

/**
 * Starts one place further, so that a caret already on a word's end goes on to the next word: in
 * "one two", 2 leads over the gap to 6.
 */
function wordEnd(text: string, caret: number): number {
  let at = caret + 1
  while (at < text.length && kindOf(text[at]) === 0)
    at++
  while (at + 1 < text.length && kindOf(text[at + 1]) === kindOf(text[at]))
    at++
  return Math.min(at, text.length)
}

/**
 * Skips the gap before the caret, then goes back to the start of the run found there: in "one
 * two", both 4 and 2 lead to 0.
 */
function previousWord(text: string, caret: number): number {
  let at = caret - 1
  while (at > 0 && kindOf(text[at]) === 0)
    at--
  while (at > 0 && kindOf(text[at - 1]) === kindOf(text[at]))
    at--
  return Math.max(at, 0)
}

/** Moves to the same column, or to the end of a shorter line. */
function otherLine(text: string, caret: number, start: number): Target {
  // The column is the caret's distance from its own line start. With "long line\na", column 2 and
  // the second line at 10, the smaller of 12 and 11 is taken.
  return { to: Math.min(start + caret - lineStart(text, caret), lineEnd(text, start)), isLinewise: true }
}

/**
 * "h" and "l" stay within the line. "l" and "$" may reach the place behind the last letter,
 * without which "dl" and "d$" could not remove that letter; for a bare motion, "rest" brings the
 * caret back onto it. "j" and "k" give undefined on the last and first line, so that an operator
 * with them does nothing there.
 */
const MOTIONS: Record<string, Motion> = {
  'h': (text, caret) => ({ to: Math.max(letterBefore(text, caret), lineStart(text, caret)) }),
  'l': (text, caret) => ({ to: Math.min(letterAfter(text, caret), lineEnd(text, caret)) }),
  'j': (text, caret) => lineEnd(text, caret) < text.length ? otherLine(text, caret, lineEnd(text, caret) + 1) : undefined,
  'k': (text, caret) => lineStart(text, caret) > 0 ? otherLine(text, caret, lineStart(text, lineStart(text, caret) - 1)) : undefined,
  'w': (text, caret) => ({ to: nextWord(text, caret) }),
  'b': (text, caret) => ({ to: previousWord(text, caret) }),
  'e': (text, caret) => ({ to: wordEnd(text, caret), isInclusive: true }),
  '0': (text, caret) => ({ to: lineStart(text, caret) }),
  '^': (text, caret) => ({ to: firstLetter(text, caret) }),
  '$': (text, caret) => ({ to: lineEnd(text, caret) }),
  'gg': () => ({ to: 0, isLinewise: true }),
  'G': text => ({ to: lineStart(text, text.length), isLinewise: true }),
  f(text, caret, character) {
    // The text is cut at the line's end, so a sign on a later line is not found. The sign under
    // the caret is passed over.
    const found = text.slice(0, lineEnd(text, caret)).indexOf(character, caret + 1)
    return found < 0 ? undefined : { to: found, isInclusive: true }
  },
  t(text, caret, character) {
    const found = text.slice(0, lineEnd(text, caret)).indexOf(character, caret + 1)
    return found < 0 ? undefined : { to: found - 1, isInclusive: true }
  },
}

/** Short for an operator and its motion. */
const SHORTCUTS: Record<string, string> = { x: 'dl', X: 'dh', D: 'd$', C: 'c$', s: 'cl', S: 'cc', Y: 'yy' }

function takeCount(keys: string): { count: number, rest: string } {
  // A count cannot begin with 0, because "0" alone is the motion to the line's start; in "10h" it
  // is a digit.
  const digits = /^[1-9]\d*/.exec(keys)?.[0] ?? ''
  return { count: Number(digits || 1), rest: keys.slice(digits.length) }
}

/** Such as "2d3w"; nothing while more keys have to follow. */
function readCommand(keys: string): { count: number, operator: string, name: string } | undefined {
  // Counts before and after the operator multiply: "2d3w" becomes count 6, operator "d" and name
  // "w". "d" alone, "dg" or "di" still wait for a key. Any other rest counts as complete, even an
  // unknown one, so that "run" can drop it instead of waiting forever.
  const { count, rest } = takeCount(keys)
  const operator = /^[dcy]/.exec(rest)?.[0] ?? ''
  const after = operator ? takeCount(rest.slice(1)) : { count: 1, rest }
  const isBegun = /^[gftr]?$/.test(after.rest) || (operator !== '' && after.rest === 'i')
  return isBegun ? undefined : { count: count * after.count, operator, name: after.rest }
}

/** The keys of a text editor that is steered without leaving the letters: as much of them as a prompt needs. */
export function createVimKeys() {
  let keys = ''
  // Filled by every delete, change and copy, and read by "put". Text of whole lines is kept
  // without the break around it.
  let kept = { text: '', isLinewise: false }

  // Repeats a motion from where the last one ended. If a later repetition finds nothing, the way
  // covered so far counts, so "9j" near the end stops on the last line. A count of 0 gives
  // undefined.
  function move(name: string, text: string, caret: number, count: number, character: string): Target | undefined {
    let target: Target | undefined
    for (let step = 0; step < count; step++) {
      // After a "t" the caret stands before the sign that was found: the next search begins at that sign.
      const from = target ? target.to + (name === 't' ? 1 : 0) : caret
      const next = MOTIONS[name]!(text, from, character)
      if (!next)
        return target
      target = next
    }
    return target
  }

  function rangeOf(name: string, text: string, caret: number, count: number, character: string): { from: number, to: number, isLinewise: boolean } | undefined {
    // The word under the caret in both directions, or the gap if the caret stands in one; it never
    // leaves the line, and the count plays no part.
    if (name === 'iw') {
      let [from, to] = [caret, caret]
      while (from > lineStart(text, caret) && kindOf(text[from - 1]) === kindOf(text[caret]))
        from--
      while (to < lineEnd(text, caret) && kindOf(text[to]) === kindOf(text[caret]))
        to++
      return { from, to, isLinewise: false }
    }
    const target = move(name, text, caret, count, character)
    if (!target)
      return undefined
    // The last word of a line goes without the break.
    const end = name === 'w' ? Math.min(target.to, lineEnd(text, caret)) : target.to
    // Motions such as "b" or "0" lead backwards, so the two ends are put in order before they are
    // used as a range.
    const [first, last] = [Math.min(caret, end), Math.max(caret, end)]
    return target.isLinewise
      ? { from: lineStart(text, first), to: lineEnd(text, last), isLinewise: true }
      : { from: first, to: Math.min(last + (target.isInclusive ? 1 : 0), text.length), isLinewise: false }
  }

  function operate(operator: string, { from, to, isLinewise }: { from: number, to: number, isLinewise: boolean }, text: string): VimStep {
    // Has to come before the operators part, since all three fill what "p" puts back.
    kept = { text: text.slice(from, to), isLinewise }
    if (operator === 'y')
      return { caret: from }
    if (operator === 'c')
      return { edit: { from, to, insert: '' }, caret: from, mode: 'insert' }
    // A line is deleted with the line break behind it, the last line with the one before it.
    const [start, end] = !isLinewise ? [from, to] : to < text.length ? [from, to + 1] : [Math.max(from - 1, 0), to]
    // The caret belongs to the text after the deletion. For "dd" on the last line of "one\ntwo",
    // places 3 to 7 go, "one" remains, and its first letter is at 0.
    const rest = text.slice(0, start) + text.slice(end)
    return { edit: { from: start, to: end, insert: '' }, caret: isLinewise ? firstLetter(rest, start) : start }
  }

  function put(text: string, caret: number, isBefore: boolean): VimStep {
    if (kept.isLinewise) {
      // The missing break is added on the side of the present line. After "dd" on "one" in
      // "one\ntwo", "p" inserts "\none" at 3 and the caret goes to 4, the start of the line that
      // was put.
      const at = isBefore ? lineStart(text, caret) : lineEnd(text, caret)
      return { edit: { from: at, to: at, insert: isBefore ? `${kept.text}\n` : `\n${kept.text}` }, caret: isBefore ? at : at + 1 }
    }
    // The limit keeps "p" on an empty line from stepping over its break into the next line.
    const at = isBefore ? caret : Math.min(letterAfter(text, caret), lineEnd(text, caret))
    return { edit: { from: at, to: at, insert: kept.text }, caret: Math.max(at + kept.text.length - 1, 0) }
  }

  // Keys that are no motion. They take no count, and "run" looks here only when there is no
  // operator. "u" merely asks for an undo, as no history is kept here.
  const ACTIONS: Record<string, (text: string, caret: number) => VimStep> = {
    i: (_, caret) => ({ caret, mode: 'insert' }),
    a: (text, caret) => ({ caret: Math.min(letterAfter(text, caret), lineEnd(text, caret)), mode: 'insert' }),
    I: (text, caret) => ({ caret: firstLetter(text, caret), mode: 'insert' }),
    A: (text, caret) => ({ caret: lineEnd(text, caret), mode: 'insert' }),
    o: (text, caret) => ({ edit: { from: lineEnd(text, caret), to: lineEnd(text, caret), insert: '\n' }, caret: lineEnd(text, caret) + 1, mode: 'insert' }),
    O: (text, caret) => ({ edit: { from: lineStart(text, caret), to: lineStart(text, caret), insert: '\n' }, caret: lineStart(text, caret), mode: 'insert' }),
    p: (text, caret) => put(text, caret, false),
    P: (text, caret) => put(text, caret, true),
    u: () => ({ history: 'undo' }),
  }

  function run({ count, operator, name }: NonNullable<ReturnType<typeof readCommand>>, text: string, caret: number): VimStep {
    // "r" carries its new letter in the name, such as "rx". At the end of a line there is no
    // letter to replace, and the break must not be replaced instead.
    if (name[0] === 'r')
      return caret < lineEnd(text, caret) ? { edit: { from: caret, to: letterAfter(text, caret), insert: name.slice(1) }, caret } : {}
    if (operator && name === operator) {
      // "3dd" goes down two lines from the present one; if there are fewer, it takes those there
      // are. "dd" makes no step and falls back to the caret's own line.
      const last = move('j', text, caret, count - 1, '')?.to ?? caret
      return operate(operator, { from: lineStart(text, caret), to: lineEnd(text, last), isLinewise: true }, text)
    }
    // A changed word keeps the gap behind it.
    const wanted = operator === 'c' && name === 'w' && kindOf(text[caret]) > 0 ? 'e' : name
    // "f" and "t" are looked up by their first letter, and what follows is the sign to search for:
    // "f(" becomes "f" and "(".
    const [motion, character] = /^[ft]/.test(wanted) ? [wanted[0]!, wanted.slice(1)] : [wanted, '']
    const isMotion = Object.hasOwn(MOTIONS, motion)
    if (!operator)
      return isMotion ? { caret: move(motion, text, caret, count, character)?.to } : Object.hasOwn(ACTIONS, name) ? ACTIONS[name]!(text, caret) : {}
    // An operator before something that is neither a motion nor "iw", such as "dp", changes
    // nothing and leaves the kept text alone.
    const range = isMotion || motion === 'iw' ? rangeOf(motion, text, caret, count, character) : undefined
    return range ? operate(operator, range, text) : {}
  }

  return {
    /** Handles a key in normal mode. */
    press(key: string, text: string, caret: number): VimStep {
      // Short forms are replaced only where a command begins, also after a count: "3x" becomes
      // "3dl", while the "D" in "fD" remains the sign to search for.
      keys += keys === '' || /^\d+$/.test(keys) ? SHORTCUTS[key] ?? key : key
      const command = readCommand(keys)
      if (!command)
        return {}
      // Cleared whatever the command turns out to do, so that an unknown one does not spoil the
      // next.
      keys = ''
      return run(command, text, caret)
    },
    // Forgets a half-typed command, but not the kept text.
    reset: () => void (keys = ''),
    /** In normal mode the caret stands on a letter, not behind the last one. */
    rest: (text: string, caret: number): number => Math.max(lineStart(text, caret), Math.min(caret, letterBefore(text, lineEnd(text, caret)))),
  }
}
