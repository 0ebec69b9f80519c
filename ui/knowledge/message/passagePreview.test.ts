// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { previewOfPassage } from './passagePreview.ts'

// Column names go only when a line holding nothing but … follows them, so the meeting, whose …
// ends a longer line, stays whole. Markup without any words is shown as it is.
it.each([
  ['page.html', 'class="times">The <b>ferry</b> leaves<br>at 9 &amp; 10.<style>p { color: red }</style><p', 'The ferry leaves at 9 & 10.'],
  ['page.xhtml', '<div/>', '<div/>'],
  ['notes.md', 'Use <b> for bold', 'Use <b> for bold'],
  ['list.csv', 'No;Name;Price\n…\n7;Lamp;9.50', '7;Lamp;9.50'],
  ['sheet.pdf', '  at 25 °C\nMin  Typ  Max\n…\n60  120  150', '60  120  150'],
  ['meeting.txt', 'Ann Lee   12:05 …\nWe sail.', 'Ann Lee   12:05 …\nWe sail.'],
])('of %s with %j shows %j', (fileName, chunkText, shown) => {
  expect(previewOfPassage({ chunkText, metadata: { documentMetadata: { fileName } } })).toBe(shown)
})
