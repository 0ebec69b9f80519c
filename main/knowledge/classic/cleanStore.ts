import type { PGlite } from '@electric-sql/pglite'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { forgetPaths } from './classicDocuments.ts'
import { openClassicStore } from './openClassicStore.ts'

async function work<T>(folder: string, task: (db: PGlite) => Promise<T>): Promise<T> {
  const { db } = await openClassicStore(folder)
  try {
    return await task(db)
  }
  finally {
    await db.close()
  }
}

/** The whole folder as a compressed tar archive. */
export const packStore = (folder: string): Promise<Blob> => work(folder, db => db.dumpDataDir('gzip'))

/** Packs a copy that nobody else uses, without the texts that were deleted from it and without the paths of this machine. */
export async function packCleaned(folder: string): Promise<Blob> {
  const current = await work(folder, async (db) => {
    await forgetPaths(db)
    // Vectors hold no texts, and making their index anew may take minutes.
    for (const table of ['knowledgeStackDocuments', 'knowledgeStackChunks'])
      await db.exec(`VACUUM FULL "${table}"`)
    const { rows } = await db.query<{ name: string }>('SELECT pg_walfile_name(pg_current_wal_lsn()) AS name')
    return rows[0]!.name
  })
  // Old parts of the log wait there under the names of coming ones, with all that was written into them.
  const log = join(folder, 'pg_wal')
  for (const name of await readdir(log)) {
    if (/^[\dA-F]{24}$/.test(name) && name > current)
      await rm(join(log, name))
  }
  return work(folder, async (db) => {
    await db.exec('SET wal_recycle = off; SELECT pg_switch_wal(); CHECKPOINT')
    return db.dumpDataDir('gzip')
  })
}
