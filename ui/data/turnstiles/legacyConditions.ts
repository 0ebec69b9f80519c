/*
 * Turns the `if` steps of turnstiles into the present form, in which the pass and fail branches
 * are plain action names and share one label and one skip count on the step. Each branch is first
 * read by itself, from nothing, a string or an object, then the two are merged. What can't be
 * expressed in the shared form throws instead of being guessed.
 */
import type { TurnstileBranch, TurnstileEntry } from '../schema/turnstileEntries.ts'

interface Branch { action: TurnstileBranch, gotoLabel?: string, skipCount?: number }

/** Conditions once kept count and label in each of their two branches. Nothing stays nothing. */
function convertLegacyTurnstileAction(value: unknown, which: 'onPass' | 'onFail'): Branch | undefined {
  if (value === undefined || value === null)
    return undefined
  // A plain string is the present form, so a step that is converted a second time comes out the
  // same.
  if (typeof value === 'string')
    return { action: value as TurnstileBranch }
  if (typeof value !== 'object' || Array.isArray(value))
    throw new TypeError(`Unsupported legacy ${which} action format.`)
  // `skipCount` wins over `count`, and without both it is 1. Defaults replace undefined alone: a
  // `skipCount` of 0 stays 0 and is refused below.
  const { action, label, gotoLabel, count = 1, skipCount = count } = value as Record<string, unknown>
  switch (action) {
    case 'continue':
    case 'pause':
    case 'stop':
      return { action }
    case 'goto':
    case 'gotoLabel': {
      const target = label ?? gotoLabel
      if (typeof target !== 'string' || !target.trim())
        throw new Error(`Legacy ${which} goto action is missing a target label.`)
      return { action: 'gotoLabel', gotoLabel: target.trim() }
    }
    case 'skip':
    case 'skipNext': {
      const steps = Number(skipCount)
      if (!Number.isInteger(steps) || steps < 1)
        throw new Error(`Legacy ${which} skip action has an invalid skip count.`)
      return { action: 'skipNext', skipCount: steps }
    }
    default:
      throw new Error(typeof action === 'string' ? `Unsupported legacy ${which} action "${action}".` : `Legacy ${which} action is missing an action type.`)
  }
}

/** Both branches share one label and one count now. Other steps stay as they are. */
export function normalizeLegacyConditional(entry: TurnstileEntry): TurnstileEntry {
  if (!entry.isMeta || entry.type !== 'if')
    return entry
  const pass = convertLegacyTurnstileAction(entry.onPass, 'onPass')
  const fail = convertLegacyTurnstileAction(entry.onFail, 'onFail')
  // Two branches conflict when both bring a value: skipping 2 on pass and 3 on fail throws,
  // skipping 2 on pass and continuing on fail gives 2.
  const differ = (key: 'gotoLabel' | 'skipCount') => pass?.[key] !== undefined && fail?.[key] !== undefined && pass[key] !== fail[key]
  if (differ('gotoLabel'))
    throw new Error('Legacy conditional uses different goto labels on pass and fail, which is not supported.')
  if (differ('skipCount'))
    throw new Error('Legacy conditional uses different skip counts on pass and fail, which is not supported.')
  return {
    ...entry,
    onPass: pass?.action,
    onFail: fail?.action,
    gotoLabel: pass?.gotoLabel ?? fail?.gotoLabel ?? entry.gotoLabel,
    skipCount: pass?.skipCount ?? fail?.skipCount ?? entry.skipCount,
  }
}
