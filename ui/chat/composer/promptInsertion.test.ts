/*
 * Checks the text and caret position that insertPromptText computes, without a text field.
 */
import { expect, it } from 'vitest'
import { insertPromptText } from './promptInsertion.ts'

// For 'Dear all' at 5, the caret ends at 5 plus the 6 letters of PROMPT, so 11. The index 99 is
// clamped to the length 3, where no sign is left to remove.
it.each([
  ['at the caret', 'Dear all', 5, false, 'Dear PROMPTall', 11],
  ['in place of the sign that asked for it', '/', 0, true, 'PROMPT', 6],
  ['in place of its wide form', '／', 0, true, 'PROMPT', 6],
  ['and leaves a sign that somebody wrote', 'a/b', 1, false, 'aPROMPT/b', 7],
  ['at the end when the caret is unknown', 'abc', null, false, 'abcPROMPT', 9],
  ['at the end when the text has become shorter', 'abc', 99, true, 'abcPROMPT', 9],
])('puts a prompt %s', (_, currentText, insertIndex, removeShortcut, text, caretPosition) => {
  expect(insertPromptText({ currentText, promptText: 'PROMPT', insertIndex, removeShortcut })).toEqual({ text, caretPosition })
})
