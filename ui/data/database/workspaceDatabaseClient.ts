import type { NativeStatement, NativeStatementResult, StatementMethod } from '#shared/channels/workspaceStorage.ts'
import type { DatabaseImportSource } from './binaryPayload.ts'
import type { DatabaseBackend, DatabaseInfo, WorkspaceStorageMode } from './databaseBackend.ts'
import type { WorkspaceDatabase } from './workspaceDatabase.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { runWorkspaceMigrations } from '../migrations/runWorkspaceMigrations.ts'
import { toDatabaseImportBuffer } from './binaryPayload.ts'
import { locationOf } from './databaseLocation.ts'
import { openDatabaseBackend, resolveWorkspaceStorageMode } from './openDatabaseBackend.ts'
import { createWorkspaceDatabase } from './workspaceDatabase.ts'

interface BuiltStatement<T> { execute: () => Promise<T> }

/** What a transaction's callback works with; it must send its statements through nothing else. */
export interface DatabaseTransaction {
  /** Runs a statement built on this client's database; any other value is answered as it is. */
  query: <T>(statement: BuiltStatement<T> | Promise<T> | T) => Promise<T>
  sql: WorkspaceDatabaseClient['executeSql']
}

/** Gets the new file before anyone else may use it. */
type AfterFileChange = (database: WorkspaceDatabase) => Promise<void>

/** One workspace's database, wherever its file lies. */
export class WorkspaceDatabaseClient {
  readonly #location
  readonly #openBackend
  /** Runs statements at once, for work that has the database to itself. */
  readonly #direct: WorkspaceDatabase
  /** Runs statements when no other work has the database to itself. */
  readonly #database: WorkspaceDatabase
  readonly #searchDatabase: WorkspaceDatabase
  #backend: { dbPath: string, mode: Promise<WorkspaceStorageMode>, opened: Promise<DatabaseBackend> } | undefined
  #isInTransactionQuery = false
  #hasTransaction = false

