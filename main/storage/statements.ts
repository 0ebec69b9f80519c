import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'
import type { NativeStatement, NativeStatementResult, SqlValue, StatementMethod } from '#shared/channels/workspaceStorage.ts'
import { statementsOf } from './keptStatements.ts'

const nothingDone = (): NativeStatementResult => ({ rows: [], changes: 0, lastInsertRowid: 0 })

/** The statement, or nothing when the text holds none (only comments or semicolons). */
function prepare(db: DatabaseSync, sql: string): StatementSync | undefined {
  try {
    return db.prepare(sql)
  }
  catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_INVALID_ARG_VALUE')
      return undefined
    throw error
  }
}

function execute(statement: StatementSync, params: SQLInputValue[]): NativeStatementResult {
  const { changes, lastInsertRowid } = statement.run(...params)
  return { rows: [], changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
}

/** As the browser's SQLite binds them. */
function toInputValue(value: unknown): SQLInputValue {
  return typeof value === 'boolean' ? Number(value) : (value ?? null) as SQLInputValue
}

interface PreparedStatement { statement: StatementSync, returnsData: boolean }

/** The page repeats few texts often, and preparing one takes longer than running it. */
const PREPARED_PER_CONNECTION = 200

/** Other statements may act while they are prepared, as some pragmas do: a second run would do nothing. */
const canBeKept = (sql: string) => /^\s*(?:select|insert|update|delete|with)\b/i.test(sql)

function keep(db: DatabaseSync, sql: string, prepared: PreparedStatement): void {
  const kept = statementsOf<PreparedStatement>(db).set(sql, prepared)
  if (kept.size > PREPARED_PER_CONNECTION)
    kept.delete(kept.keys().next().value!)
}

/** Runs one statement and answers its rows as arrays of column values. Reading fails when it goes on after `deadline`. */
export function runStatement(db: DatabaseSync, { sql, params, method = 'all' }: NativeStatement, deadline?: number): NativeStatementResult {
  const values = Array.isArray(params) ? params.map(toInputValue) : []
  const kept = statementsOf<PreparedStatement>(db).get(sql)
  if (kept)
    return runPrepared(kept, values, method, deadline)

  const statement = prepare(db, String(sql ?? ''))
  if (!statement)
    return nothingDone()
  if (hasFurtherStatements(db, sql, statement)) {
    if (method !== 'run' || values.length > 0)
      throw new Error('The supplied SQL string contains more than one statement')
    db.exec(sql)
    return nothingDone()
  }
  statement.setReturnArrays(true)
  const prepared = { statement, returnsData: statement.columns().length > 0 }
  if (canBeKept(sql))
    keep(db, sql, prepared)
  return runPrepared(prepared, values, method, deadline)
}

function readUntil(deadline: number, rows: Iterable<unknown>): unknown[] {
  const read = []
  for (const row of rows) {
    read.push(row)
    if (performance.now() > deadline)
      throw new Error('There was more to read than the time allowed')
  }
  return read
}

function runPrepared(
  { statement, returnsData }: PreparedStatement,
  values: SQLInputValue[],
  method: StatementMethod,
  deadline?: number,
): NativeStatementResult {
  if (method === 'run')
    return execute(statement, values)
  if (!returnsData && method === 'get')
    throw new Error('This statement does not return data')
  if (!returnsData)
    return execute(statement, values)
  const readAll = () => deadline === undefined ? statement.all(...values) : readUntil(deadline, statement.iterate(...values))
  return { rows: (method === 'get' ? statement.get(...values) : readAll()) as unknown as SqlValue[] | SqlValue[][] | undefined }
}

/** SQLite prepares the first statement of a text and leaves the rest unread. */
function hasFurtherStatements(db: DatabaseSync, sql: string, first: StatementSync): boolean {
  const rest = sql.slice(sql.indexOf(first.sourceSQL) + first.sourceSQL.length)
  if (rest.trim() === '')
    return false
  try {
    return prepare(db, rest) !== undefined
  }
  catch {
    // The rest is a statement that needs what the first one makes.
    return true
  }
}

/** All statements, or none of them. */
export function runBatch(db: DatabaseSync, statements: NativeStatement[]): NativeStatementResult[] {
  db.exec('BEGIN')
  try {
    const results = statements.map((statement) => {
      const result = runStatement(db, statement)
      return statement.method === 'get' ? { ...result, rows: result.rows ? [result.rows as SqlValue[]] : [] } : result
    })
    db.exec('COMMIT')
    return results
  }
  catch (error) {
    if (db.isTransaction)
      db.exec('ROLLBACK')
    throw error
  }
}
