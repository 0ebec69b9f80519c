/*
 * Reads and writes the documents of a stack's store, with their chunks, the texts for the keyword
 * search and the vectors. A document is found by its stack and item id. Its chunks hang on the
 * document's id, and a chunk's text and vector share the chunk's rowid, so the three tables have
 * to be filled and emptied together. Changes to several rows run in inTransaction, and
 * replaceDocument calls functions that open one themselves, so it has to allow nesting. All SQL
 * goes through prepare, which keeps the statements of each database.
 */
import type { DatabaseSync, StatementSync } from 'node:sqlite'
import type { KnowledgeStackChunkInput, KnowledgeStackChunkRow, KnowledgeStackChunkVector, KnowledgeStackDocumentAnalytics, KnowledgeStackDocumentInfo, KnowledgeStackDocumentInput, KnowledgeStackDocumentRow, KnowledgeStackDocumentSummary, KnowledgeStackVectorInput } from '#shared/channels/knowledgeStore.ts'
import { v7 as newId } from 'uuid'
import { statementsOf } from '#main/storage/keptStatements.ts'
import { MACHINE_PATHS } from '#shared/channels/knowledgeArchives.ts'
import { toIndexText } from './questionWords.ts'
import { inTransaction } from './storeFile.ts'

/** SQLite would take a NUL for the end of a text. */
const withoutNul = (text: string | undefined) => text?.replaceAll('\0', '') ?? ''

/** A compose repeats the same few texts for each file, and preparing them would take a sixth of its time here. */
function prepare(db: DatabaseSync, sql: string): StatementSync {
  // The SQL text is the key. Values belong in parameters, since a text with values in it would add
  // another kept statement for each value.
  const known = statementsOf<StatementSync>(db)
  const statement = known.get(sql) ?? db.prepare(sql)
  known.set(sql, statement)
  return statement
}

/**
 * Gives an object in every case: null, a list, a bare number and broken JSON all become {}, so
 * callers can read keys without a check.
 */
export function parseRecord(text: unknown): Record<string, any> {
  try {
    const value = JSON.parse(String(text))
    return value && typeof value === 'object' && !Array.isArray(value) ? value : {}
  }
  catch {
    return {}
  }
}

/**
 * Adds a document or, if the stack has the item already, renews its metadata and updatedAt. In
 * that case the row keeps its id, type and ignored mark, and the id made here is dropped, which is
 * why the answer comes from RETURNING.
 */
export function upsertDocument(
  db: DatabaseSync,
  stackId: string,
  { itemId, documentType, documentMetadata = {}, ignored = false }: KnowledgeStackDocumentInput,
): string {
  const { id } = prepare(db, `
    INSERT INTO knowledgeStackDocuments (id, knowledgeStackId, itemId, documentType, metadata, ignored) VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (knowledgeStackId, itemId) DO UPDATE SET metadata = excluded.metadata, updatedAt = CURRENT_TIMESTAMP
    RETURNING id`).get(newId(), stackId.trim(), itemId.trim(), documentType, JSON.stringify(documentMetadata), Number(ignored)) as { id: string }
  return id
}

/**
 * The rowid is given explicitly, as it must be that of the chunk: listVectors and deleteChunks
 * find a vector by it.
 */
const INSERT_VECTOR = 'INSERT INTO knowledgeStackVectors (rowid, embedding, chunkId, knowledgeStackId) VALUES (?, ?, ?, ?)'

