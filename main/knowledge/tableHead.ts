/** A whole file may be one passage, of which so many lines are enough. */
export const MOST_LINES = 100

function cellsOf(line: string, separator: string): string[] {
  return line.replace(/"[^"]*"/g, cell => cell.replaceAll(separator, ' ')).split(separator).map(cell => cell.trim())
}

const countFilled = (cells: string[]): number => cells.filter(Boolean).length

/** 1 for "12.50" and "2026-03-31", -1 for words. Codes, "12 kg" and "n/a" may stand beside both. */
function kindOf(cell: string): number {
  return /^(?:n\/?a|null)$/i.test(cell) ? 0 : Number(/\d/.test(cell)) - Number(/\p{L}/u.test(cell))
}

/** The first line that fills the columns of a passage: above it, a list tells about itself ("Price list | Valid until: | 2027-03-31"). If the rows below it have words where the passage has numbers, that one belongs to another table of the sheet, and its names are not known. */
export function findHead(beginning: string[], passage: string, separators: string[]): string | undefined {
  const [separator] = beginning.flatMap(line => separators.filter(separator => countFilled(cellsOf(line, separator)) > 2))
  if (!separator)
    return undefined
  // The fullest rows may be notes with many commas, the emptiest are cut.
  const rows = passage.split(/\r?\n/, MOST_LINES).map(line => cellsOf(line, separator)).sort((a, b) => countFilled(b) - countFilled(a))
  const row = rows[Math.floor(rows.length / 3)]!
  const isRare = (isOdd: (cell: string, column: number) => boolean) => row.filter((cell, column) => cell && isOdd(cell, column)).length <= countFilled(row) / 5
  const lines = beginning.map(line => cellsOf(line, separator))
  const head = countFilled(row) > 2 ? lines.findIndex(names => isRare((_, column) => !names[column])) : -1
  // Units may stand between the names and the first row. Long names fill the first passage alone.
  const below = lines.slice(head + 1, head + 3)
  return below.length === 0 || below.some(cells => isRare((cell, column) => kindOf(cell) * kindOf(cells[column] ?? '') < 0)) ? beginning[head] : undefined
}
