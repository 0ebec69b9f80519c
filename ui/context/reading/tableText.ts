/** A row of a table is one line, its cells lie between tabs: what a cell holds must have neither. */
export const onOneLine = (cell: string): string => cell.replace(/\s+/g, ' ').trim()