  constructor(dbPath: string, { openBackend = openDatabaseBackend } = {}) {
    this.#location = locationOf(dbPath)
    this.#openBackend = openBackend
    const { gate } = this.#location
    const throughGate = <T>(send: () => Promise<T>) => this.#isInTransactionQuery ? send() : gate.pass(send)
    const query: DatabaseBackend['query'] = (statement) => {
      const answer = this.#query(statement)
      // SQLite may have rolled back already, as on a full disk. Its error would hide the reason.
      return /^rollback\b/i.test(statement.sql) ? answer.catch(() => ({ rows: [] })) : answer
    }
    const batch: DatabaseBackend['batch'] = async statements => (await this.#open()).batch(statements)

    this.#direct = createWorkspaceDatabase({ query, batch })
    this.#database = createWorkspaceDatabase({
      query: statement => throughGate(() => query(statement)),
      batch: statements => throughGate(() => batch(statements)),
    })
    this.#searchDatabase = createWorkspaceDatabase({
      query: statement => gate.passUnseen(async () => (await this.#open()).query({ ...statement, isSearch: true })),
      batch,
    })
    // The builder's own transactions have the database to themselves too.
    this.#database.transaction = (work, config) => gate.hold(() => this.#direct.transaction(work, config))
  }

  /** The path that names the database in either storage. */
  get dbName(): string {
    return this.#location.dbPath
  }

  #resolve() {
    const dbPath = this.dbName
    if (this.#backend?.dbPath === dbPath)
      return this.#backend
    const mode = resolveWorkspaceStorageMode(dbPath)
    const opened = mode.then(mode => this.#openBackend(mode, dbPath))
    const backend = this.#backend = { dbPath, mode, opened }
    // When the storage could not be found out, the next statement tries again.
    opened.catch(() => {
      if (this.#backend === backend)
        this.#backend = undefined
    })
    return backend
  }

  #open(): Promise<DatabaseBackend> {
    return this.#resolve().opened
  }

  getStorageMode(): Promise<WorkspaceStorageMode> {
    return this.#resolve().mode
  }

  /** Marks statements of a transaction: without its beginning the rest must not be stored. */
  async #query(statement: NativeStatement): Promise<NativeStatementResult> {
    const backend = await this.#open()
    const isInTransaction = this.#hasTransaction
    if (/^(?:commit|rollback)$/i.test(statement.sql))
      this.#hasTransaction = false
    const result = await backend.query(isInTransaction ? { ...statement, isInTransaction } : statement)
    if (/^begin\b/i.test(statement.sql))
      this.#hasTransaction = true
    return result
  }

  getDatabase(): WorkspaceDatabase {
    return this.#database
  }

  /** For single reads that go through many texts: writers do not wait for them. */
  getSearchDatabase(): Pick<WorkspaceDatabase, 'select'> {
    return this.#searchDatabase
  }

  async getDatabaseInfo(): Promise<DatabaseInfo> {
    return (await this.#open()).info()
  }

  /** The whole database, also while it is in use. */
  getDatabaseFile(): Promise<File> {
    return this.#location.gate.hold(async () => (await this.#open()).exportFile())
  }

  async overwriteDatabaseFile(source: DatabaseImportSource, afterwards?: AfterFileChange): Promise<void> {
    const data = await toDatabaseImportBuffer(source)
    await this.#location.gate.hold(async () => {
      await (await this.#open()).importFile(data)
      await afterwards?.(this.#direct)
    })
  }

  async deleteDatabaseFile(afterwards?: AfterFileChange): Promise<void> {
    await this.#location.gate.hold(async () => {
      await (await this.#open()).deleteFile()
      await afterwards?.(this.#direct)
    })
  }

  /** Runs one statement, a text or the literal parts between its values, and answers its rows. */
  executeSql(statement: string | readonly string[], ...values: unknown[]): Promise<unknown[][]> {
    return this.#location.gate.pass(() => this.#send(statement, values))
  }

  async #send(statement: string | readonly string[], values: unknown[] = []): Promise<unknown[][]> {
    const sql = typeof statement === 'string' ? statement : statement.join('?')
    const { rows } = await this.#query({ sql, params: values, method: methodOf(sql) })
    return (rows ?? []) as unknown[][]
  }

  /** Runs all of the work or none. Other transactions and statements wait for its end. */
  transaction<T>(work: (transaction: DatabaseTransaction) => Promise<T>): Promise<T> {
    return this.#location.gate.hold(async () => {
      await this.#send('begin')
      try {
        const result = await work({
          query: async statement => this.#queryInTransaction(statement),
          sql: (statement, ...values) => this.#send(statement, values),
        })
        await this.#send('commit')
        return result
      }
      catch (error) {
        await this.#send('rollback').catch(() => logDebug('The transaction had ended already'))
        throw error
      }
    })
  }

  #queryInTransaction<T>(statement: BuiltStatement<T> | Promise<T> | T): Promise<T> | T {
    if (typeof (statement as BuiltStatement<T> | undefined)?.execute !== 'function')
      return statement as Promise<T> | T
    // `execute` reaches the driver before it first waits, so the mark covers this statement alone.
    this.#isInTransactionQuery = true
    try {
      return (statement as BuiltStatement<T>).execute()
    }
    finally {
      this.#isInTransactionQuery = false
    }
  }

  runMigration(): Promise<void> {
    return runWorkspaceMigrations(this.#database)
  }

  async destroy(): Promise<void> {
    const backend = this.#backend
    this.#backend = undefined
    await (await backend?.opened)?.close()
  }

  async dispose(): Promise<void> {
    logDebug('disposing database client', this.dbName)
    await this.destroy()
  }
}

/** Asks for rows only where there may be some: a script of several statements must be "run". */
function methodOf(sql: string): StatementMethod {
  return /^\s*(?:select|with|pragma|explain|values)\b|\breturning\b/i.test(sql) ? 'all' : 'run'
}
