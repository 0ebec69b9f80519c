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

interface PlacedCell { text: string, start: number, end: number }

/** The reader of PDFs keeps columns apart by blanks. Notes such as "(1)" say nothing of a cell's kind. */
function cellsOnPage(line: string): PlacedCell[] {
  return [...line.matchAll(/\S+(?: \S+)*/g)]
    .map(({ 0: cell, index }) => ({ text: cell.replace(/ ?\(\d+\)/g, ''), start: index, end: index + cell.length }))
    .filter(({ text }) => text)
}

const holdsNames = (cells: PlacedCell[]): boolean => cells.length > 2 && cells.every(({ text }) => kindOf(text) < 0)

/** Numbers are seldom set right below the first letter of their column's name. */
const isNear = (cell: PlacedCell) => ({ start, end }: PlacedCell) => start - 2 < cell.end && cell.start < end + 2

/** The names of the columns for a passage of a PDF, with the line above them, which says what some columns share. Most tables have many rows of one kind: where the passage's own are of another, they belong to another table. */
export function findHeadOnPage(above: string, passage: string): string | undefined {
  // The last line above goes on in the passage.
  const lines = above.split(/\r?\n/).slice(0, -1)
  const head = lines.findLastIndex(line => holdsNames(cellsOnPage(line)))
  if (head < 0)
    return undefined
  const below = lines.slice(head + 1, head + 4).flatMap(cellsOnPage)
  const inPassage = passage.split(/\r?\n/, MOST_LINES).map(cellsOnPage)
  const next = inPassage.findIndex(holdsNames)
  // The first line may be cut.
  const rows = inPassage.slice(1, next < 0 ? undefined : next).filter(cells => cells.length > 2)
  const values = rows.flatMap(cells => cells.slice(1))
  const names = cellsOnPage(lines[head]!)
  const isOdd = (cell: PlacedCell) => !names.some(isNear(cell))
    || kindOf(cell.text) * below.filter(isNear(cell)).reduce((sum, { text }) => sum + kindOf(text), 0) < 0
  const isTable = values.filter(({ text }) => kindOf(text) > 0).length > 2 && values.filter(isOdd).length <= values.length / 5
  return isTable ? lines.slice(Math.max(0, head - 1), head + 1).filter(line => line.trim()).join('\n') : undefined
}
