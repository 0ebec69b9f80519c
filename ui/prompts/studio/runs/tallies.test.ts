/*
 * Checks the tallies with one small set of runs and verdicts, shared by the grouping tests. The
 * win rate and the random pair are tested on their own, the latter with fixed numbers in place of
 * chance.
 */
import type { PromptTestRun } from './testRunRows.ts'
import { expect, it } from 'vitest'
import { findBestConfig, pickRandomPair, tallyBy, verdictsOf, winRate } from './tallies.ts'

const run = (id: string, versionId: string, modelName: string, temperature = 0.7) => ({ id, versionId, modelName, modelId: modelName, providerId: 'p', temperature }) as PromptTestRun
/**
 * 'c' and 'd' differ only in temperature, which makes them two configurations of the same version
 * and model.
 */
const runs = [run('a', 'v1', 'one'), run('b', 'v2', 'one'), run('c', 'v2', 'two'), run('d', 'v2', 'two', 0.1)]
const verdicts = [
  ...verdictsOf({ promptId: 'p', runIds: ['a', 'b', 'c'], winnerId: 'c', isBlind: false }),
  ...verdictsOf({ promptId: 'p', runIds: ['a', 'd'], isBlind: true }),
  { firstRunId: 'a', secondRunId: 'deleted', outcome: 'first' as const },
]

it('lets the best of many win against each other one, and counts only what differs', () => {
  expect(verdicts.slice(0, 3)).toMatchObject([{ firstRunId: 'a', secondRunId: 'c', outcome: 'second' }, { firstRunId: 'b', secondRunId: 'c', outcome: 'second' }, { firstRunId: 'a', secondRunId: 'd', outcome: 'tie' }])
  // 'b' against 'c' is missing here, as both belong to v2; the verdict on the deleted run is
  // missing too.
  expect(Object.fromEntries(tallyBy(runs, verdicts, ({ versionId }) => versionId))).toEqual({ v1: { wins: 0, losses: 1, ties: 1 }, v2: { wins: 1, losses: 0, ties: 1 } })
  expect(tallyBy(runs, verdicts, ({ modelName }) => modelName).get('two')).toEqual({ wins: 2, losses: 0, ties: 1 })
  // 'c' beat 'a' and 'b', while 'd' only tied, so the temperature of 0.7 wins.
  expect(findBestConfig('v2', runs, verdicts)).toMatchObject({ modelName: 'two', temperature: 0.7, wins: 2 })
  expect(findBestConfig('v1', runs, verdicts)).toBeUndefined()
})

// Ties count as games, so 1-1-1 is a third; 1 of 8 is 12.5% and rounds up.
it.each([[0, 0, 0, '-'], [3, 1, 0, '75%'], [1, 1, 1, '33%'], [1, 7, 0, '13%']])('shows %i wins, %i losses and %i ties as %s', (wins, losses, ties, rate) => {
  expect(winRate({ wins, losses, ties })).toBe(rate)
})

it('picks two different runs, each pair as likely as any other', () => {
  // With three runs, the first numbers choose index 0, 1 and 2, and the second ones a step of 1 or
  // 2, which covers all six ordered pairs.
  const pairs = [0, 0.4, 0.8].flatMap(first => [0, 0.6].map((second) => {
    const numbers = [first, second]
    return pickRandomPair(['a', 'b', 'c'], () => numbers.shift()!)!.join('')
  }))
  expect(pairs.sort()).toEqual(['ab', 'ac', 'ba', 'bc', 'ca', 'cb'])
  expect(pickRandomPair(['a'])).toBeUndefined()
})
