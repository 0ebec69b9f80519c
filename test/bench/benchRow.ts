/** One line of the table that `npm run bench` prints. */
export interface BenchRow {
  name: string
  value: number
  unit: string
  /** The value should stay under this limit; a higher one is marked, but fails nothing. */
  limit?: number
}
