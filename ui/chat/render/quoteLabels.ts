/** What opens a flowchart. Settings above it may hold a line `flowchart:`. */
const OPENING = /^[ \t]*(?:graph|flowchart)(?=[\s;-]|$)/m

/** A model may repeat brackets without end. */
const MAX_LENGTH = 1000
const REMARK = String.raw`%%(?!\{)|[ \t](?:\/\/|#\s)`

/** Finds remarks and labels, or the bracket behind which a label begins. Quoted text, styles and clicks are passed over. */
const NEXT = new RegExp([
  '"[^"]*"',
  String.raw`(?<remark>(?:${REMARK}|^\/\/|^#\s).*)`,
  String.raw`(?:^|;)[ \t]*(?:class|classDef|click|linkStyle|style)\s(?:(?!${REMARK})[^;"\n])*`,
  String.raw`^[ \t]*subgraph\s(?=(?<title>[^"([\n]*\((?:(?!;|${REMARK}).)*))`,
  String.raw`(?:(?<=[\p{L}\p{M}\p{N}_])|^[ \t]*subgraph\s[^"([\n]*(?=\[))(?<bracket>[[({>])`,
  String.raw`(?:-{2,}[>xo-]|={2,}[>xo=]|-\.+-[>xo]?)(?:[ \t]*\|(?=(?<barred>(?:[^|\n]|\|\|)+)\|))?`,
  String.raw`--(?=(?<thin>(?:(?!--\s).){1,${MAX_LENGTH}}?)(?:-{2,}[>-]|--[xo]\s))`,
  String.raw`==(?=(?<thick>.{1,${MAX_LENGTH}}?)(?:={2,}[>=]|==[xo]\s))`,
  String.raw`-\.(?=(?<dotted>.{1,${MAX_LENGTH}}?)(?:\.+->|\s-?\.+-))`,
].join('|'), 'gmu')

/** The longer ones come first. */
const BRACKETS = String.raw`((( )))|(( ))|([ ])|(- -)|[( )]|[[ ]]|{{ }}|[/ /]|[/ \]|[\ \]|[\ /]|[ ]|( )|{ }|> ]`
  .split('|')
  .map(pair => pair.split(' ') as [string, string])
const PARTNERS: Record<string, string> = { '(': ')', '[': ']', '{': '}' }
const BEHIND_NODE = new RegExp(String.raw`[ \t]*(?:$|[;&]|:::|${REMARK}|[<xo]?(?:--|==|-\.)|~~~)`, 'my')
const LINK = /--[>-]|==>|\.->/

function isEnd(text: string, at: number, bracket: string): boolean {
  if (!text.startsWith(bracket, at))
    return false
  BEHIND_NODE.lastIndex = at + bracket.length
  return BEHIND_NODE.test(text)
}

/** Finds the bracket that ends a node's label. Others may stand within the label, also single ones as in `1) Open` and `[0, 1)`. */
function findEnd(text: string, start: number, bracket: string): number | undefined {
  const quoted = text[start] === '"' ? text.indexOf('"', start + 1) + 1 : 0
  if (quoted && text.startsWith(bracket, quoted))
    return quoted
  const isLong = bracket.length > 1
  const own = bracket.at(-1)!
  const open: Record<string, number> = { ')': 0, ']': 0, '}': 0 }
  let hasStray = false
  let inner: number | undefined
  for (let at = start; at < start + MAX_LENGTH; at++) {
    const sign = text[at]
    if (!sign || sign === '\n')
      break
    if (isEnd(text, at, bracket)) {
      // Nobody can tell whether `f(x) --> g(y)` is one label or two.
      if (open[own] === 0)
        return inner && LINK.test(text.slice(inner, at)) ? undefined : at
      inner ??= at
    }
    const partner = PARTNERS[sign]
    if (partner)
      open[partner]!++
    else if (open[sign])
      open[sign]--
    else if (isLong && open[sign] === 0 && (sign === bracket[0] || isEnd(text, at, own)))
      return // `[(optional) Login (web)]` is no database.
    else if (sign === own)
      hasStray = true
  }
  // Such a label leaves a bracket open. With a link or a stray bracket in it, it would be two nodes.
  return isLong || hasStray || LINK.test(text.slice(start, inner)) ? undefined : inner
}

function findNodeLabel(text: string, at: number): [start: number, end: number] | undefined {
  for (const [opening, closing] of BRACKETS) {
    const start = at + opening.length
    const end = text.startsWith(opening, at) ? findEnd(text, start, closing) : undefined
    if (end)
      return [start, end]
  }
}

export function quote(label: string): string {
  const text = label.trim()
  // In `"Yes" or "No"` the quotes at both ends belong to the words.
  const isQuoted = /^".*"$/s.test(text) && !/^"[^"]*[\p{L}\p{N}.!?]"(?:[^"]*"[^"]*")+$/u.test(text)
  // Quotes around backticks would make markdown of `__init__`.
  const words = isQuoted ? text.slice(1, -1) : text.replace(/^`/, '#96;')
  return text ? `"${words.replace(/\\?"/g, '#quot;')}"` : label
}

/** Models write `A[User (browser)]`, which can only be drawn with quotes around the label, and remarks behind a line, which cannot be drawn at all. */
export function quoteLabels(text: string): string {
  const opening = OPENING.exec(text)
  if (!opening)
    return text
  let result = ''
  let at = 0
  NEXT.lastIndex = opening.index + opening[0].length
  for (let found = NEXT.exec(text); found; found = NEXT.exec(text)) {
    const { remark, bracket, title, barred, thin, thick, dotted } = found.groups!
    const label = title ?? barred ?? thin ?? thick ?? dotted ?? ''
    const { lastIndex } = NEXT
    const place = bracket ? findNodeLabel(text, lastIndex - 1) : [lastIndex, lastIndex + label.length] as const
    // Where a label has no end, nothing can be drawn.
    if (!place)
      break
    const [start, end] = place
    result += remark ? text.slice(at, found.index) : text.slice(at, start) + quote(text.slice(start, end))
    at = NEXT.lastIndex = end
  }
  return result + text.slice(at)
}
