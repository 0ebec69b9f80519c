/** A row of a table is one line, its cells lie between tabs: what a cell holds must have neither. A single blank keeps its kind, as in "Quoi !". */
export const onOneLine = (cell: string): string => cell.replace(/\s{2,}|[\t\n\v\f\r\u2028\u2029]/g, ' ').trim()

/** A footnote stands where the text refers to it. */
export const noteInText = (note: string): string => onOneLine(note) && ` [${onOneLine(note)}]`

/** What an editor has to say about a text, at its place. */
export function commentInText(comment: string, author?: string): string {
  return onOneLine(comment) && noteInText(`Comment${author?.trim() ? ` by ${author}` : ''}: ${comment}`)
}
