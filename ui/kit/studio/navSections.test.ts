/*
 * Checks that sections follow runs of a group, and that an item is active on its own path and
 * below it.
 */
import { expect, it } from 'vitest'
import { cutNavSections, isNavItemActive } from './navSections.ts'

it('heads every run of one group', () => {
  const items = ['A', 'A', 'B', 'A'].map((group, index) => ({ key: String(index), label: '', icon: '', group }))
  expect(cutNavSections(items).map(({ group, items: { length } }) => `${group}${length}`)).toEqual(['A2', 'B1', 'A1'])
})

// `models-x` begins with the same letters, but no slash follows `models`.
it.each([['/settings/models', true], ['/settings/models/x', true], ['/settings/models-x', false]])('on %s the item "models" is active: %s', (path, expected) => {
  expect(isNavItemActive(path, '/settings', 'models')).toBe(expected)
})
