/*
 * Runs key sequences through the vim keys on a plain string and compares the text, caret and mode
 * that come out. The helper does what an editor has to do with each step: apply the edit, then
 * take over mode and caret, then let the caret rest on a letter in normal mode.
 */
import { expect, it } from 'vitest'
import { createVimKeys } from './vimKeys.ts'

/** The text after some keys in normal mode, with the caret as "|". */
function type(marked: string, keys: string): string {
  const vim = createVimKeys()
  let text = marked.replace('|', '')
  let caret = marked.indexOf('|')
  let mode = 'normal'
  for (const key of keys) {
    const step = vim.press(key, text, caret)
    if (step.edit)
      text = text.slice(0, step.edit.from) + step.edit.insert + text.slice(step.edit.to)
    // An unfinished command gives an empty step, so mode and caret stay as they were until the
    // keys are complete.
    mode = step.mode ?? mode
    caret = step.caret ?? caret
    if (mode === 'normal')
      caret = vim.rest(text, caret)
  }
  return `${text.slice(0, caret)}|${text.slice(caret)}${mode === 'insert' ? ' (insert)' : ''}`
}

// The cases include the edges: the last line, an empty text, a letter of two places, and "dz",
// which is no command and is dropped so that the "x" after it works.
it.each([
  ['|one two', 'w', 'one |two'],
  ['one |two', 'dw', 'one| '],
  ['|one two\nthree', 'wdw', 'one| \nthree'],
  ['|one.two three', '2w', 'one.|two three'],
  ['|one two three', '2dw', '|three'],
  ['o|ne two', 'cw', 'o| two (insert)'],
  ['o|ne two', 'ciw', '| two (insert)'],
  ['one\ntw|o\nthree', 'dd', 'one\n|three'],
  ['one\ntw|o', 'dd', '|one'],
  ['on|e', 'dd', '|'],
  ['|one\ntwo\nthree', 'ddp', 'two\n|one\nthree'],
  ['lo|ng line\na\nlong line', 'j', 'long line\n|a\nlong line'],
  ['a\nb\n|c', 'ggdG', '|'],
  ['|say (this)', 'f(lD', 'say |('],
  ['|abc', '$r!', 'ab|!'],
  ['|', 'rx', '|'],
  ['|👍ok', 'x', '|ok'],
  ['ab|c', '10hi', '|abc (insert)'],
  ['  |a', 'o', '  a\n| (insert)'],
  ['|abc', 'dzx', '|bc'],
  ['|a,b,c', 'd2t,', '|,c'],
  ['|a,b,c', '2t,', 'a,|b,c'],
])('turns %j by "%s" into %j', (before, keys, after) => {
  expect(type(before, keys)).toBe(after)
})
