/*
 * Checks the order in which matching commands are listed, and that an empty query returns the list
 * as it was.
 */
import { expect, it } from 'vitest'
import { findCommands } from './useSlashCommands.ts'

it('puts the command that was written first, before those that only mention it', () => {
  // "loop" matches by its description alone and so comes last; "review" matches nowhere and is
  // left out.
  const commands = [{ name: 'autocompact', description: 'Sets when to compact' }, { name: 'loop', description: 'Runs compact again' }, { name: 'Compact-all' }, { name: 'compact' }, { name: 'review' }]
  expect(findCommands(commands, 'Compact').map(({ name }) => name)).toEqual(['compact', 'Compact-all', 'autocompact', 'loop'])
  expect(findCommands(commands, '')).toEqual(commands)
})
