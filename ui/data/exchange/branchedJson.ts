interface Branched { branches?: readonly Branched[] }

/** JSON of a record with messages below messages. A long chat is nested deeper than `JSON.stringify` can go in every browser. */
export function stringifyBranched(record: Branched): string {
  const parts: string[] = []
  const waiting: (Branched | string)[] = [record]
  while (waiting.length > 0) {
    const next = waiting.pop()!
    if (typeof next === 'string') {
      parts.push(next)
      continue
    }
    const { branches, ...own } = next
    const text = JSON.stringify(own)
    if (!branches) {
      parts.push(text)
      continue
    }
    parts.push(text === '{}' ? '{' : `${text.slice(0, -1)},`, '"branches":[')
    waiting.push(']}', ...branches.flatMap((branch, index) => index > 0 ? [',', branch] : [branch]).reverse())
  }
  return parts.join('')
}
