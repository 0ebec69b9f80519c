/*
 * Writes, changes and deletes the rows of a classic store: documents, the chunks of a document and
 * the vectors of a chunk. The functions run their statements on the database or transaction that
 * they get and begin no transaction themselves, so a caller whose steps must hold together has to
 * pass one. Rows are written from the document down to the vector, since each refers to the one
 * above it. Lists travel as a single JSON parameter, which the statement unfolds into rows. The
 * conditions of the delete functions become part of the SQL text, and their values go separately
 * as parameters.
 */
import type { PGlite, Transaction } from '@electric-sql/pglite'
import type { KnowledgeStackChunkInput, KnowledgeStackDocumentInput, KnowledgeStackVectorInput } from '#shared/channels/knowledgeStore.ts'
import { v7 as newId } from 'uuid'
import { MACHINE_PATHS } from '#shared/channels/knowledgeArchives.ts'

/**
 * While a transaction is open, it must be passed here and not the database: PGlite lets queries on
 * the database wait until the transaction ends, so the two would wait for each other.
 */
export type Database = PGlite | Transaction

/** The database takes no NUL, and older versions stored no other sign that nobody can see. */
const withoutControls = (text: string): string => text.toWellFormed().replace(/(?![\t\n\r\x80-\x9F])\p{Cc}/gu, '')

/** All rows travel in one text, whatever their number. */
const toJson = (value: unknown): string => JSON.stringify(value, (_, part) => typeof part === 'string' ? withoutControls(part) : part)

/**
 * pgvector reads vectors in this form: the numbers 0.5, -1 and 2 become "[0.5,-1,2]". The copy is
 * needed because something that is only like an array has no join.
 */
export const vectorText = (vector: ArrayLike<number>): string => `[${Array.from(vector).join(',')}]`

/**
 * If the stack already has the item, only its metadata is replaced; type, ignored flag, analytics
 * and chunks of the stored row stay. The conflict is found through the unique constraint over both
 * columns. Updating, instead of doing nothing, also makes RETURNING answer the id of a row that
 * was already there.
 */
export async function upsertDocument(
  db: Database,
  stackId: string,
  { itemId, documentType, documentMetadata = {}, ignored = false }: KnowledgeStackDocumentInput,
): Promise<string> {
  const { rows } = await db.query<{ id: string }>(
    `
    INSERT INTO "knowledgeStackDocuments" ("knowledgeStackId", "itemId", "documentType", "metadata", "ignored") VALUES ($1, $2, $3, $4, $5)
    ON CONFLICT ("knowledgeStackId", "itemId") DO UPDATE SET "metadata" = excluded."metadata" RETURNING "id"`,
    [stackId.trim(), itemId.trim(), documentType, toJson(documentMetadata), ignored],
  )
  return rows[0]!.id
}

/**
 * Adds vectors and replaces none. An unknown chunkId breaks the foreign key, and a vector of
 * another length does not fit the column; either fails the whole statement, so that no vector of
 * the list is stored.
 */
export async function insertVectors(db: Database, vectors: KnowledgeStackVectorInput[]): Promise<void> {
  await db.query(
    `
    INSERT INTO "knowledgeStackVectors" ("chunkId", "embedding")
    SELECT "chunkId", "embedding"::vector FROM json_to_recordset($1::json) AS vector ("chunkId" text, "embedding" text)`,
    [toJson(vectors.map(({ chunkId, vector }) => ({ chunkId, embedding: vectorText(vector) })))],
  )
}

/** Stores chunks, with the vectors that they bring, and answers their ids. A place of 0 is stored as null for older versions. */
export async function insertChunks(db: Database, documentId: string, chunks: KnowledgeStackChunkInput[]): Promise<string[]> {
  // The vector leaves the row, since it has a table of its own. Missing ids are made here and not
  // by the column's default, because the vectors and the answer need them. A scrubbed text of
  // nothing but blanks ends as an empty text, a missing or empty one as null.
  const rows = chunks.map(({ vector, ...chunk }) => ({
    ...chunk,
    id: chunk.id || newId(),
    scrubbedChunk: chunk.scrubbedChunk ? chunk.scrubbedChunk.trim() : null,
  }))
  // Fields that the JSON lacks arrive as null, and a column's default does not replace a null that
  // is given, hence the coalesce. Two chunks of a document with the same chunkOrder fail the whole
  // statement. The search vector is not set here: a trigger derives it from the text.
  await db.query(
    `
    INSERT INTO "knowledgeStackChunks" ("id", "documentId", "chunkText", "chunkOrder", "startIndex", "endIndex", "originalStartIndex", "originalEndIndex", "overlapBefore", "overlapAfter", "metadata", "scrubbedChunk")
    SELECT "id", $1, "chunkText", "chunkOrder",
      nullif("startIndex", 0), nullif("endIndex", 0), nullif("originalStartIndex", 0), nullif("originalEndIndex", 0),
      coalesce("overlapBefore", 0), coalesce("overlapAfter", 0), coalesce("metadata", '{}'), "scrubbedChunk"
    FROM json_to_recordset($2::json) AS chunk (
      "id" text, "chunkText" text, "chunkOrder" integer, "startIndex" integer, "endIndex" integer, "originalStartIndex" integer, "originalEndIndex" integer,
      "overlapBefore" integer, "overlapAfter" integer, "metadata" jsonb, "scrubbedChunk" text)`,
    [documentId, toJson(rows)],
  )
  // Rows and chunks have the same order, so the index leads to the id. Of three chunks where only
  // the second lacks a vector, two entries remain, with the ids of rows 0 and 2.
  const vectors = chunks.flatMap(({ vector }, index) => vector ? { chunkId: rows[index]!.id, vector } : [])
  if (vectors.length > 0)
    await insertVectors(db, vectors)
  return rows.map(({ id }) => id)
}

