import { escapeHtml } from '#ui/core/texts/escapeHtml.ts'

/** About how much work a text is for the page. */
export const countElements = (html: string): number => html.split('</').length

const LINES_AT_ONCE = 200
const LENGTH_AT_ONCE = 6000
const LINE_HEIGHT = 24
const LINE_LENGTH = 80

/** Parts that end with a line where they can. Out of sight they cost the page nothing. */
function splitText(text: string): string[] {
  const parts: string[] = []
  let start = 0
  while (start < text.length) {
    let end = start
    for (let lines = 0; lines < LINES_AT_ONCE && end < text.length; lines++) {
      const next = text.indexOf('\n', end) + 1 || text.length
      if (next - start > LENGTH_AT_ONCE)
        break
      end = next
    }
    if (end === start) {
      const space = text.lastIndexOf(' ', start + LENGTH_AT_ONCE) + 1
      end = Math.min(space > start ? space : start + LENGTH_AT_ONCE, text.length)
    }
    parts.push(text.slice(start, end).replace(/\n$/, ''))
    start = end
  }
  return parts
}

/** A text as it was written, with its line breaks. */
export function plainTextHtml(text: string): string {
  const parts = splitText(text.trimEnd())
  return parts.map((part) => {
    const lines = part.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE_LENGTH)), 0)
    const place = parts.length > 1 ? ` style="content-visibility: auto; contain-intrinsic-height: auto ${lines * LINE_HEIGHT}px"` : ''
    return `<p class="plain-text" dir="auto"${place}>${escapeHtml(part)}</p>`
  }).join('')
}
