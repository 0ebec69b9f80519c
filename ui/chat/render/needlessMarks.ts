import { FIELD_NAME } from './standIns.ts'

/** Stands for each backslash that marks nothing, until the text is written. */
export const BACKSLASH = '\uFDD6'

/** The writer marks each sign that could mean something. Models would read and repeat these marks, so they stay only where the sign does. */
const NEEDLESS_MARKS = [
  // Footnotes such as "[^1]" are text while a document is edited, and notes again in the markdown.
  /\\(?=\[\^)/g,
  // "Dear [Name]", but neither the text of a link nor the box of a task.
  /(?<!!)\\(?=\[(?![ x]?\])[^\][\n]*\](?![([:]))/gi,
  /(?<=[\p{L}\p{N}] )\\(?=\* )/gu,
  /(?<!~)\\(?=~(?!\\?~))/g,
  // "Q&A", but not what would be read as a code.
  /\\(?=&(?!#?\w+;))/g,
  // Prices: a formula ends neither before a digit nor in another paragraph.
  /\\(?=\$\d(?:(?!\n\n)[^$])*(?:\$\d|\n\n|$))/g,
  // Addresses. Where another mark is left in one, all must stay: else its link would hold that mark.
  /(?<=[\w.+-])\\(?=@[\w.-])|(?:(?<=www)\\(?=\.)|(?<=[ps])\\(?=:\/))(?=[^\s\\>]*(?:\s|$))/gi,
  // The brackets of "Ann Lee <ann@a.example>", which `keepSigns` shows.
  /(?<=[\p{Lu}\p{Lo}][^\s<>]*(?<!:) )\\(?=<[\w.+-]+@[\w.-]+>)/gu,
  // A date alone on its line is no item, and the dashes of a signature make no heading.
  /(?<=(?:^|\n\n)\d{1,2})\\(?=\. \S+ \d{4}\.?\n(?:\n|$))|(?<=\n)\\(?=--\n)/g,
  // The steps of a calculation: only a line of nothing else makes a heading.
  /(?<=\n *)\\(?==[^\n]*[^\s=])/g,
]

/** A field such as "*|FNAME|*", which `keepFields` shows. In a table, the writer also marks its lines. */
const FIELD = new RegExp(String.raw`(?<!(?<![*\\])\*)\\\*\\?\|${FIELD_NAME}\|\\\*`, 'g')

export function withoutNeedlessMarks(markdown: string): string {
  const text = markdown.replaceAll('\\\\', BACKSLASH.repeat(2)).replace(FIELD, field => field.replaceAll('\\', ''))
  return NEEDLESS_MARKS.reduce((written, mark) => written.replace(mark, ''), text)
}
