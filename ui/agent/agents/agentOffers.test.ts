/*
 * Checks which commands are offered for a folder after two offers were kept for the same agent.
 */
import { expect, it } from 'vitest'
import { commandsOf, keepOffer } from './agentOffers.ts'

it('offers the commands of the folder, and in an unknown one those of the last', () => {
  const keep = (name: string, folder: string) => keepOffer('claude', { configOptions: [], modeState: { availableModes: [], currentModeId: null }, availableCommands: [{ name }] }, folder)
  const namesIn = (folder: string) => commandsOf('claude', folder).map(({ name }) => name)
  keep('deploy', '/shop')
  keep('publish', '/blog')
  // The worktree counts as `/shop`, while `/new` has no entry and gets the list of `/blog`, which
  // was kept last.
  expect(['/shop', '/shop/.vorn/worktrees/calm-fox', '/new'].map(namesIn)).toEqual([['deploy'], ['deploy'], ['publish']])
})
