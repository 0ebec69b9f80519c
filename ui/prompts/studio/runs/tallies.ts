/*
 * Turns judgements between runs into scores. `verdictsOf` splits one choice among several replies
 * into pairwise rows; `tallyBy` adds such rows up for whatever grouping the caller names, and
 * `findBestConfig` uses it with a whole configuration as the group. Nothing is stored here: the
 * functions work on the runs and verdicts they are given.
 */
import type { PromptComparisonRow } from '#ui/data/schema/schema.ts'
import type { NewComparison, PromptTestRun } from './testRunRows.ts'
import { formatPercent } from '#ui/core/i18n/languageFormats.ts'

export interface Tally { wins: number, losses: number, ties: number }

/** The model and settings whose replies fared best. */
export interface BestConfig extends Tally { modelName: string, temperature?: number, variableValues?: Record<string, string> | null }

type Verdict = Pick<PromptComparisonRow, 'firstRunId' | 'secondRunId' | 'outcome'>

/**
 * A function rather than a constant, because tallyBy increments the object it gets; a shared one
 * would mix the groups.
 */
export const noGames = (): Tally => ({ wins: 0, losses: 0, ties: 0 })

/** "75%"; "-" before the first game. */
export function winRate({ wins, losses, ties }: Tally): string {
  const games = wins + losses + ties
  return games ? formatPercent(wins / games * 100) : '-'
}

/** How the groups of runs fared against each other. Two runs of one group tell nothing about it. */
export function tallyBy<Run extends { id: string }>(
  runs: readonly Run[],
  verdicts: readonly Verdict[],
  groupOf: (run: Run) => string | undefined,
): Map<string, Tally> {
  // A run that is not in `runs` and a run without a group both come out as undefined below, so one
  // check skips either.
  const groups = new Map(runs.map(run => [run.id, groupOf(run)]))
  const tallies = new Map<string, Tally>()
  const count = (group: string, result: keyof Tally) => {
    const tally = tallies.get(group) ?? noGames()
    tally[result]++
    tallies.set(group, tally)
  }
  for (const { firstRunId, secondRunId, outcome } of verdicts) {
    const [first, second] = [groups.get(firstRunId), groups.get(secondRunId)]
    if (first === undefined || second === undefined || first === second)
      continue
    // Each counted verdict is entered once for either side: a win for one group is a loss for the
    // other, and a tie is a tie for both.
    count(first, outcome === 'tie' ? 'ties' : outcome === 'first' ? 'wins' : 'losses')
    count(second, outcome === 'tie' ? 'ties' : outcome === 'second' ? 'wins' : 'losses')
  }
  return tallies
}

/**
 * Needs at least one game, otherwise 0 / 0 gives NaN and spoils the sorting. findBestConfig passes
 * only tallies with a win.
 */
const shareOfWins = ({ wins, losses, ties }: Tally): number => wins / (wins + losses + ties)

/** Of one version: the highest win rate counts, then the number of wins. */
export function findBestConfig(versionId: string, runs: readonly PromptTestRun[], verdicts: readonly Verdict[]): BestConfig | undefined {
  // Runs with equal keys are scored together. The variables are sorted so that their order does
  // not matter, and null counts the same as no variables.
  const configOf = ({ versionId, providerId, modelId, temperature, variableValues }: PromptTestRun) =>
    JSON.stringify([versionId, providerId, modelId, temperature, Object.entries(variableValues ?? {}).sort()])
  // Uses the runs of all versions, since games against other versions count as well; the filter
  // for one version comes afterwards.
  const tallies = tallyBy(runs, verdicts, configOf)
  // Configurations without a win are dropped, so the result may be undefined. 2 wins of 2 beat 5
  // of 6, and 4 of 4 beat 2 of 2. On a full draw the run that stands earlier in `runs` is taken,
  // as the sort is stable.
  const [best] = runs.filter(run => run.versionId === versionId)
    .flatMap(run => tallies.get(configOf(run))?.wins ? { run, tally: tallies.get(configOf(run))! } : [])
    .sort((a, b) => shareOfWins(b.tally) - shareOfWins(a.tally) || b.tally.wins - a.tally.wins)
  return best && { ...best.tally, modelName: best.run.modelName, temperature: best.run.temperature, variableValues: best.run.variableValues }
}

/** One reply is better than each of the others, or, without a winner, all are alike. */
export function verdictsOf(
  { promptId, runIds, winnerId, isBlind }: { promptId: string, runIds: readonly string[], winnerId?: string, isBlind: boolean },
): NewComparison[] {
  // Each pair appears once, with the earlier id first. For a, b, c and the winner c this gives a-c
  // and b-c, both 'second'; a-b is left out because nothing was said about it. Without a winner,
  // all three pairs are ties.
  return runIds.flatMap((firstRunId, index) =>
    runIds
      .slice(index + 1)
      .filter(secondRunId => !winnerId || firstRunId === winnerId || secondRunId === winnerId)
      .map((secondRunId): NewComparison => ({
        promptId,
        firstRunId,
        secondRunId,
        isBlind,
        outcome: !winnerId ? 'tie' : firstRunId === winnerId ? 'first' : 'second',
      })),
  )
}

/** Two different ones, each as likely as any other. */
export function pickRandomPair<Run>(runs: readonly Run[], random: () => number = Math.random): [Run, Run] | undefined {
  if (runs.length < 2)
    return undefined
  const first = Math.floor(random() * runs.length)
  // Steps 1 to length - 1 places on from the first and wraps around, so it cannot land on the
  // first again. With 3 runs, first = 2 and a random 0.6, it is (2 + 1 + 1) % 3 = 1.
  const second = (first + 1 + Math.floor(random() * (runs.length - 1))) % runs.length
  return [runs[first]!, runs[second]!]
}
