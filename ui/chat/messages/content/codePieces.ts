/** Long code gets its colours piece by piece: each word becomes an element, and more at once would hold up the page. */
const LINES_OF_PIECE = 100
const LETTERS_OF_PIECE = 10_000

export const codeOf = (pre: HTMLElement): HTMLElement | null => pre.querySelector('[data-code-content]')

export interface CodePiece {
  element: HTMLElement
  /** The piece's first line; `to` is the first one behind it. */
  from: number
  to?: number
}

/** The first line of each piece. A piece has fewer lines where they are long. */
function firstLinesOfPieces(lines: readonly string[]): number[] {
  const starts = [0]
  let letters = 0
  lines.forEach((line, index) => {
    const start = starts.at(-1)!
    letters += line.length
    if (index === start || (index - start < LINES_OF_PIECE && letters <= LETTERS_OF_PIECE))
      return
    starts.push(index)
    letters = line.length
  })
  return starts
}

/** Divides long code into elements that can get their colours one by one. Its text stays as it is. */
export function codePiecesOf(pre: HTMLElement): CodePiece[] {
  const content = codeOf(pre)
  if (!content)
    return []
  const lines = content.textContent.split('\n')
  const starts = firstLinesOfPieces(lines)
  if (starts.length === 1)
    return [{ element: content, from: 0 }]
  const present = content.querySelectorAll<HTMLElement>(':scope > .code-piece')
  const pieces = starts.map((from, index) => ({ element: present[index] ?? document.createElement('div'), from, to: starts[index + 1] }))
  if (present.length > 0)
    return pieces
  for (const { element, from, to } of pieces) {
    const own = lines.slice(from, to)
    element.className = 'code-piece'
    // For line numbers.
    element.style.setProperty('--lines-before', String(from))
    element.textContent = own.join('\n') + (to === undefined ? '' : '\n')
    // The size that the piece keeps while the browser does not draw it.
    element.style.containIntrinsicSize = `auto ${Math.max(...own.map(line => line.length))}ch auto ${own.length}lh`
  }
  content.replaceChildren(...pieces.map(({ element }) => element))
  return pieces
}

/** The renderer's HTML of a block: the look of its frame, and the HTML of each line. Parsing all of it at once would hold up the page. */
export function colouredLinesOf(html: string): { className: string, color: string, lines: string[] } | undefined {
  const start = html.indexOf('<span class="line"')
  const template = document.createElement('template')
  template.innerHTML = html.slice(0, start)
  const pre = template.content.querySelector('pre')
  return start > 0 && pre ? { className: pre.className, color: pre.style.color, lines: html.slice(start, html.lastIndexOf('</div>')).split('\n') } : undefined
}
