import { createOrder } from '#shared/createOrder.ts'
import { hasSqliteHeader } from '#shared/sqliteFiles.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { WorkspaceDatabaseClient } from '#ui/data/database/workspaceDatabaseClient.ts'
import { writeNativeFileBytes } from '#ui/data/files/nativeFiles.ts'
import { copyReadableRows } from './readableRows.ts'

/** The columns that are read of each table. The names of the first three tables changed over time, so these are found by their columns. */
const COLUMNS = {
  prompts: ['act', 'prompt', 'is_bookmarked', 'created_at'],
  providers: ['provider', 'models', 'name'],
  folders: ['id', 'title', 'extras', 'created_at'],
  sessions: ['id', 'folder_id', 'title', 'splits_order', 'created_at'],
  chats: ['id', 'chat_session_id', 'created_at'],
  messages: [
    'id',
    'chat_id',
    'created_at',
    'branch_parent_id',
    'text',
    'role',
    'prompt_response_metrics',
    'real_time_data_sources',
    'model_name',
    'attachments',
  ],
} as const

const LOOKED_UP: { [Table in OldTable]?: string } = { chats: 'chat_session_id', messages: 'chat_id' }
const OWN_NAMES = { sessions: 'chat_sessions', chats: 'chats', messages: 'chat_messages' }
const MARKS = { prompts: ['act', 'prompt'], providers: ['provider', 'models'], folders: ['id', 'title', 'extras'] }

export type OldTable = keyof typeof COLUMNS
/** Nobody has checked its values, and an older file may lack some. */
export type OldRow<T extends OldTable> = { [column in typeof COLUMNS[T][number]]?: unknown }

export interface OldDatabase {
  has: (...tables: OldTable[]) => boolean
  select: <T extends OldTable>(table: T, rest?: string, ...values: unknown[]) => Promise<OldRow<T>[]>
  /** For each table whose file is damaged how many of its rows are lost, where that is known. */
  losses: Map<OldTable, number | undefined>
}

export class NoOldDatabase extends Error {}

const quote = (name: string) => `"${name.replaceAll('"', '""')}"`

function findTables(columns: Map<string, string[]>): Partial<Record<OldTable, string>> {
  const own = Object.entries(OWN_NAMES).filter(([, name]) => columns.has(name))
  const others = [...columns.keys()].filter(name => !Object.values(OWN_NAMES).includes(name))
  const marked = Object.entries(MARKS).map(([table, marks]) => {
    const fitting = others.filter(name => marks.every(mark => columns.get(name)!.includes(mark)))
    return [table, fitting.find(name => name.includes(table.replace(/s$/, ''))) ?? fitting[0]] as const
  })
  return Object.fromEntries([...own, ...marked].filter(([, name]) => name !== undefined))
}

/** What the database of version 1 holds, wherever it lies there. */
export async function readOldDatabase(client: Pick<WorkspaceDatabaseClient, 'executeSql'>): Promise<OldDatabase> {
  const found = await client.executeSql(
    `SELECT tables.name, columns.name FROM sqlite_schema tables, pragma_table_info(tables.name) columns WHERE tables.type = 'table' AND tables.sql NOT LIKE 'CREATE VIRTUAL%'`,
  ) as [string, string][]
  const columns = new Map([...Map.groupBy(found, ([table]) => table)].map(([table, rows]) => [table, rows.map(([, column]) => column)]))
  const tables = findTables(columns)
  if (Object.keys(tables).length === 0)
    throw new NoOldDatabase('No database of version 1')

  /** For thousands of chats that are looked up one by one. */
  async function addIndex(table: OldTable): Promise<void> {
    const column = LOOKED_UP[table]
    const name = tables[table]
    if (column && name) {
      await client.executeSql(`CREATE INDEX ${quote(`${name} by ${column}`)} ON ${quote(name)} (${quote(column)})`)
        .catch(error => logDebug('An old database stays without index', error))
    }
  }
  for (const table of Object.keys(COLUMNS) as OldTable[])
    await addIndex(table)

  const columnsOf = (table: OldTable) => COLUMNS[table].filter(column => columns.get(tables[table]!)!.includes(column))
  const losses: OldDatabase['losses'] = new Map()

  /** One damaged page would cost all that is read together with it. */
  async function leaveOutDamage(table: OldTable): Promise<void> {
    const name = tables[table]!
    const copy = `${name} readable`
    const lost = await copyReadableRows(client.executeSql.bind(client), quote(name), quote(copy), columnsOf(table).map(quote).join())
    columns.set(copy, columnsOf(table))
    tables[table] = copy
    losses.set(table, lost)
    await addIndex(table)
  }

  return {
    losses,
    has: (...wanted) => wanted.every(table => tables[table] !== undefined),
    async select(table, rest = '', ...values) {
      const known = columnsOf(table)
      const read = () => client.executeSql(`SELECT ${known.map(quote).join()} FROM ${quote(tables[table]!)} ${rest}`, ...values)
      const rows = await read().catch(async (error) => {
        if (losses.has(table))
          throw error
        await leaveOutDamage(table)
        return read()
      })
      return rows.map(row => Object.fromEntries(known.map((column, index) => [column, row[index]]))) as never
    },
  }
}

/** If the program ends before the copy is deleted, the next start deletes it. */
const COPY_PATH = 'archives/version-1.db'
const inOrder = createOrder()

async function writeCopy(client: WorkspaceDatabaseClient, file: File): Promise<void> {
  // A reload of the page may have left an older copy.
  await client.deleteDatabaseFile()
  // Not sent over the bridge, where a large file would freeze the page for seconds.
  if (await client.getStorageMode() === 'native')
    await writeNativeFileBytes(COPY_PATH, file)
  else
    await client.overwriteDatabaseFile(file)
}

async function openCopy<T>(file: File, work: (database: OldDatabase) => Promise<T>): Promise<T> {
  if (!hasSqliteHeader(new Uint8Array(await file.slice(0, 100).arrayBuffer())))
    throw new NoOldDatabase('No database at all')
  const client = new WorkspaceDatabaseClient(COPY_PATH)
  try {
    await writeCopy(client, file)
    return await work(await readOldDatabase(client))
  }
  finally {
    await client.deleteDatabaseFile().catch(error => logError('Failed to cleanup legacy migration temp database', error))
    await client.dispose()
  }
}

/** Works on a copy that is gone afterwards. There is one at a time. */
export const withOldDatabase = <T>(file: File, work: (database: OldDatabase) => Promise<T>): Promise<T> => inOrder(() => openCopy(file, work))
