/** Each word of coloured code is an element: with the colours of more lines at once a long block would hold up the page. */
export const LINES_OF_PIECE = 100

export const codeOf = (pre: HTMLElement): HTMLElement | null => pre.querySelector('[data-code-content]')

/** Divides long code into elements that can get their colours one by one. Its text stays as it is. */
export function codePiecesOf(pre: HTMLElement): HTMLElement[] {
  const content = codeOf(pre)
  const lines = content?.textContent.split('\n') ?? []
  if (!content || lines.length <= LINES_OF_PIECE)
    return content ? [content] : []
  const present = content.querySelectorAll<HTMLElement>(':scope > .code-piece')
  if (present.length > 0)
    return [...present]
  const pieces: HTMLElement[] = []
  for (let start = 0; start < lines.length; start += LINES_OF_PIECE) {
    const own = lines.slice(start, start + LINES_OF_PIECE)
    const piece = document.createElement('div')
    piece.className = 'code-piece'
    // For who numbers the lines.
    piece.style.setProperty('--lines-before', String(start))
    piece.textContent = own.join('\n') + (start + LINES_OF_PIECE < lines.length ? '\n' : '')
    // The place it keeps while the browser leaves it out.
    piece.style.containIntrinsicSize = `auto ${Math.max(...own.map(line => line.length))}ch auto ${own.length}lh`
    pieces.push(piece)
  }
  content.replaceChildren(...pieces)
  return pieces
}

/** What the renderer made of a block: the look of its frame, and the HTML of each line. Reading all of it at once would take the page too long. */
export function colouredLinesOf(html: string): { className: string, color: string, lines: string[] } | undefined {
  const start = html.indexOf('<span class="line"')
  const template = document.createElement('template')
  template.innerHTML = html.slice(0, start)
  const pre = template.content.querySelector('pre')
  return start > 0 && pre ? { className: pre.className, color: pre.style.color, lines: html.slice(start, html.lastIndexOf('</div>')).split('\n') } : undefined
}
