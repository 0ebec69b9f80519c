/*
 * Runs the passphrase check over a table of dialog, current, new and repeated passphrase, with the
 * expected field and message name last.
 */
import type { LockDialog, Passphrases } from './passphraseProblem.ts'
import { expect, it } from 'vitest'
import { passphraseProblem } from './passphraseProblem.ts'

it.each<[LockDialog, string, string, string, [keyof Passphrases, string]?]>([
  ['setup', '', '1234567', '1234567', ['next', 'errorMinLength']],
  ['setup', '', '12345678', '12345678'],
  ['setup', '', '12345678', '12345679', ['confirmation', 'errorMismatch']],
  ['rotate', '', '12345678', '12345678', ['current', 'enterPassphrase']],
  ['rotate', 'x', '1234567', '1234567', ['next', 'errorMinLength']],
  ['rotate', 'x', '12345678', '', ['confirmation', 'errorMismatch']],
  ['rotate', 'x', '12345678', '12345678'],
  ['disable', '', '', '', ['current', 'enterPassphrase']],
  ['unlock', 'x', '', ''],
])('in the dialog "%s" with "%s", "%s" and "%s"', (dialog, current, next, confirmation, problem) => {
  // A row without a fifth entry leaves `problem` undefined, so the expected value is undefined
  // too, and the check has to answer nothing for it.
  expect(passphraseProblem(dialog, { current, next, confirmation })).toEqual(problem && { field: problem[0], message: `settings.workspaceLock.${problem[1]}` })
})
