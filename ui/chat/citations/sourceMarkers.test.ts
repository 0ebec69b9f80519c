/*
 * Checks both uses of the markers that name a reply's sources: cutting them from the shown text
 * and reading the ids out of them. The tables pair an input with its exact result, so a marker
 * left over and an ordinary sentence or code line lost both fail. One text is also fed in
 * character by character, as a stream would deliver it.
 */
import { expect, it } from 'vitest'
import { extractMessageSourceIds } from './sourceIds.ts'
import { stripSourceMarkersFromText } from './sourceMarkers.ts'

const code = '```python\na = 1\n\n\nb = 2\nsource_ids: x\n```'

// The row of 300,000 blanks is about time: the lookbehind in DRESS lets the search for trailing
// dress start only where a run begins, else it would be tried from every blank.
it.each([
  ['lines at the end', 'Answer.\nSOURCE_IDS_USED: [att_1, att_2]\nVORN_MEDIA_IDS: [img_1]\nVORN_DOCUMENT_IDS: []', 'Answer.'],
  ['a block between paragraphs', 'One.\n\n[sources_used]\na, b\n[/sources_used]\n\nTwo.', 'One.\n\nTwo.'],
  ['a block in a fence of its own', 'One.\n\n```\nsource_ids: a\n```', 'One.'],
  ['markers in lists, quotes and code signs', 'One.\n\n- `source_ids: a`\n> **VORN_MEDIA_IDS: [b]**', 'One.'],
  ['nothing from code', `${code}\n\nsource_ids: a`, code],
  ['ids in the forms that they have here', 'One.\nSource used: att_1, 0a1b2c3d-0000-4000-8000-0123456789ab', 'One.'],
  ...['WHO report 2023, page 4', 'Wikipedia', 'RFC2119', 'https://www.who.int/news/2023'].map(said => ['nothing that is said to the reader', `Source used: ${said}\nsource_ids: a`, `Source used: ${said}`]),
  ['nothing from a line that is nearly all gap', `Source${' '.repeat(300_000)}a`, `Source${' '.repeat(300_000)}a`],
  ['nothing where there is no marker', `The source:\n\n\n\n${code}\n\n`, `The source:\n\n\n\n${code}\n\n`],
])('removes %s', (_, text, shown) => {
  expect(stripSourceMarkersFromText(text)).toBe(shown)
})

it('shows no part of a marker while it is written', () => {
  const text = 'Answer.\nSOURCE_IDS_USED: [a]\n[sources_used]\na\n[/sources_used]'
  // Starts at "S" because "Answer.\n" alone has neither a marker nor the beginning of one and
  // would come back with its line break.
  for (let length = 'Answer.\nS'.length; length <= text.length; length++)
    expect(stripSourceMarkersFromText(text.slice(0, length), { isStreaming: true })).toBe('Answer.')
})

it('reads which sources a reply names, each once', () => {
  const text = 'Answer.\n- **SOURCE_IDS_USED: [att_1, "att_2"]**\nVORN_MEDIA_IDS: [img_1]\n[[vorn_docs:d1]]\n[sources_used]\n- a\n- b\n[/sources_used]'
  expect(extractMessageSourceIds(text)).toEqual({ sourceIds: ['a', 'b', 'att_1', 'att_2', 'img_1', 'd1'], mediaIds: ['img_1'], documentIds: ['d1'] })
  expect(stripSourceMarkersFromText(text)).toBe('Answer.')
})

it.each([
  'It costs 40 euros. SOURCE_IDS_USED: [a, b]',
  'It costs 40 euros (source ids: ["a"]), or 50 (source_ids: ["b"]).',
  'It costs 40 euros. [vorn_attachments_inline]a, b[/vorn_attachments_inline]',
])('reads them within a line, too: %s', (text) => {
  // Only the reading is checked: in the first two texts the marker does not begin the line, so
  // isSourceMarkerLine does not match.
  expect(extractMessageSourceIds(text).sourceIds).toEqual(['a', 'b'])
})
