import type { WorkspaceGitLineSelection, WorkspaceGitSide } from '#shared/git/workspaceGit.ts'

/** Changed lines without others between them: their numbers on both sides, and the number that follows. */
interface ChangeRun extends Record<'-' | '+', { start: number, end: number }> {
  index: number
}

/** A line that was added or removed, or that stands on both sides. */
interface DiffLine {
  sign: '+' | '-' | ' '
  text: string
  /** The last line of its file, without a line break. */
  isUnended?: boolean
  /** For a line on both sides, the run before it. */
  run: ChangeRun
  /** Its number in the old file for a removed line, else in the new one. */
  number: number
}

interface Hunk { oldStart: number, newStart: number, lines: DiffLine[] }

interface FileDiff { header: string[], hunks: Hunk[] }

export type LineChoice = (line: DiffLine) => boolean

const ABSENT = '/dev/null'

/** Reads the diff of one file. */
function parseDiff(diff: string): FileDiff {
  const rows = diff.split('\n')
  const end = rows.findIndex(row => row.startsWith('@@ '))
  const header = rows.slice(0, end < 0 ? rows.length : end)
  const hunks: Hunk[] = []
  let run: ChangeRun = { 'index': -1, '-': { start: 0, end: 0 }, '+': { start: 0, end: 0 } }
  for (let at = header.length; at < rows.length - 1;) {
    const numbers = rows[at++]!.match(/^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/)
    // The diff of a file that became a link, or the other way round, has two parts.
    if (!numbers)
      throw new Error('This change can only be taken as a whole')
    const [oldStart, oldCount, newStart, newCount] = numbers.slice(1).map(number => Number(number ?? 1)) as [number, number, number, number]
    const next = { '-': oldStart, '+': newStart }
    const lines: DiffLine[] = []
    // Only the counts tell where a hunk ends: a removed line may look like a header.
    while (next['-'] < oldStart + oldCount || next['+'] < newStart + newCount || rows[at]?.startsWith('\\')) {
      const row = rows[at++]!
      const sign = row[0] as DiffLine['sign'] | '\\'
      if (sign === '\\') {
        lines.at(-1)!.isUnended = true
        continue
      }
      if (sign !== ' ' && (lines.at(-1)?.sign ?? ' ') === ' ')
        run = { 'index': run.index + 1, '-': { start: next['-'], end: next['-'] }, '+': { start: next['+'], end: next['+'] } }
      lines.push({ sign, text: row.slice(1), run, number: next[sign === '-' ? '-' : '+'] })
      if (sign !== ' ') {
        run[sign].end = ++next[sign]
        continue
      }
      next['-']++
      next['+']++
    }
    hunks.push({ oldStart, newStart, lines })
  }
  return { header, hunks }
}

interface SelectionEnd { sign: '+' | '-', number: number }

/** Below (positive) or above the end of a selection, in a diff that shows one line under the other. */
function compareInColumn({ sign, number, run }: DiffLine, end: SelectionEnd): number {
  if (sign === end.sign)
    return number - end.number
  return (sign === '+' ? run['-'].end : run['+'].start) > end.number ? 1 : -1
}

/** The same in a diff that shows the new lines beside the old ones. */
function compareInRows(line: DiffLine, end: SelectionEnd): number {
  const beside = line.run[end.sign]
  if (line.sign === ' ' || line.sign === end.sign || end.number < beside.start || end.number >= beside.end)
    return compareInColumn(line, end)
  return (line.number - line.run[line.sign].start) - (end.number - beside.start)
}

/** Chooses the lines that lie between both ends in either view of the diff. */
export function chooseLines({ startLine, endLine, side, endSide = side }: WorkspaceGitLineSelection): LineChoice {
  const signOf = (chosen: WorkspaceGitSide) => chosen === 'additions' ? '+' : '-'
  const [start, end] = [{ sign: signOf(side), number: startLine }, { sign: signOf(endSide), number: endLine }] as const
  return line => (side !== endSide || line.sign === start.sign)
    && [compareInColumn, compareInRows].every(compare => compare(line, start) * compare(line, end) <= 0)
}

