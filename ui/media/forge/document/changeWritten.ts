import { diffArrays } from 'diff'

/** Comparing texts that have less in common takes seconds. */
export const MOST_CHANGES = 1000

interface Change { from: number, to: number, text: string }

/** Words, and each other sign by itself. */
const partsOf = (text: string): string[] => text.match(/[\p{L}\p{M}\p{N}]+|[\s\S]/gu) ?? []

/** What makes the second text of the first one, in its order. */
function changesBetween(first: string, second: string, start = 0): Change[] {
  let at = start
  const compared = diffArrays(partsOf(first), partsOf(second), { maxEditLength: MOST_CHANGES })
  if (!compared) {
    const [lines, others] = [first, second].map(text => text.split(/(?<=\n)(?!\s*\n)/)) as [string[], string[]]
    // The editor may write another sign before each item of a long list.
    return lines.length > 1 && lines.length === others.length
      ? lines.flatMap((line, index) => changesBetween(line, others[index]!, (at += line.length) - line.length))
      : [{ from: start, to: start + first.length, text: second }]
  }
  const changes: Change[] = []
  for (const { added, removed, value } of compared) {
    const text = value.join('')
    if (!added && !removed) {
      at += text.length
      continue
    }
    if (changes.at(-1)?.to !== at)
      changes.push({ from: at, to: at, text: '' })
    const change = changes.at(-1)!
    if (added)
      change.text += text
    else
      change.to = at += text.length
  }
  return changes
}

/** Does to a paragraph as it was written what was done to it in the editor, which had written it as `before`. Where both differ from that, the editor's text holds. */
export function changeWritten(written: string, before: string, after: string): string {
  const edits = changesBetween(before, after)
  const own = changesBetween(before, written).filter(({ from, to }) => !edits.some(edit => edit.from < to && from < edit.to))
  let text = ''
  let at = 0
  for (const change of [...own, ...edits].sort((a, b) => a.from - b.from || a.to - b.to)) {
    text += before.slice(at, change.from) + change.text
    at = change.to
  }
  return text + before.slice(at)
}
