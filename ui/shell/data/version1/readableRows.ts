type ExecuteSql = (statement: string) => Promise<unknown[][]>

const BLOCK = 1000
/** No table has that many rows. */
const BEYOND = 2 ** 40

/**
 * Copies what can still be read of a table into another one: where a page is damaged, any query that comes across it fails.
 * Answers how many rows are lost, or nothing when the file does not tell.
 */
export async function copyReadableRows(executeSql: ExecuteSql, table: string, copy: string, columns: string): Promise<number | undefined> {
  const rowsFrom = (id: number, limit: number) => `SELECT rowid, ${columns} FROM ${table} WHERE rowid >= ${id} ORDER BY rowid LIMIT ${limit}`
  const isReadable = (id: number) => executeSql(rowsFrom(id, 1)).then(() => true, () => false)
  const numberIn = async (select: string) => Number((await executeSql(select))[0]![0] ?? -1)

  /** Doubles its steps until rows can be read again, then looks for the first of them. */
  async function findEndOfGap(start: number): Promise<number> {
    let step = 1
    while (!await isReadable(start + step)) {
      step *= 2
      if (step > BEYOND)
        return BEYOND
    }
    let [before, after] = [start + Math.floor(step / 2), start + step]
    while (after - before > 1) {
      const middle = Math.floor((before + after) / 2)
      if (await isReadable(middle))
        after = middle
      else
        before = middle
    }
    return after
  }

  await executeSql(`CREATE TABLE ${copy} AS SELECT ${columns} FROM ${table} LIMIT 0`)
  let next = 0
  let size = BLOCK
  while (next < BEYOND) {
    const isCopied = await executeSql(`INSERT INTO ${copy} (rowid, ${columns}) ${rowsFrom(next, size)}`).then(() => true, () => false)
    if (!isCopied && size > 1) {
      size = Math.ceil(size / 10)
      continue
    }
    const end = isCopied ? await numberIn(`SELECT max(rowid) FROM ${copy}`) + 1 : await findEndOfGap(next)
    if (end <= next)
      break
    next = end
    size = BLOCK
  }
  // An index, where there is one, knows the lost rows, too.
  const total = await numberIn(`SELECT count(*) FROM ${table}`).catch(() => undefined)
  return total === undefined ? undefined : total - await numberIn(`SELECT count(*) FROM ${copy}`)
}
