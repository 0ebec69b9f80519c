import type { TurnstileCondition } from '#ui/data/schema/turnstileEntries.ts'
import type { TurnstileVariables } from './runVariables.ts'
import { logWarn } from '#ui/core/log/log.ts'

/** Where a condition finds its text: the run's variables, or the text itself. */
export type TextUnderTest = string | Pick<TurnstileVariables, 'getVariable' | 'getLastAssistantText' | 'getLastUserText'>

function findText({ target, variable = '' }: TurnstileCondition, source: TextUnderTest): string | undefined {
  if (typeof source === 'string')
    return source
  return target === 'variable' ? source.getVariable(variable) : target === 'user' ? source.getLastUserText() : source.getLastAssistantText()
}

export function isPattern(pattern: string): boolean {
  try {
    return Boolean(new RegExp(pattern))
  }
  catch {
    return false
  }
}

export function compilePattern(pattern: string, flags?: string): RegExp | undefined {
  try {
    return new RegExp(pattern, flags)
  }
  catch {
    logWarn(`Invalid regex pattern: ${pattern}`)
    return undefined
  }
}

/** False while there is no text to test, also for "notContains". */
export function matchTextCondition(condition: TurnstileCondition, source: TextUnderTest): boolean {
  const found = findText(condition, source)
  if (found === undefined)
    return false
  const { kind, pattern, caseSensitive } = condition
  if (kind === 'regex')
    return compilePattern(pattern, caseSensitive ? '' : 'i')?.test(found) ?? false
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
