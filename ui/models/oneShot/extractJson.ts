import { tryParseJson } from '#ui/core/json.ts'

type FoundRecord = Record<string, unknown>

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
const MOST_READ = 50_000_000

const keyPattern = (key: string, next = '') => new RegExp(`"${RegExp.escape(key)}"\\s*:\\s*${next}`)

/** Where the next of the other keys begins, for texts that are never closed. */
function nextKeyIn(text: string, key: string, preferredKeys: readonly string[]): number {
  const starts = preferredKeys.filter(other => other !== key).map(other => text.search(keyPattern(other))).filter(start => start >= 0)
  return Math.min(text.length, ...starts)
}

const unescape = (text: string) => tryParseJson(`"${text}"`) as string | null ?? text

interface Recovery { text: string, key: string, preferredKeys: readonly string[] }

function recoverStringListForKey({ text, key, preferredKeys }: Recovery): string[] {
  const match = keyPattern(key, '\\[').exec(text)
  if (!match)
    return []
  const rest = text.slice(match.index + match[0].length)
  const end = rest.indexOf(']')
  const list = rest.slice(0, Math.min(end < 0 ? rest.length : end, nextKeyIn(rest, key, preferredKeys)))
  const items = [...list.matchAll(/"((?:[^"\\]|\\.)*)"/g)].map(([, item]) => unescape(item!).trim()).filter(Boolean)
  return items.filter((item, index) => items.findIndex(other => other.toLowerCase() === item.toLowerCase()) === index)
}

function recoverStringValueForKey({ text, key, preferredKeys }: Recovery): string | undefined {
  const match = keyPattern(key, '"').exec(text)
  if (!match)
    return undefined
  const rest = text.slice(match.index + match[0].length)
  const value = rest.slice(0, nextKeyIn(rest, key, preferredKeys)).replace(/(?<![\s,}])[\s,}]+$/, '').replace(/"$/, '')
  return unescape(value.replace(/(?<!\\)"/g, '\\"').replace(/\n/g, '\\n')).trim() || undefined
}

function recoverPreferredKeys(text: string, preferredKeys: readonly string[], recoverStringKeys: readonly string[]): FoundRecord | undefined {
  const found = preferredKeys.flatMap((key): [string, unknown][] => {
    const list = recoverStringListForKey({ text, key, preferredKeys })
    const value = list.length > 0 ? list : recoverStringKeys.includes(key) ? recoverStringValueForKey({ text, key, preferredKeys }) : undefined
    return value === undefined ? [] : [[key, value]]
  })
  return found.length > 0 ? Object.fromEntries(found) : undefined
}

/** What a model was asked to answer as JSON, also out of a text around it or from an answer that was cut off. */
export function extractJsonFromModelText(text: string, preferredKeys: readonly string[] = [], { recoverStringKeys = [] }: { recoverStringKeys?: readonly string[] } = {}): unknown {
  const whole = tryParseJson(text.trim() || null)
  if (whole !== null)
    return whole
  let best: { value: FoundRecord, score: number, length: number } | undefined
  for (let start = text.indexOf('{'), read = 0; start >= 0 && read < MOST_READ; start = text.indexOf('{', start + 1)) {
    const candidate = extractBalancedJsonAt(text, start)
    read += candidate?.length ?? text.length - start
    const value = tryParseJson(candidate) as FoundRecord | null
    if (!candidate || !value)
      continue
    const score = preferredKeys.filter(key => key in value).length
    if (!best || score > best.score || (score === best.score && candidate.length > best.length))
      best = { value, score, length: candidate.length }
  }
  return best?.value ?? recoverPreferredKeys(text, preferredKeys, recoverStringKeys)
}
