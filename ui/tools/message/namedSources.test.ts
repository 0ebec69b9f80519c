/*
 * Checks that sources without a sourceType are left out once rtdId is set, while the others keep
 * numbers 2 and 3.
 */
import { expect, it } from 'vitest'
import { namedSources } from './namedSources.ts'

it.each([
  ['the provider alone', null, [1, 2, 3]],
  ['the program, too', 'search', [2, 3]],
])('lists once what was found when %s has searched', (_, rtdId, numbers) => {
  const sources = [{ id: 'ours' }, { sourceType: 'url', id: 'a' }, { sourceType: 'url', id: 'b' }]
  expect(namedSources({ rtdId, extras: { sources } }).map(({ number }) => number)).toEqual(numbers)
})
