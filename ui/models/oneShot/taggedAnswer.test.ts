/*
 * Checks what is read from an answer whose output tags are complete, repeated, cut off or absent.
 */
import { expect, it } from 'vitest'
import { readTagged } from './taggedAnswer.ts'

/**
 * The closing tag in the second line belongs to the answer, so only the last one may end it.
 */
const text = '  - Use <b>\n  - Close `</output>`'

it.each([
  ['with remarks', `Sure!\n\n<output>\n${text}\n</output>\n\nLet me know.`, '- Use <b>\n- Close `</output>`'],
  ['after the empty tags', `<output></output>\n<output>${text}</output>`, '- Use <b>\n- Close `</output>`'],
  ['after a blank', '<output> - One\n  - Two </output>', '- One\n  - Two'],
  ['whose last tag is being written', '<output>One\nTwo</outp', 'One\nTwo'],
  ['whose last tag was cut off', 'Here:\n<output>One\nTwo', 'One\nTwo'],
  ['that is still to come', 'Here:\n<output>', ''],
  ['without tags', text, text],
  ['after empty tags alone', '<output></output>One', 'One'],
])('reads a text %s', (_, answer, expected) => {
  expect(readTagged(answer)).toBe(expected)
})
