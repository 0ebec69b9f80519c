import type { ACPFileDiff } from '#shared/agents/sessionEvents.ts'

export interface ChangedFile { path: string, diffs: ACPFileDiff[], additions: number, deletions: number }

/** Changed lines of a unified diff, without its headers. */
function countDiffLines(diff: string): { additions: number, deletions: number } {
  const lines = diff.slice(Math.max(0, diff.search(/^@@ /m))).split('\n')
  const count = (sign: string) => lines.filter(line => line.startsWith(sign)).length
  return { additions: count('+'), deletions: count('-') }
}

/** Changes file by file. Each shows for itself: a later one may undo an earlier one. */
export function changedFilesOf(diffs: readonly ACPFileDiff[]): ChangedFile[] {
  return [...Map.groupBy(diffs, ({ path }) => path)].map(([path, diffs]) => {
    const counts = diffs.map(({ diff, lineCounts }) => lineCounts ?? countDiffLines(diff))
    return {
      path,
      diffs,
      additions: counts.reduce((sum, { additions }) => sum + additions, 0),
      deletions: counts.reduce((sum, { deletions }) => sum + deletions, 0),
    }
  })
}
