import type { ThreadLog } from '#main/threads/threadService.ts'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { getLoadablePath } from '@photostructure/sqlite-vec'
import { renameSyncPatiently } from '#main/shell/system/files.ts'
import { toIndexText } from './questionWords.ts'

const LOCKED_MS = 5000
const NO_DIMENSIONS = 'Vector dimensions are required to initialize sqlite-vec database'
const ALL_PAGES = 2 ** 31 - 1
/** Marks files in which a chunk's text and vector have the number of its row; there they are found without a scan. */
const NUMBERED_ROWS = 1
/** Vectors in one block of their table. */
const BLOCK_SIZE = 1024
// Otherwise a report looks up the names of all open connections, which may take long. On Windows, where it also reads the symbols of all libraries for seconds, none is made.
Object.assign(process.report, { excludeNetwork: true })
const runsOnGlibc = process.platform === 'linux' && 'glibcVersionRuntime' in (process.report.getReport() as { header: object }).header

function schema(vectorDimensions: number) {
  return `
  CREATE TABLE IF NOT EXISTS knowledgeStackDocuments (
    id TEXT PRIMARY KEY,
    knowledgeStackId TEXT NOT NULL,
    itemId TEXT NOT NULL,
    documentType TEXT NOT NULL,
    metadata TEXT DEFAULT '{}',
    analytics TEXT DEFAULT '{}',
    ignored INTEGER DEFAULT 0,
    createdAt TEXT DEFAULT CURRENT_TIMESTAMP,
    updatedAt TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (knowledgeStackId, itemId)
  );
  CREATE INDEX IF NOT EXISTS idx_documents_knowledgeStackId ON knowledgeStackDocuments (knowledgeStackId);
  CREATE INDEX IF NOT EXISTS idx_documents_ignored ON knowledgeStackDocuments (knowledgeStackId, ignored);
  CREATE TABLE IF NOT EXISTS knowledgeStackChunks (
    id TEXT PRIMARY KEY,
    documentId TEXT NOT NULL REFERENCES knowledgeStackDocuments (id) ON DELETE CASCADE,
    chunkText TEXT NOT NULL,
    chunkOrder INTEGER NOT NULL,
    startIndex INTEGER,
    endIndex INTEGER,
    originalStartIndex INTEGER,
    originalEndIndex INTEGER,
    overlapBefore INTEGER DEFAULT 0,
    overlapAfter INTEGER DEFAULT 0,
    metadata TEXT DEFAULT '{}',
    scrubbedChunk TEXT,
    createdAt TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (documentId, chunkOrder)
  );
  CREATE INDEX IF NOT EXISTS idx_chunks_documentId ON knowledgeStackChunks (documentId);
  CREATE VIRTUAL TABLE IF NOT EXISTS knowledgeStackChunksFts USING fts5 (chunkText, chunkId UNINDEXED, documentId UNINDEXED, knowledgeStackId UNINDEXED);
  CREATE VIRTUAL TABLE IF NOT EXISTS knowledgeStackVectors USING vec0 (embedding float[${vectorDimensions}], chunkId text, knowledgeStackId text);
`
}

/** Numbers the rows that another program has written. After that, such a store is as fast as our own. */
function numberRows(vectorDimensions: number) {
  return `
  DROP TABLE knowledgeStackChunksFts;
  CREATE TEMP TABLE vectors AS SELECT chunkId, min(rowid), embedding FROM knowledgeStackVectors GROUP BY chunkId;
  DROP TABLE knowledgeStackVectors;
  ${schema(vectorDimensions)}
  INSERT INTO knowledgeStackChunksFts (rowid, chunkText, chunkId, documentId, knowledgeStackId)
    SELECT chunk.rowid, toIndexText(chunkText), chunk.id, documentId, knowledgeStackId
    FROM knowledgeStackChunks chunk JOIN knowledgeStackDocuments document ON document.id = documentId;
  INSERT INTO knowledgeStackVectors (rowid, embedding, chunkId, knowledgeStackId)
    SELECT chunk.rowid, embedding, chunk.id, knowledgeStackId
    FROM vectors JOIN knowledgeStackChunks chunk ON chunk.id = chunkId JOIN knowledgeStackDocuments document ON document.id = documentId;
  DROP TABLE vectors;
`
}

/**
 * Vectors lie in blocks. A block is only freed when it is quite empty, and a search reads all blocks: where
 * files change, a store would get slower for ever. So the table is written anew once half of it is gaps.
 */
function closeGaps(db: DatabaseSync, vectorDimensions: number): void {
  const count = (table: string) => Number(db.prepare(`SELECT count(*) AS count FROM knowledgeStackVectors_${table}`).get()!.count)
  const blocks = count('chunks')
  if (blocks <= 2 || blocks <= 2 * Math.ceil(count('rowids') / BLOCK_SIZE))
    return
  inTransaction(db, () => db.exec(`
    CREATE TEMP TABLE vectors AS SELECT rowid AS row, embedding, chunkId, knowledgeStackId FROM knowledgeStackVectors;
    DROP TABLE knowledgeStackVectors;
    ${schema(vectorDimensions)}
    INSERT INTO knowledgeStackVectors (rowid, embedding, chunkId, knowledgeStackId) SELECT row, embedding, chunkId, knowledgeStackId FROM vectors;
    DROP TABLE vectors;
  `))
}

