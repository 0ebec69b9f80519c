import { withoutMessageParts } from './documentHtml.ts'
import { readPastedLists } from './pastedLists.ts'

/** Handlers never run here, but the browser would report each of them, which takes seconds on a large page. */
const withoutHandlers = (html: string): string => html.replace(/<[a-z][^<>]*>/gi, tag => tag.replace(/\son\w+=(?:"[^"]*"|'[^']*')/gi, ''))

/** A single cell of a spreadsheet belongs to the sentence that it comes into. Without a table, the browser ignores the cell's tags. */
function cellAsText(html: string): string {
  return html.match(/<t[dh]\b/gi)?.length === 1 && !html.includes('data-pm-slice')
    ? html.replace(/<table\b[^<>]*>/gi, '<div>').replace(/<\/table>/gi, '</div>')
    : html
}

/** Prepares what was copied from a message, a web page or another program for the editor. */
export function readPastedHtml(html: string): string {
  const clean = withoutHandlers(html)
    // Mails and chats draw signs such as 😀.
    .replace(/<img\b[^<>]*\salt=["']([\dℹ]?[^\p{ASCII}\p{L}]+)["'][^<>]*>/giu, '$1')
    // A picture within an address makes a text of millions of letters. Files are attached instead.
    .replace(/<img\b[^<>]*\ssrc=["']?data:[^<>]*>/gi, '')
    // Browsers copy the looks of the page along, and a heading would be bold twice.
    .replace(/<(?:h[1-6]|th)\b[^<>]*>/gi, tag => tag.replace(/font-weight:[^;"']+/gi, 'font-weight: 400'))
    // The title of a table would become its first row.
    .replace(/(<table\b[^<>]*>\s*)<caption\b[^<>]*>([\s\S]*?)<\/caption>/gi, '<div>$2</div>$1')
    // Word puts a blank into each empty line.
    .replace(/<o:p>(?:&nbsp;|\s)*<\/o:p>/gi, '')
    // Code editors colour the indentation of a line by itself. Blanks alone would be dropped.
    .replace(/(?<=<div>)<span\b[^<>]*>([ \t]+)<\/span>(<span\b[^<>]*>)/gi, '$2$1')
  const text = readPastedLists(cellAsText(clean))
  return /shiki-pre-topbar|vorn-code|data-url/.test(text) ? withoutMessageParts(text) : text
}
