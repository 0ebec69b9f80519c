import type { ACPFileDiff } from '#shared/agents/sessionEvents.ts'
import { FILE_HEADERS_ONLY, formatPatch, parsePatch, structuredPatch } from 'diff'

const LINE_LIMIT = 400
const CONTEXT_LINES = 3
/** A longer search for what two texts share would hold up the program. */
const SEARCH_LIMIT_MS = 20

/** Agents send parts of files without their last line break. The package passes this option on, though its types do not name it. */
const IGNORED_LAST_BREAK: object = { ignoreNewlineAtEof: true }

const linesOf = (text: string) => text ? text.replace(/\n$/, '').split('\n') : []

/** All from the first to the last difference as one change. */
function roughHunk(oldText: string, newText: string) {
  const [oldLines, newLines] = [linesOf(oldText), linesOf(newText)]
  const shorter = Math.min(oldLines.length, newLines.length)
  let start = 0
  while (start < shorter && oldLines[start] === newLines[start])
    start++
  let rest = 0
  while (rest < shorter - start && oldLines.at(-1 - rest) === newLines.at(-1 - rest))
    rest++
  const from = Math.max(0, start - CONTEXT_LINES)
  const end = oldLines.length - rest
  const lines = [
    ...oldLines.slice(from, start).map(line => ` ${line}`),
    ...oldLines.slice(start, end).map(line => `-${line}`),
    ...newLines.slice(start, newLines.length - rest).map(line => `+${line}`),
    ...oldLines.slice(end, end + CONTEXT_LINES).map(line => ` ${line}`),
  ]
  return { oldStart: from + 1, newStart: from + 1, lines }
}

/** Where two texts begin in their files, as line numbers. */
export interface FilePlace { oldStart: number, newStart: number }

interface Hunk extends FilePlace { lines: string[] }

function writeDiff(path: string, wholeHunks: readonly Hunk[]): ACPFileDiff {
  let room = LINE_LIMIT
  let omittedLines = 0
  const countAll = (sign: string) => wholeHunks.reduce((sum, { lines }) => sum + lines.filter(line => line.startsWith(sign)).length, 0)
  const hunks = wholeHunks.flatMap(({ oldStart, newStart, lines: wholeLines }) => {
    // Agents send parts of files, which say nothing about a file's last line.
    const allLines = wholeLines.filter(line => !line.startsWith('\\'))
    const lines = allLines.slice(0, room)
    room -= lines.length
    omittedLines += allLines.length - lines.length
    // The header counts the lines that follow, so a cut hunk needs a new one.
    const count = (marks: string) => lines.filter(line => marks.includes(line[0]!)).length
    return lines.length > 0 ? [{ oldStart, newStart, lines, oldLines: count(' -'), newLines: count(' +') }] : []
  })
  const diff = formatPatch({ oldFileName: path, newFileName: path, oldHeader: undefined, newHeader: undefined, hunks }, FILE_HEADERS_ONLY)
  return { path, diff, ...omittedLines > 0 && { omittedLines, lineCounts: { additions: countAll('+'), deletions: countAll('-') } } }
}

/** The change from one text to the other. Without a `place` the lines count from the beginning of the texts. */
export function unifiedDiff(path: string, oldText: string, newText: string, place: FilePlace = { oldStart: 1, newStart: 1 }): ACPFileDiff {
  const isOnlyLastBreak = `${oldText}\n` === newText || oldText === `${newText}\n`
  const patch = structuredPatch(path, path, oldText, newText, undefined, undefined, {
    context: CONTEXT_LINES,
    timeout: SEARCH_LIMIT_MS,
    ...!isOnlyLastBreak && IGNORED_LAST_BREAK,
  })
  const hunks = patch?.hunks ?? [roughHunk(oldText, newText)]
  return writeDiff(
    path,
    hunks.map(({ oldStart, newStart, lines }) => ({ oldStart: oldStart + place.oldStart - 1, newStart: newStart + place.newStart - 1, lines })),
  )
}

/** The change of one file as its agent has written it; nothing when the text is no such patch. */
export function readPatch(path: string, patch: string): ACPFileDiff | undefined {
  try {
    const [file, ...others] = parsePatch(patch)
    return file && file.hunks.length > 0 && others.length === 0 ? writeDiff(path, file.hunks) : undefined
  }
  catch {
    return undefined
  }
}