/** Stores all chunks or none. A chunk's text for the keyword search and its vector get the number of its row. */
export function insertChunks(db: DatabaseSync, stackId: string, documentId: string, chunks: KnowledgeStackChunkInput[]): void {
  const chunkRow = prepare(
    db,
    `
    INSERT INTO knowledgeStackChunks (id, documentId, chunkText, chunkOrder, startIndex, endIndex, originalStartIndex, originalEndIndex, overlapBefore, overlapAfter, metadata, scrubbedChunk)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const textRow = prepare(db, 'INSERT INTO knowledgeStackChunksFts (rowid, chunkText, chunkId, documentId, knowledgeStackId) VALUES (?, ?, ?, ?, ?)')
  const vectorRow = prepare(db, INSERT_VECTOR)
  inTransaction(db, () => {
    for (const chunk of chunks) {
      // An empty id counts as none.
      const id = chunk.id || newId()
      const text = withoutNul(chunk.chunkText)
      // The row number that the database picks here ties the text and the vector below to this
      // chunk.
      const { lastInsertRowid } = chunkRow.run(
        id,
        documentId,
        text,
        chunk.chunkOrder ?? null,
        chunk.startIndex ?? null,
        chunk.endIndex ?? null,
        chunk.originalStartIndex ?? null,
        chunk.originalEndIndex ?? null,
        chunk.overlapBefore ?? 0,
        chunk.overlapAfter ?? 0,
        JSON.stringify(chunk.metadata ?? {}),
        chunk.scrubbedChunk ? withoutNul(chunk.scrubbedChunk) : null,
      )
      // The index gets the text as toIndexText makes it, while the chunk keeps its own wording for
      // display.
      textRow.run(lastInsertRowid, toIndexText(text), id, documentId, stackId)
      // A chunk may come without a vector, which insertVectors can add later. The row number is
      // passed as a BigInt because node:sqlite binds a plain number as a floating-point value.
      if (chunk.vector)
        vectorRow.run(BigInt(lastInsertRowid), chunk.vector, id, stackId)
    }
  })
}

/** Stores all vectors or none. A chunk that was deleted meanwhile needs no vector any more. */
export function insertVectors(db: DatabaseSync, stackId: string, vectors: KnowledgeStackVectorInput[]): void {
  const chunkRow = prepare(db, 'SELECT rowid FROM knowledgeStackChunks WHERE id = ?')
  const earlier = prepare(db, 'DELETE FROM knowledgeStackVectors WHERE rowid = ?')
  const vectorRow = prepare(db, INSERT_VECTOR)
  inTransaction(db, () => {
    for (const { chunkId, vector } of vectors) {
      const chunk = chunkRow.get(chunkId)
      if (!chunk)
        continue
      const row = BigInt(chunk.rowid as number)
      // Makes the call repeatable: a chunk that has a vector gets the new one in its place instead
      // of a second row with the same number.
      earlier.run(row)
      vectorRow.run(row, vector, chunkId, stackId)
    }
  })
}

/** So many vectors reach the page in next to no time. */
const VECTORS_AT_ONCE = 250

/** The next texts of an item after the given place, with their vectors. */
export function listVectors(db: DatabaseSync, stackId: string, itemId: string, after: number): KnowledgeStackChunkVector[] {
  // SQLite keeps the order of a CROSS JOIN, so it goes from the one document to its chunks and
  // then to their vectors by row number. Chunks without a vector or a chunkOrder are left out. The
  // caller passes the last chunkOrder it got as the next place: with orders 0 to 599, it starts at
  // -1, goes on after 249 and 499, and then has them all. Orders must differ within an item, or a
  // page could end between two equal ones.
  const query = prepare(db, `
    SELECT chunkText, chunkOrder, embedding FROM knowledgeStackDocuments document
    CROSS JOIN knowledgeStackChunks chunk ON documentId = document.id CROSS JOIN knowledgeStackVectors vector ON vector.rowid = chunk.rowid
    WHERE document.knowledgeStackId = ? AND itemId = ? AND chunkOrder > ? ORDER BY chunkOrder LIMIT ?`)
  const rows = query.all(stackId, itemId, after, VECTORS_AT_ONCE) as { chunkText: string, chunkOrder: number, embedding: Uint8Array }[]
  // Copies the bytes into a buffer of their own that starts at 0. The buffer behind the embedding
  // may be larger or begin at an offset that Float32Array does not accept.
  return rows.map(({ embedding, ...row }) => ({ ...row, vector: new Float32Array(new Uint8Array(embedding).buffer) }))
}

/** Deletes the chunks that a condition names, and their vectors and texts, which the database does not delete by itself. Answers how many there were. */
export function deleteChunks(db: DatabaseSync, condition: string, ...params: (string | number)[]): number {
  // The condition becomes part of the SQL, so it has to be fixed text with its values in params.
  // The rows are read in full before anything is deleted.
  const rows = prepare(db, `SELECT rowid FROM knowledgeStackChunks WHERE ${condition}`).all(...params)
  // The chunks go last, since the other two tables are found through them. No transaction is
  // opened here; deleteDocuments brings its own.
  for (const table of ['knowledgeStackVectors', 'knowledgeStackChunksFts', 'knowledgeStackChunks']) {
    const deletion = prepare(db, `DELETE FROM ${table} WHERE rowid = ?`)
    for (const { rowid } of rows)
      deletion.run(rowid!)
  }
  return rows.length
}

/** The same for whole documents. */
export function deleteDocuments(db: DatabaseSync, condition: string, ...params: string[]): number {
  return inTransaction(db, () => {
    // The chunks go first, because the condition finds them through document rows that the next
    // statement deletes. The count is of chunks, not of documents.
    const count = deleteChunks(db, `documentId IN (SELECT id FROM knowledgeStackDocuments WHERE ${condition})`, ...params)
    prepare(db, `DELETE FROM knowledgeStackDocuments WHERE ${condition}`).run(...params)
    return count
  })
}

/** Replaces a document. Until the new one is in its place, search finds the old one. A document that was left out of searches stays so. */
export function replaceDocument(db: DatabaseSync, stackId: string, document: KnowledgeStackDocumentInput, chunks: KnowledgeStackChunkInput[]): string {
  return inTransaction(db, () => {
    // Has to be read before the deletion, which takes the ignored mark with it.
    const earlier = findDocumentsOfItems(db, stackId, [document.itemId]).get(document.itemId)
    const ignored = document.ignored || earlier?.ignored
    if (earlier)
      deleteDocuments(db, 'knowledgeStackId = ? AND itemId = ?', stackId, document.itemId)
    // The old row is gone by now, so this inserts a new one with a new id. Ids of the old document
    // lead nowhere afterwards, and its analytics are not carried over.
    const id = upsertDocument(db, stackId, { ...document, ignored })
    insertChunks(db, stackId, id, chunks)
    return id
  })
}

export function updateDocument(
  db: DatabaseSync,
  stackId: string,
  itemId: string,
  change: { ignored: boolean } | { analytics: KnowledgeStackDocumentAnalytics },
): void {
  // The column is one of two names written here, so nothing from the caller gets into the SQL
  // text. If a change had both keys, ignored would win.
  const [column, value] = 'ignored' in change ? ['ignored', Number(Boolean(change.ignored))] : ['analytics', JSON.stringify(change.analytics ?? {})]
  const { changes } = prepare(db, `UPDATE knowledgeStackDocuments SET ${column} = ?, updatedAt = CURRENT_TIMESTAMP WHERE knowledgeStackId = ? AND itemId = ?`)
    .run(value!, stackId, itemId)
  // The database counts a matching row even if its value stays the same, so 0 means that there is
  // no such document.
  if (!changes)
    throw new Error(`Document not found: knowledgeStackId=${stackId}, itemId=${itemId}`)
}

/**
 * Applies the mappings in their order, each on the result of those before. With a to b and then b
 * to c, a document a ends as c and counts twice. To move both a and b on by one, b to c has to
 * come first. An old id that no document has adds 0.
 */
export function updateItemIds(db: DatabaseSync, stackId: string, mappings: { oldItemId: string, newItemId: string }[]): number {
  const update = prepare(db, 'UPDATE knowledgeStackDocuments SET itemId = ? WHERE knowledgeStackId = ? AND itemId = ?')
  return inTransaction(db, () => mappings.reduce((count, { oldItemId, newItemId }) => count + Number(update.run(newItemId, stackId, oldItemId).changes), 0))
}

/** A copied or restored store names the stack that it comes from in every row. */
export function updateStackId(db: DatabaseSync, oldId: string, newId: string): void {
  // The parameter newId hides the imported function of that name here.
  if (oldId === newId)
    return
  inTransaction(db, () => {
    // The table with the texts comes last: its pages would push those of the vectors out of the cache.
    for (const table of ['knowledgeStackDocuments', 'knowledgeStackVectors', 'knowledgeStackChunksFts']) {
      // One statement for all rows would first copy the table into a temporary file.
      const update = prepare(db, `UPDATE ${table} SET knowledgeStackId = ? WHERE rowid = ?`)
      // The row numbers are collected before the first update, so the loop does not walk through a
      // table that it is changing. The chunks themselves carry no stack id and need no update.
      for (const { rowid } of prepare(db, `SELECT rowid FROM ${table} WHERE knowledgeStackId = ?`).all(oldId))
        update.run(newId, rowid!)
    }
  })
}

/**
 * Removes the keys in MACHINE_PATHS from the metadata of all documents in the database, whichever
 * stack they belong to.
 */
export function forgetPaths(db: DatabaseSync): void {
  const update = prepare(db, 'UPDATE knowledgeStackDocuments SET metadata = ? WHERE id = ?')
  inTransaction(db, () => {
    for (const { id, metadata } of prepare(db, 'SELECT id, metadata FROM knowledgeStackDocuments').all()) {
      const facts = parseRecord(metadata)
      const kept = Object.fromEntries(Object.entries(facts).filter(([key]) => !MACHINE_PATHS.includes(key)))
      // Rows that lose no key are not written. Unreadable metadata counts as having no keys, so it
      // stays as it is.
      if (Object.keys(kept).length < Object.keys(facts).length)
        update.run(JSON.stringify(kept), id!)
    }
  })
}

/**
 * Adds the parsed metadata as documentMetadata and leaves the other columns as stored, so ignored
 * is still a number here. No row gives null.
 */
function documentOf(row: Record<string, unknown> | undefined) {
  return row ? { ...row, documentMetadata: parseRecord(row.metadata) } as KnowledgeStackDocumentRow : null
}

export const getDocument = (db: DatabaseSync, id: string) => documentOf(prepare(db, 'SELECT * FROM knowledgeStackDocuments WHERE id = ?').get(id))

export function findDocument(db: DatabaseSync, stackId: string, itemId: string) {
  return documentOf(prepare(db, 'SELECT * FROM knowledgeStackDocuments WHERE knowledgeStackId = ? AND itemId = ?').get(stackId, itemId))
}

/**
 * Unlike in documentOf, the parsed metadata takes the place of the stored text under the same
 * name.
 */
export function getChunk(db: DatabaseSync, id: string): KnowledgeStackChunkRow | null {
  const row = prepare(db, 'SELECT * FROM knowledgeStackChunks WHERE id = ?').get(id)
  return row ? { ...row, metadata: parseRecord(row.metadata) } as unknown as KnowledgeStackChunkRow : null
}

/**
 * The order matters: listDocuments takes the first of these that a document has as its title.
 */
const TITLES = ['fileName', 'noteTitle', 'youTubeTitle', 'webLinkTitle', 'conversationTitle']

/**
 * Compares by character codes, not by the rules of a language, so "B" comes before "a". Equal
 * texts give 0, which lets a sort go on to its next criterion with ||.
 */
export const byText = (first: string, second: string) => first < second ? -1 : Number(first > second)

export function listDocuments(db: DatabaseSync, stackId: string): KnowledgeStackDocumentSummary[] {
  // Counting in a subquery keeps documents without chunks in the list, with totalChunks 0.
  const query = prepare(db, `
    SELECT id, itemId, documentType, metadata, analytics, createdAt, updatedAt, (SELECT count(*) FROM knowledgeStackChunks WHERE documentId = document.id) AS totalChunks
    FROM knowledgeStackDocuments document WHERE knowledgeStackId = ?`)
  const rows = query.all(stackId) as Record<string, any>[]
  // SQLite writes CURRENT_TIMESTAMP in UTC but without a zone, and the added Z keeps Date from
  // reading it as local time. Titles are worked out once before the sort, with the item id for
  // documents that have none.
  return rows
    .map(({ metadata, analytics, createdAt, updatedAt, ...row }) => ({
      ...row as Pick<KnowledgeStackDocumentSummary, 'id' | 'itemId' | 'documentType' | 'totalChunks'>,
      knowledgeStackId: stackId,
      isWhole: analytics !== '{}',
      gaps: parseRecord(analytics).gaps,
      documentMetadata: parseRecord(metadata),
      createdAt: new Date(`${createdAt}Z`),
      updatedAt: new Date(`${updatedAt}Z`),
    }))
    .map(summary => ({ summary, title: String(TITLES.map(key => summary.documentMetadata[key]).find(title => title != null) ?? summary.itemId) }))
    .sort((first, second) => byText(first.summary.documentType, second.summary.documentType) || byText(first.title, second.title))
    .map(({ summary }) => summary)
}

/**
 * Items without a document are absent from the map.
 */
export function findDocumentsOfItems(db: DatabaseSync, stackId: string, itemIds: string[]): Map<string, KnowledgeStackDocumentInfo> {
  // The ids travel as one JSON parameter. The SQL text thus stays the same for any number of them,
  // prepare keeps one statement, and the limit on parameters does not matter.
  const query = prepare(db, `
    SELECT itemId, id, ignored, analytics FROM knowledgeStackDocuments
    WHERE knowledgeStackId = ? AND itemId IN (SELECT value FROM json_each(?))`)
  return new Map(query.all(stackId, JSON.stringify(itemIds)).map(({ itemId, id, ignored, analytics }) => {
    const document = { documentId: id as string, ignored: ignored === 1, gaps: parseRecord(analytics).gaps }
    return [itemId as string, document]
  }))
}

/**
 * The folder stands inside the JSON metadata, so all documents of the stack are read and compared
 * here. The path must be equal; items of a folder below it do not match.
 */
export function listItemsOfFolder(db: DatabaseSync, stackId: string, sourceFolder: string): string[] {
  return prepare(db, 'SELECT itemId, metadata FROM knowledgeStackDocuments WHERE knowledgeStackId = ?')
    .all(stackId)
    .filter(({ metadata }) => parseRecord(metadata).sourceFolder === sourceFolder)
    .map(({ itemId }) => itemId as string)
}
