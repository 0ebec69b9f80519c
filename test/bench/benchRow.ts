/** One line of the table that `npm run bench` prints. */
export interface BenchRow {
  name: string
  value: number
  unit: string
  /** What the value should stay under; it is shown, and fails nothing. */
  limit?: number
}
