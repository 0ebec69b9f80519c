/** A row of a table is one line, its cells lie between tabs: what a cell holds must have neither. */
export const onOneLine = (cell: string): string => cell.replace(/\s+/g, ' ').trim()

/** A footnote stands where the text refers to it. */
export const noteInText = (note: string): string => onOneLine(note) && ` [${onOneLine(note)}]`
