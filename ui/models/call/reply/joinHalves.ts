/** The names of the columns, where a text ends within a table. */
const TABLE_HEAD = /(?:^|\n)(\|.*\n\|[ :|]*-[ :|-]*\n)(?:\|.*\n)*(?:\|.*)?$/

/** Half a reply with its rest. Many models that are asked to go on open their code once more, name the columns again, and repeat the line that was cut. */
export function joinHalves(half: string, rest: string): string {
  const parts = half.split(/^[ \t]*((?:```|~~~).*\n)/m)
  const [fence, code] = parts.length % 4 === 3 ? parts.slice(-2) as [string, string] : ['', '']
  const text = rest.trimStart()
  // A fence without a language may close the code.
  const isOpened = /\w/.test(fence) && text.startsWith(fence)
  const body = isOpened ? text.slice(fence.length) : rest
  const head = isOpened ? code.slice(0, code.indexOf('\n') + 1) : TABLE_HEAD.exec(half)?.[1]
  const next = head && body.startsWith(head) ? body.slice(head.length) : body
  const line = half.slice(half.lastIndexOf('\n') + 1)
  const repeated = [line, line.trimStart()].find(form => (isOpened ? /\w/ : /\p{L}.{3}/u).test(form) && next.startsWith(form))
  if (repeated)
    return half + next.slice(repeated.length)
  const isNewLine = next !== rest && line !== '' && !(/\p{L}$/u.test(line) && /^\p{Ll}/u.test(next))
  return half + (isNewLine ? '\n' : '') + next
}
