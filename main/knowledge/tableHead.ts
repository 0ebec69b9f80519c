import type { DatabaseSync } from 'node:sqlite'
import type { KnowledgeStackSearchResult } from '#shared/channels/knowledgeStore.ts'

/** A whole file may be one passage, of which so many lines are enough. */
const MOST_LINES = 100

function cellsOf(line: string, separator: string): string[] {
  return line.replace(/"[^"]*"/g, cell => cell.replaceAll(separator, ' ')).split(separator).map(cell => cell.trim())
}

const countFilled = (cells: string[]): number => cells.filter(Boolean).length

/** 1 for "12.50" and "2026-03-31", -1 for words. Codes, "12 kg" and "n/a" may stand beside both. */
function kindOf(cell: string): number {
  return /^(?:n\/?a|null)$/i.test(cell) ? 0 : Number(/\d/.test(cell)) - Number(/\p{L}/u.test(cell))
}

/** The first line that fills the columns of a passage: above it, a list tells about itself ("Price list | Valid until: | 2027-03-31"). If the rows below it have words where the passage has numbers, that one belongs to another table of the sheet, and its names are not known. */
function findHead(beginning: string[], passage: string, separators: string[]): string | undefined {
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

/** Finds the names of the columns for rows that stand far below them: "41,50;99,00" could be any prices. */
export function createHeadFinder(db: DatabaseSync): (hit: Pick<KnowledgeStackSearchResult, 'chunkId' | 'chunkText' | 'metadata'>) => string | undefined {
  const first = db.prepare(`
    SELECT chunkText FROM knowledgeStackChunks
    WHERE documentId = (SELECT documentId FROM knowledgeStackChunks WHERE id = ?) AND metadata ->> 'sheetName' IS ? AND metadata ->> 'filePath' IS ?
    ORDER BY chunkOrder LIMIT 1`)
  const beginnings = new Map<string, string[]>()
  return ({ chunkId, chunkText, metadata: { itemId, documentMetadata, chunkMetadata } }) => {
    const { sheetName = null, filePath = null } = chunkMetadata as Record<string, string | undefined>
    if (sheetName === null && !/\.(?:csv|tsv|tab)$/i.test(String(filePath ?? documentMetadata.fileName)))
      return undefined
    const key = JSON.stringify([itemId, sheetName, filePath])
    // The last line may be cut.
    const beginning = beginnings.get(key) ?? String(first.get(chunkId, sheetName, filePath)?.chunkText ?? '').split(/\r?\n/, MOST_LINES).slice(0, -1)
    beginnings.set(key, beginning)
    const head = findHead(beginning, chunkText, sheetName === null ? ['\t', ';', ','] : ['\t'])
    return head && !chunkText.includes(head) ? head : undefined
  }
}
