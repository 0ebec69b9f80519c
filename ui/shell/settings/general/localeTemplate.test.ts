/*
 * Checks that a template keeps the shape of the catalogue with its texts blanked, that blanks are
 * dropped when it comes back, and that a file is told apart by how many of its top-level keys fit.
 */
import { expect, it } from 'vitest'
import { emptyTemplate, filledTexts, isTranslation } from './localeTemplate.ts'

it('gives a translator every key, and takes back what was filled in', () => {
  const template = emptyTemplate({ save: 'Save', kit: { close: 'Close', days: ['Mon', 'Tue'] } })
  expect(template).toEqual({ save: '', kit: { close: '', days: ['', ''] } })
  // A section stays even when nothing in it is filled in, hence the empty kit.
  expect(filledTexts({ ...template, save: 'Sichern' })).toEqual({ save: 'Sichern', kit: {} })
})

it.each([
  ['a translation with a section of an older version', { save: 'Sichern', kit: {}, old: {} }, true],
  ['the settings of something else', { name: 'x', version: '1', type: 'module' }, false],
  ['a section of the same name that is none', { kit: 'x' }, false],
  ['nothing', {}, false],
])('tells a translation from any other file: %s', (_, messages, expected) => {
  // More than half of the keys must match in type: the first case has 2 of 3, the second only
  // "name", 1 of 3. No keys at all gives 0 > 0, which is false.
  expect(isTranslation(messages, { save: 'Save', name: 'Name', kit: { close: 'Close' } })).toBe(expected)
})
