import type { PGlite } from '@electric-sql/pglite'
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { versionFile } from '../knowledgeFolders.ts'
import { createPgliteSchema } from './classicSchema.ts'

/** The database does not start without these folders. They are mostly empty, and archives leave out empty folders. */
const FOLDERS = [
  'pg_commit_ts',
  'pg_dynshmem',
  'pg_logical/mappings',
  'pg_logical/snapshots',
  'pg_multixact/members',
  'pg_multixact/offsets',
  'pg_notify',
  'pg_replslot',
  'pg_serial',
  'pg_snapshots',
  'pg_stat',
  'pg_stat_tmp',
  'pg_subtrans',
  'pg_tblspc',
  'pg_twophase',
  'pg_wal/archive_status',
  'pg_wal/summaries',
]

/** Earlier versions of the library kept everything in "template1". */
const DATABASES = ['postgres', 'template1']

/** The index looks at a few neighbours only, and goes on while too few of them belong to what is searched. */
const SETTINGS = 'SET hnsw.ef_search = 100; SET hnsw.iterative_scan = strict_order'

/** Only the library that made a store opens it. Each is large, so it is loaded when it is needed. */
async function openDatabase(dataDir: string, version?: string, database?: string): Promise<PGlite> {
  if (version === '16') {
    const [{ PGlite }, { vector }] = await Promise.all([import('pglite-0.2'), import('pglite-0.2/vector')])
    return await PGlite.create({ dataDir, extensions: { vector } }) as unknown as PGlite
  }
  const [{ PGlite }, { vector }] = await Promise.all([import('@electric-sql/pglite'), import('@electric-sql/pglite/vector')])
  return PGlite.create({ dataDir, extensions: { vector }, database })
}

/** The length of the store's vectors; nothing when it has no tables. */
async function readDimensions(db: PGlite): Promise<number | undefined> {
  const { rows } = await db.query<{ dimensions: number }>(
    `SELECT atttypmod AS dimensions FROM pg_attribute WHERE attrelid = to_regclass('"knowledgeStackVectors"') AND attname = 'embedding'`,
  )
  return rows[0]?.dimensions
}

export interface ClassicStore { db: PGlite, dimensions: number }

/** Answers nothing when the database has no tables, as when the program ended while making it. */
async function findClassicStore(folder: string): Promise<ClassicStore | undefined> {
  const version = await readFile(versionFile(folder), 'utf8').catch((error: Error) => {
    throw new Error(`PGLite database not found at ${folder}: ${error.message}`)
  })
  await Promise.all(FOLDERS.map(name => mkdir(join(folder, name), { recursive: true })))
  for (const database of version.trim() === '16' ? [undefined] : DATABASES) {
    const db = await openDatabase(folder, version.trim(), database)
    let store: ClassicStore | undefined
    try {
      const dimensions = await readDimensions(db)
      if (dimensions) {
        await db.exec(SETTINGS)
        return store = { db, dimensions }
      }
    }
    finally {
      // The next attempt opens the same folder, and two open databases would overwrite each other's changes.
      if (!store)
        await db.close()
    }
  }
}

/** Opens the store of a classic stack, whatever version of the program has made it. */
export async function openClassicStore(folder: string): Promise<ClassicStore> {
  const store = await findClassicStore(folder)
  if (!store)
    throw new Error(`The knowledge store at ${folder} holds no tables`)
  return store
}

/** A store that is there keeps its rows and the length of its vectors. */
export async function createClassicStore(folder: string, vectorDimensions?: number): Promise<ClassicStore> {
  // A store that cannot be opened now is left alone: new tables would hide the old ones.
  const existing = existsSync(versionFile(folder)) && await findClassicStore(folder)
  if (existing) {
    await existing.db.exec(createPgliteSchema(existing.dimensions))
    return existing
  }
  await mkdir(folder, { recursive: true })
  const db = await openDatabase(folder)
  await db.exec(createPgliteSchema(vectorDimensions))
  await db.close()
  return openClassicStore(folder)
}
