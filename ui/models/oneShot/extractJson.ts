import { isRecord } from '#shared/isRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { isObjectAt, matchesAt } from './jsonText.ts'
import { mendJson } from './mendJson.ts'

/** The text from the bracket at `start` to the one that closes it. */
function extractBalancedJsonAt(text: string, start: number): string | undefined {
  const closers: string[] = []
  let isInString = false
  for (let index = start; index < text.length; index++) {
    const character = text[index]!
    if (character === '\\')
      index++
    else if (character === '"')
      isInString = !isInString
    else if (!isInString && (character === '{' || character === '['))
      closers.push(character === '{' ? '}' : ']')
    else if (!isInString && character === closers.at(-1))
      closers.pop()
    if (closers.length === 0)
      return index > start ? text.slice(start, index + 1) : undefined
  }
  return undefined
}

/** How many letters all tries together may read. Some models end up repeating a bracket, and trying each one would block the page for minutes. */
const MOST_READ = 2_000_000
/** What fails takes its time, however short it is. */
const LEAST_READ = 100

const countKeys = (value: unknown, keys: readonly string[]): number => keys.filter(key => [value].flat().some(item => isRecord(item) && key in item)).length
const hasFirst = (value: unknown, [first]: readonly string[]): boolean => isRecord(value) && first !== undefined && first in value

/** Models like to put the object that they were asked for into a list, or under a name of its own. */
function unwrap(value: unknown, keys: readonly string[]): unknown {
  if (typeof value !== 'object' || value === null || hasFirst(value, keys))
    return value
  const inner = Object.values(value)
  return Array.isArray(value) || inner.length === 1 ? inner.find(item => hasFirst(item, keys)) ?? value : value
}

/** Objects that may be the answer instead of the one around them, which holds remarks of the model, too. */
function findInner(value: unknown, keys: readonly string[]): unknown[] {
  if (!isRecord(value) || hasFirst(value, keys))
    return []
  return Object.values(value).flatMap(inner => Array.isArray(inner) ? inner.filter(item => hasFirst(item, keys)) : isRecord(inner) ? [inner] : [])
}

/** Whether only blanks stand before it on its line, or a tag or the mark of a fence. */
function beginsLine(text: string, start: number): boolean {
  let end = start
  while (end > 0 && text[end - 1] !== '\n' && !text[end - 1]!.trim())
    end--
  return end === 0 || '\n>'.includes(text[end - 1]!) || /```\w*$/.test(text.slice(Math.max(0, end - 20), end))
}

interface Found {
  value: unknown
  length: number
  /** Words stand before the object on its line. Any other object is the better answer. */
  isAside?: boolean
}

/** An example among words often has bare names. */
const QUOTED_NAME = /[[{\s]+"/y

/** Objects, and lists of them, one behind the other. What had to be mended may be an example in a text, and counts only where an answer would stand. */
function* findJson(text: string, keys: readonly string[]): Generator<Found> {
  // Models like to begin a fence with a file's name, as a remark.
  const marks = /```(\w*)\s*(?:\/\/.*\n\s*)?|[{[]/g
  /** Where the text of each open fence begins. */
  const fences: number[] = []
  for (let mark = marks.exec(text), read = 0; mark && read < MOST_READ; mark = marks.exec(text)) {
    const [{ index: start }, language] = [mark, mark[1]]
    if (language !== undefined) {
      language || fences.length === 0 ? fences.push(marks.lastIndex) : fences.pop()
      continue
    }
    if (!isObjectAt(text, start))
      continue
    const sound = extractBalancedJsonAt(text, start)
    read += sound?.length ?? text.length - start
    const value = tryParseJson(sound)
    if (sound && value) {
      yield { value: unwrap(value, keys), length: sound.length }
      yield* findInner(value, keys).map(inner => ({ value: inner, length: 0 }))
      marks.lastIndex = start + sound.length
      continue
    }
    if (read + text.length - start > MOST_READ)
      return
    const mended = mendJson(text, start)
    read += mended.end - start + LEAST_READ
    const answer = unwrap(mended.value, keys)
    const isAsked = countKeys(answer, keys) > 0
    const isAside = !beginsLine(text, start)
    const isExample = isAside && !(hasFirst(answer, keys) && matchesAt(QUOTED_NAME, text, start))
    if (isAsked && !isExample && (fences.length === 0 || fences[0] === start))
      yield { value: answer, length: mended.end - start, isAside }
    // What is never closed may be no object at all.
    if (mended.isClosed || isAsked)
      marks.lastIndex = mended.end
  }
}

/** The last object that begins a line, unless it is one of a list. Code before it may read like broken JSON that has no end. */
function findLast(text: string, keys: readonly string[]): Found[] {
  const start = text.lastIndexOf('\n{') + 1
  const json = /[[,]\s*$/.test(text.slice(Math.max(0, start - 20), start)) ? undefined : extractBalancedJsonAt(text, start)
  const value = tryParseJson(json)
  return json && hasFirst(value, keys) ? [{ value, length: json.length }] : []
}

/** What a model was asked to answer as JSON, also out of a text around it, or with the mistakes that models make. */
export function extractJsonFromModelText(text: string, preferredKeys: readonly string[] = []): unknown {
  const whole = tryParseJson(text.trim() || null)
  if (whole !== null)
    return unwrap(whole, preferredKeys)
  let best: Found & { score: number } | undefined
  for (const found of [...findJson(text, preferredKeys), ...findLast(text, preferredKeys)]) {
    const score = countKeys(found.value, preferredKeys) - (found.isAside ? preferredKeys.length : 0)
    if (!best || score > best.score || (score === best.score && found.length > best.length))
      best = { ...found, score }
  }
  return best?.value
}
