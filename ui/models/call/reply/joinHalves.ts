/** The head of the table in which a text ends, with the line below the names, or "". */
function findTableHead(text: string): string {
  const rows = text.split('\n')
  // The last row may be cut, or not begun.
  const last = rows.pop()!
  const begin = rows.findLastIndex(row => !row.startsWith('|')) + 1
  const line = rows.findIndex((row, index) => index > begin && /^\|[ :|]*-[ :|-]*$/.test(row))
  return line > 0 && /^(?:\||$)/.test(last) ? `${rows[line - 1]}\n${rows[line]}\n` : ''
}

/**
 * Puts the rest of a reply, as far as it has come, behind the half that is there. Many models that are asked to go on
 * open their code once more, name the columns again, and repeat the line that was cut.
 */
export function joinHalves(half: string): (rest: string) => string {
  const parts = half.split(/^[ \t]*((?:```|~~~).*\n)/m)
  const [fence, code] = parts.length % 4 === 3 ? parts.slice(-2) as [string, string] : ['', '']
  const tableHead = findTableHead(half)
  const line = half.slice(half.lastIndexOf('\n') + 1)

  return (rest) => {
    const text = rest.trimStart()
    // A fence without a language may close the code.
    const isOpened = /\w/.test(fence) && text.startsWith(fence)
    const body = isOpened ? text.slice(fence.length) : rest
    const head = isOpened ? code.slice(0, code.indexOf('\n') + 1) : tableHead
    const next = head && body.startsWith(head) ? body.slice(head.length) : body
    const repeated = [line, line.trimStart()].find(form => (isOpened ? /\w/ : /\p{L}.{3}/u).test(form) && next.startsWith(form))
    if (repeated)
      return half + next.slice(repeated.length)
    const isNewLine = next !== rest && line !== '' && !(/\p{L}$/u.test(line) && /^\p{Ll}/u.test(next))
    return half + (isNewLine ? '\n' : '') + next
  }
}
