/*
 * Pins down how `cleanTitle` gets a bare title out of a model's wordy answer.
 */
import { expect, it } from 'vitest'
import { cleanTitle } from './conversationTitle.ts'

// Quotes go only where they wrap the whole title. A refusal gives `''`, which `writeTitle` counts
// as no title.
it.each([
  ['"Weekend in Lisbon"\nI hope this fits!', 'Weekend in Lisbon'],
  ['<think>Hm</think># **Title: “Weekend in Lisbon”**', 'Weekend in Lisbon'],
  ['**Title:** `Weekend`', 'Weekend'],
  ['Meaning of "Saudade"', 'Meaning of "Saudade"'],
  ['"Foo" and "Bar"', '"Foo" and "Bar"'],
  ['What `**kwargs` does in C#', 'What `**kwargs` does in C#'],
  ['Here is a title:\n\nWeekend', 'Weekend'],
  ['I cannot help with that.', ''],
])('makes of %j the title %j', (answer, title) => {
  expect(cleanTitle(answer)).toBe(title)
})