/** Replaces a document. Until the new one is in its place, search finds the old one. A document that was left out of searches stays so. */
export async function replaceDocument(
  db: Database,
  stackId: string,
  document: KnowledgeStackDocumentInput,
  chunks: KnowledgeStackChunkInput[],
): Promise<string> {
  // The old row must go first, or the upsert would keep it together with its old chunks. Its flag
  // is read in the same step, since it is gone afterwards. Only a transaction makes deletion and
  // insertion appear as one change.
  const { rows } = await db.query<{ ignored: boolean | null }>(
    'DELETE FROM "knowledgeStackDocuments" WHERE "knowledgeStackId" = $1 AND "itemId" = $2 RETURNING "ignored"',
    [stackId, document.itemId],
  )
  // A flag that is set on either side wins: stored true and given false make true, while null or
  // no old row count as false. The new row has a new id and empty analytics.
  const id = await upsertDocument(db, stackId, { ...document, ignored: document.ignored || rows[0]?.ignored || false })
  await insertChunks(db, id, chunks)
  return id
}

/** Documents go with their chunks, chunks with their vectors. Answers how many chunks are gone. */
export async function deleteDocuments(db: Database, condition: string, ...params: unknown[]): Promise<number> {
  // Counted beforehand, because the deletion reports documents and not the chunks that go with
  // them. Both statements get the same condition and parameters. Documents without chunks are
  // deleted too, but add nothing to the number.
  const chunks = await db.query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM "knowledgeStackChunks" WHERE "documentId" IN (SELECT "id" FROM "knowledgeStackDocuments" WHERE ${condition})`,
    params,
  )
  await db.query(`DELETE FROM "knowledgeStackDocuments" WHERE ${condition}`, params)
  return chunks.rows[0]!.count
}

/**
 * The document stays, even when its last chunk goes. The condition is read against the columns of
 * the chunks table.
 */
export async function deleteChunks(db: Database, condition: string, ...params: unknown[]): Promise<number> {
  const { affectedRows } = await db.query(`DELETE FROM "knowledgeStackChunks" WHERE ${condition}`, params)
  return affectedRows ?? 0
}

/**
 * A parameter cannot stand for a column's name, so the name goes into the text, and the type
 * restricts it to these two.
 */
export async function updateDocument(db: Database, column: 'ignored' | 'analytics', value: unknown, stackId: string, itemId: string): Promise<void> {
  const { affectedRows } = await db.query(`UPDATE "knowledgeStackDocuments" SET "${column}" = $1 WHERE "knowledgeStackId" = $2 AND "itemId" = $3`, [
    value,
    stackId,
    itemId,
  ])
  // Inside a transaction this error also undoes what was changed before it.
  if (!affectedRows)
    throw new Error(`Document not found: knowledgeStackId=${stackId}, itemId=${itemId}`)
}

/**
 * An unknown chunk is passed over without an error. A missing text is stored as empty and not as
 * null, so search still hands it out as a scrubbed text.
 */
export async function updateScrubbedChunk(db: Database, chunkId: string, text: string): Promise<void> {
  await db.query('UPDATE "knowledgeStackChunks" SET "scrubbedChunk" = $1 WHERE "id" = $2', [withoutControls(text ?? ''), chunkId])
}

/**
 * Only documents name their stack, so chunks and vectors move along untouched. If both stacks hold
 * the same item, the unique constraint fails the statement and no document moves. The parameter
 * newId hides the imported function of that name.
 */
export async function updateStackId(db: Database, oldId: string, newId: string): Promise<void> {
  await db.query('UPDATE "knowledgeStackDocuments" SET "knowledgeStackId" = $1 WHERE "knowledgeStackId" = $2', [newId, oldId])
}

/** Removes what only meant something on the machine that a store comes from. */
export async function forgetPaths(db: Database): Promise<void> {
  // The first operator removes the listed keys from the top level of the metadata, the second
  // finds rows that have at least one of them. Without that condition every document would be
  // written, and the trigger would renew its updatedAt.
  await db.query('UPDATE "knowledgeStackDocuments" SET "metadata" = "metadata" - $1::text[] WHERE "metadata" ?| $1::text[]', [MACHINE_PATHS])
}
