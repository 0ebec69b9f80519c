import type { LockDialog } from './passphraseProblem.ts'
import { expect, it } from 'vitest'
import { passphraseProblem } from './passphraseProblem.ts'

it.each<[LockDialog, string, string, string, string | undefined]>([
  ['setup', '', '1234567', '1234567', 'errorMinLength'],
  ['setup', '', '12345678', '12345678', undefined],
  ['setup', '', '12345678', '12345679', 'errorMismatch'],
  ['rotate', '', '12345678', '12345678', 'errorInvalid'],
  ['rotate', 'x', '1234567', '1234567', 'errorInvalid'],
  ['rotate', 'x', '12345678', '', 'errorMismatch'],
  ['rotate', 'x', '12345678', '12345678', undefined],
  ['disable', '', '', '', 'enterPassphrase'],
  ['unlock', 'x', '', '', undefined],
])('in the dialog "%s" with "%s", "%s" and "%s"', (dialog, current, next, confirmation, problem) => {
  expect(passphraseProblem(dialog, { current, next, confirmation })).toBe(problem && `settings.workspaceLock.${problem}`)
})