/**
 * The chosen lines of a diff as a patch for the file as it stands on the diff's old side, or on its
 * new side, from which they are then taken back. Nothing when none is chosen.
 */
export function buildPatch(diff: string, isChosen: LineChoice, takesBack = false): string | undefined {
  const { header, hunks } = parseDiff(diff)
  const added = takesBack ? '-' : '+'
  const changes = hunks.flatMap(({ lines }) => lines.filter(({ sign }) => sign !== ' '))
  const chosen = new Set(changes.filter(isChosen))
  if (chosen.size === 0)
    return undefined

  const rows: string[] = []
  let growth = 0
  for (const { oldStart, newStart, lines } of hunks) {
    if (!lines.some(line => chosen.has(line)))
      continue
    const patched = endLines(splitRuns(lines).flatMap(run => patchRun(run)))
    const before = patched.filter(({ sign }) => sign !== '+').length
    const after = patched.filter(({ sign }) => sign !== '-').length
    const given = takesBack ? newStart : oldStart
    // An empty side is numbered by the line before it.
    const start = before ? given : given + 1
    rows.push(`@@ -${given},${before} +${start + growth - (after ? 0 : 1)},${after} @@`)
    for (const { sign, text, isUnended } of patched)
      rows.push(sign + text, ...isUnended ? ['\\ No newline at end of file'] : [])
    growth += after - before
  }
  return [...buildHeader(header, takesBack, chosen.size === changes.length), ...rows, ''].join('\n')

  /** Lines that are not chosen stay as they are in the file. */
  function patchRun(run: DiffLine[]): DiffLine[] {
    const present = run.filter(({ sign }) => sign !== added).map(line => ({ ...line, sign: chosen.has(line) ? '-' as const : ' ' as const }))
    const coming = run.filter(line => line.sign === added && chosen.has(line)).map(line => ({ ...line, sign: '+' as const }))
    // New lines replace the removed ones; without such they stand where the diff shows them.
    const lastRemoved = present.findLastIndex(({ sign }) => sign === '-')
    const place = lastRemoved >= 0 ? lastRemoved + 1 : takesBack ? 0 : present.length
    return [...present.slice(0, place), ...coming, ...present.slice(place)]
  }
}

/** Each run of changes, and each line between them. */
function splitRuns(lines: DiffLine[]): DiffLine[][] {
  const parts: DiffLine[][] = []
  for (const line of lines) {
    const last = parts.at(-1)
    if (line.sign !== ' ' && last && last[0]!.sign !== ' ')
      last.push(line)
    else
      parts.push([line])
  }
  return parts
}

/** Gives a line break to what is no longer the last line of the file. */
function endLines(lines: DiffLine[]): DiffLine[] {
  const last = lines.findLastIndex(({ sign }) => sign !== '-')
  return lines.flatMap((line, index) => {
    if (!line.isUnended || line.sign === '-' || index >= last)
      return [line]
    const ended = { ...line, sign: '+' as const, isUnended: false }
    return line.sign === '+' ? [ended] : [{ ...line, sign: '-' as const }, ended]
  })
}

/** A file is deleted only when all its lines are chosen. A change of its mode is never among them. */
function buildHeader(header: string[], takesBack: boolean, isWhole: boolean): string[] {
  const nameAfter = (start: string) => header.findLast(row => row.startsWith(start))!.slice(start.length)
  const names = [nameAfter('--- '), nameAfter('+++ ')]
  const mode = header.find(row => /^(?:new|deleted) file mode /.test(row))?.split(' ').at(-1)
  const [before, after] = takesBack ? names.toReversed() : names
  const name = names.findLast(name => name !== ABSENT)!.replace(/^("?)[ab]\//, '$1a/')
  const [oldName, newName] = [name, name.replace(/^("?)a\//, '$1b/')]
  if (before === ABSENT)
    return [header[0]!, `new file mode ${mode}`, `--- ${ABSENT}`, `+++ ${newName}`]
  if (after === ABSENT && isWhole)
    return [header[0]!, `deleted file mode ${mode}`, `--- ${oldName}`, `+++ ${ABSENT}`]
  return [header[0]!, `--- ${oldName}`, `+++ ${newName}`]
}
