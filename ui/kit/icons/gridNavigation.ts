/** The cell that an arrow key leads to; "field" is the search field above the grid, and nothing means another key. */
export function cellAfterKey(
  { key, shiftKey = false }: { key: string, shiftKey?: boolean },
  index: number,
  count: number,
  columns: number,
): number | 'field' | undefined {
  switch (key) {
    case 'Tab': {
      const next = index + (shiftKey ? -1 : 1)
      return next < 0 || next >= count ? 'field' : next
    }
    case 'ArrowDown': return Math.min(index + columns, count - 1)
    case 'ArrowUp': return index < columns ? 'field' : index - columns
    case 'ArrowLeft': return Math.max(index - 1, 0)
    case 'ArrowRight': return Math.min(index + 1, count - 1)
  }
}
