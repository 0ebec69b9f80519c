/*
 * Decides whether a text meets a condition. The text is first picked from the source, then either
 * searched with a regular expression or compared as a plain string. The result is a promise,
 * because the pattern search is awaited.
 */
import type { TurnstileCondition } from '#ui/data/schema/turnstileEntries.ts'
import type { TurnstileVariables } from './runVariables.ts'
import { searchPattern } from './searchPattern.ts'

/** Where a condition finds its text: the run's variables, or the text itself. */
export type TextUnderTest = string | Pick<TurnstileVariables, 'getVariable' | 'getLastAssistantText' | 'getLastUserText'>

function findText({ target, variable = '' }: TurnstileCondition, source: TextUnderTest): string | undefined {
  // A plain string is tested whatever the condition's target says.
  if (typeof source === 'string')
    return source
  return target === 'variable' ? source.getVariable(variable) : target === 'user' ? source.getLastUserText() : source.getLastAssistantText()
}

/** False while there is no text to test, also for "notContains". */
export async function matchTextCondition(condition: TurnstileCondition, source: TextUnderTest): Promise<boolean> {
  const found = findText(condition, source)
  // Only undefined stops here: an empty text is tested, so "notContains" with the pattern "x" is
  // true for it.
  if (found === undefined)
    return false
  const { kind, pattern, caseSensitive } = condition
  // Comes before the lowercasing, which would change a pattern's meaning: \S would become \s. The
  // flag "i" ignores case instead.
  if (kind === 'regex')
    return await searchPattern({ text: found, pattern, flags: caseSensitive ? '' : 'i' }) !== undefined
  const [text, wanted] = caseSensitive ? [found, pattern] : [found.toLowerCase(), pattern.toLowerCase()]
  switch (kind) {
    case 'contains': return text.includes(wanted)
    case 'notContains': return !text.includes(wanted)
    case 'equals': return text === wanted
    case 'startsWith': return text.startsWith(wanted)
    case 'endsWith': return text.endsWith(wanted)
    default: return false
  }
}
