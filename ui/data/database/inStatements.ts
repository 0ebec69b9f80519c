/** SQLite takes a limited number of values in one statement. */
const ROWS_IN_ONE_STATEMENT = 500

/** The rows in groups that one statement can take. */
export function inStatements<Row>(rows: readonly Row[]): Row[][] {
  return Array.from(
    { length: Math.ceil(rows.length / ROWS_IN_ONE_STATEMENT) },
    (_, index) => rows.slice(index * ROWS_IN_ONE_STATEMENT, (index + 1) * ROWS_IN_ONE_STATEMENT),
  )
}
