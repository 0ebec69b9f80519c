import type { PGlite } from '@electric-sql/pglite'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { Database } from './classicDocuments.ts'
import { cp, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { whenFull } from '#main/shell/system/files.ts'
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

const [CONTROL, LOG] = ['global/pg_control', 'pg_wal']

/** Copies the control file first and the log last: the log then makes up for all changes while a store in use is copied. */
async function copyFiles(folder: string, copy: string): Promise<void> {
  await cp(join(folder, CONTROL), join(copy, CONTROL))
  await cp(folder, copy, { recursive: true, force: false, filter: path => path !== join(folder, LOG) })
  await cp(join(folder, LOG), join(copy, LOG), { recursive: true })
}

class StoreInUse extends Error {}

/** When the store was opened or closed meanwhile, the database has thrown away a part of the log that the copy may need. */
async function copyStore(folder: string, copy: string): Promise<void> {
  const readControl = () => readFile(join(folder, CONTROL))
  for (let triesLeft = 3; triesLeft > 0; triesLeft--) {
    await rm(copy, { recursive: true, force: true })
    const before = await readControl()
    const error: unknown = await copyFiles(folder, copy).catch(error => error)
    if (!before.equals(await readControl()))
      continue
    if (error)
      throw error
    return
  }
  throw new StoreInUse('A knowledge stack is in use and could not be copied. Please try again in a few minutes.')
}

/** Makes a copy without the texts that were deleted, and answers what `finish` gets out of it. */
async function clean<T>(folder: string, copy: string, change: (db: Database) => Promise<void>, finish: (db: PGlite) => Promise<T>): Promise<T> {
  await copyStore(folder, copy)
  return work(copy, async (db) => {
    await change(db)
    // Leaves out the vectors: they hold no texts, and making their index anew may take minutes.
    for (const table of ['knowledgeStackDocuments', 'knowledgeStackChunks'])
      await db.exec(`VACUUM FULL "${table}"`)
    const { rows: [current] } = await db.query<{ name: string }>('SELECT pg_walfile_name(pg_current_wal_lsn()) AS name')
    // Deletes old parts of the log: the database keeps them under the names of coming ones, with all that was written into them.
    for (const name of await readdir(join(copy, LOG))) {
      if (/^[\dA-F]{24}$/.test(name) && name > current!.name)
        await rm(join(copy, LOG, name))
    }
    await db.exec('SET wal_recycle = off; SELECT pg_switch_wal(); CHECKPOINT')
    return finish(db)
  })
}

/** Answers nothing for a damaged store, which may be packed as it is. A sound store may not: it changes meanwhile, and nobody would know that the archive is broken. */
function unlessDamaged<T>(cleaned: Promise<T>, log: ThreadLog): Promise<T | undefined> {
  return cleaned.catch((error) => {
    const reason = error instanceof StoreInUse ? error : whenFull(error)
    if (reason)
      throw reason
    log.warn('What was deleted from a store of an older version goes into an archive:', error)
    return undefined
  })
}

/** Answers whether there is a copy. */
export async function copyCleaned(folder: string, copy: string, log: ThreadLog): Promise<boolean> {
  return await unlessDamaged(clean(folder, copy, async () => {}, async () => true), log) ?? false
}

/** Packs a store for other machines: without deleted texts and without the paths of this machine. */
export function packCleaned(folder: string, copy: string, log: ThreadLog): Promise<Blob | undefined> {
  return unlessDamaged(clean(folder, copy, forgetPaths, db => db.dumpDataDir('gzip')), log)
}