/** Refuses what is no number: dimensions become part of a statement, and some come from archives. */
function toDimensions(value: unknown): number | undefined {
  const dimensions = Number(value)
  return Number.isSafeInteger(dimensions) && dimensions > 0 ? dimensions : undefined
}

/** The length of the file's vectors; it never changes once it is known. */
function settleDimensions(db: DatabaseSync, requested: unknown, log: ThreadLog): number {
  db.exec('CREATE TABLE IF NOT EXISTS knowledgeStackMeta (key TEXT PRIMARY KEY, value TEXT NOT NULL)')
  const stored = toDimensions(db.prepare(`SELECT value FROM knowledgeStackMeta WHERE key = 'vectorDimensions'`).get()?.value)
  const wanted = toDimensions(requested)
  if (stored && wanted && stored !== wanted)
    log.warn(`Vector dimension mismatch: existing=${stored} requested=${wanted}`)
  if (stored)
    return stored
  if (!wanted)
    throw new Error(NO_DIMENSIONS)
  db.prepare(`INSERT OR REPLACE INTO knowledgeStackMeta (key, value) VALUES ('vectorDimensions', ?)`).run(String(wanted))
  return wanted
}

/** Marks stores whose index has all texts as `toIndexText` makes them. It is no new `user_version`, by which older versions of the program would take the store for a foreign one. */
export const markNewIndex = (db: DatabaseSync): void => db.exec(`INSERT OR REPLACE INTO knowledgeStackMeta (key, value) VALUES ('indexText', 'oneSpelling')`)
export const hasNewIndex = (db: DatabaseSync): boolean => Boolean(db.prepare(`SELECT 1 FROM knowledgeStackMeta WHERE key = 'indexText' AND value = 'oneSpelling'`).get())

/** Does all of the work or none. Within another transaction, the work belongs to that one. */
export function inTransaction<T>(db: DatabaseSync, work: () => T): T {
  if (db.isTransaction)
    return work()
  db.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    db.exec('COMMIT')
    return result
  }
  catch (error) {
    // A full disk may have ended the transaction already.
    if (db.isTransaction)
      db.exec('ROLLBACK')
    throw error
  }
}

/** Opens a store, which without dimensions must have had them before. */
export function openStore(path: string, log: ThreadLog, vectorDimensions?: number): DatabaseSync {
  // Opening a missing file would make an empty one, which would pass for a store.
  if (!vectorDimensions && !existsSync(path))
    throw new Error(NO_DIMENSIONS)
  mkdirSync(dirname(path), { recursive: true })
  const db = new DatabaseSync(path, { allowExtension: true, timeout: LOCKED_MS })
  try {
    // A store may come from an archive: what its schema calls must be harmless.
    db.exec('PRAGMA trusted_schema = OFF; PRAGMA cache_size = -65536; PRAGMA foreign_keys = ON')
    // Else deleted texts stay readable in the file until their place is used again.
    db.exec('PRAGMA secure_delete = ON')
    // A compose writes the same pages again and again. Large pages and rare checkpoints save most of that.
    db.exec('PRAGMA page_size = 8192; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA wal_autocheckpoint = 8000')
    // The package only looks whether the machine has musl, on which our Node need not run.
    const extension = runsOnGlibc ? getLoadablePath().replace(/-musl(?=[^-]+$)/, '') : getLoadablePath()
    if (!existsSync(extension))
      throw new Error(`sqlite-vec extension not found at ${extension}`)
    db.loadExtension(extension)
    db.enableLoadExtension(false)
    const dimensions = settleDimensions(db, vectorDimensions, log)
    const isNumbered = db.prepare('PRAGMA user_version').get()!.user_version === NUMBERED_ROWS
    const isNew = !db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'knowledgeStackChunks'`).get()
    if (!isNumbered) {
      inTransaction(db, () => {
        db.exec(schema(dimensions))
        if (!isNew) {
          db.function('toIndexText', text => toIndexText(String(text)))
          db.exec(numberRows(dimensions))
        }
        db.exec(`PRAGMA user_version = ${NUMBERED_ROWS}`)
        markNewIndex(db)
      })
    }
    try {
      closeGaps(db, dimensions)
    }
    catch (error) {
      // This happens when the disk is full. The store works as before.
      log.warn(`The vectors of ${path} could not be written anew:`, error)
    }
    log.debug(`Initialized sqlite-vec database for ${path} with ${dimensions} dimensions`)
    return db
  }
  catch (error) {
    db.close()
    throw error
  }
}

/** With the files beside it, which SQLite would take for those of the next store of this name. */
export function removeStore(path: string): void {
  for (const file of [path, `${path}-wal`, `${path}-shm`])
    rmSync(file, { force: true })
}

/** A whole store in one file, with what still waited beside the source, also while others write to it. */
export async function copyStore(path: string, destination: string): Promise<void> {
  mkdirSync(dirname(destination), { recursive: true })
  const unfinished = `${destination}.part`
  const db = new DatabaseSync(path, { timeout: LOCKED_MS })
  try {
    removeStore(unfinished)
    // Copies all pages in one step: after a pause, a change by another connection would make the copy begin anew.
    await backup(db, unfinished, { rate: ALL_PAGES })
    removeStore(destination)
    renameSyncPatiently(unfinished, destination)
  }
  finally {
    db.close()
    removeStore(unfinished)
  }
}
