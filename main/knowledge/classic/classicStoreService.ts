/*
 * Carries out the work on classic stores: it creates, opens, changes, searches, packs, imports and
 * deletes them. Requests about rows pass through use, which fetches the open store or opens it,
 * and changes also through a transaction. All of them share one queue, so the map of open stores
 * is never altered by two requests at once. Creating, packing, importing and deleting go around
 * use, because they deal with a store's files as a whole. The statements come from the
 * neighbouring modules, and the answers are shaped here.
 */
import type { PGlite, Transaction } from '@electric-sql/pglite'
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { ClassicStoreOperations } from '#shared/channels/knowledgeClassic.ts'
import type { KnowledgeStackAnalytics, KnowledgeStackSearchRequest, KnowledgeStackSearchResult, TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { ClassicStore } from './openClassicStore.ts'
import { existsSync } from 'node:fs'
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import pLimit from 'p-limit'
import { renamePatiently } from '#main/shell/system/files.ts'
import { knowledgeFolders, versionFile } from '../knowledgeFolders.ts'
import { createWordShare, splitQuestion, toSimilarity } from '../questionWords.ts'
import { deleteChunks, deleteDocuments, forgetPaths, insertChunks, insertVectors, replaceDocument, updateDocument, updateScrubbedChunk, updateStackId, upsertDocument, vectorText } from './classicDocuments.ts'
import { searchQueries, VIEW_QUERIES } from './classicQueries.ts'
import { createPgliteSchema } from './classicSchema.ts'
import { packStore } from './cleanStore.ts'
import { confineDatabase } from './confineDatabase.ts'
import { createClassicStore, openClassicStore } from './openClassicStore.ts'
import { unpackStore } from './unpackStore.ts'

// Called while the module loads, so that it has run before the first store is opened.
confineDatabase()

/**
 * Adds the requests that the main process makes by itself, beyond the operations that have a
 * channel.
 */
export interface ClassicStoreFunctions extends ClassicStoreOperations {
  deleteStore: (request: { knowledgeStackId: string }) => void
  /** Writes the store into a compressed tar archive, as it is. */
  packStore: (request: { knowledgeStackId: string, outputPath: string }) => void
  /** Keeps a store that exists, since another workspace may have the same stack. Answers whether the archive was taken in. */
  importStore: (request: { knowledgeStackId: string, carriedId: string, archive: string }) => boolean
}

/** An open store takes more than 100 MB. */
const MOST_OPEN = 4
/** Softens how much the first ranks of a list weigh against the later ones. */
const RANK_OFFSET = 60

/** Marks a store that is still being prepared, so that it appears as a whole or not at all. */
const UNFINISHED = '.arriving'

/**
 * Metadata and analytics are answered as JSON text and the flag as 0 or 1, while documentMetadata
 * brings the same metadata as an object. The callers append the condition.
 */
const DOCUMENT = `
  SELECT "id", "knowledgeStackId", "itemId", "documentType", "metadata"::text, "analytics"::text, "ignored"::integer, "createdAt"::text, "updatedAt"::text, coalesce("metadata", '{}') AS "documentMetadata"
  FROM "knowledgeStackDocuments"`
/**
 * The second parameter is a list even for a single item, which callers wrap as [itemId].
 */
const DOCUMENTS_OF_ITEMS = '"knowledgeStackId" = $1 AND "itemId" = ANY($2::text[])'

async function select<Row>(db: PGlite | Transaction, text: string, ...params: unknown[]): Promise<Row[]> {
  return (await db.query<Row>(text, params)).rows
}

/** The database answers sums as texts, and null when there are no rows. */
const toNumbers = <Row extends object>(row: Row): Row => Object.fromEntries(Object.entries(row).map(([name, value]) => [name, Number(value ?? 0)])) as Row

/** An empty list is answered without opening a store. */
function unlessEmpty<Name extends string, Request extends Record<Name, unknown[]>, Answer>(
  name: Name,
  nothing: Answer,
  work: (request: Request) => Promise<Answer>,
) {
  // The list is looked at before the request joins the queue, so an empty one does not wait for
  // others either. The answer is then a plain value and not a promise.
  return (request: Request): Answer | Promise<Answer> => request[name].length === 0 ? nothing : work(request)
}

/**
 * Runs the query for the search type and then gives each hit a similarity. The hits keep the order
 * of the query, so their similarities need not fall from one to the next.
 */
async function search(
  { db, dimensions }: ClassicStore,
  { knowledgeStackId, searchType, queryText = '', queryEmbedding, ordinaryLikeness, matchCount }: KnowledgeStackSearchRequest,
): Promise<KnowledgeStackSearchResult[]> {
  const { unspaced, indexed } = splitQuestion(queryText)
  // Built for each search, as the text depends on the store's dimensions and on whether words must
  // be looked up in the texts themselves.
  const query = searchQueries(dimensions, unspaced.length > 0)[searchType]
  if (!query)
    throw new Error(`Invalid search type: ${searchType}`)
  // Checked here because turning a missing embedding into text would fail with a less telling
  // error.
  if (searchType !== 'keyword' && !queryEmbedding)
    throw new Error(`queryEmbedding is required for ${searchType} search`)
  // The words that the index does not know travel as one array, hence the double brackets:
  // together they fill a single placeholder. Without such words the whole question goes to the
  // index, and nothing may be added, since the query has no place for it.
  const [words, more] = unspaced.length > 0 ? [indexed, [unspaced]] : [queryText, []]
  // These are functions so that only the chosen one runs; a keyword search may have no embedding
  // to turn into text. The stack takes $1, and the order here must match the rest. In a hybrid
  // search the words are $2, the vector $3, the number of hits $4, the offset $5 and the list $6.
  const params = {
    keyword: () => [words, matchCount, ...more],
    semantic: () => [vectorText(queryEmbedding!), matchCount],
    hybrid: () => [words, vectorText(queryEmbedding!), matchCount, RANK_OFFSET, ...more],
  }[searchType]()
  const rows = await select<KnowledgeStackSearchResult & { chunkOrder: number }>(db, query.text, knowledgeStackId, ...params)
  // The scores do not serve as a likeness: a hybrid one is made of ranks, and a semantic one may
  // come from half precision. So the cosine is taken again from the full vectors, but only for the
  // chunks that were found. The ids limit the work, and no index is needed.
  const compared = searchType === 'keyword'
    ? []
    : await select<{ chunkId: string, cosine: number }>(
        db,
        `SELECT "chunkId", 1 - ("embedding" <=> $1::vector) AS "cosine" FROM "knowledgeStackVectors" WHERE "chunkId" = ANY($2::text[])`,
        vectorText(queryEmbedding!),
        rows.map(({ chunkId }) => chunkId),
      )
  // A hybrid hit that only its words brought up may have no vector; its cosine is then undefined.
  const cosines = new Map(compared.map(({ chunkId, cosine }) => [chunkId, cosine]))
  // A hit of a keyword search holds all words, in whatever form.
  const shareWords = searchType === 'keyword' ? () => 1 : createWordShare(queryText)
  // The chunk's order is dropped from the answer. A scrubbed text appears only if it is not null,
  // and an empty one counts as present.
  return rows.map(({ chunkOrder, scrubbedChunk, ...row }) => ({
    ...row,
    searchType,
    similarity: toSimilarity(shareWords(row.chunkText), cosines.get(row.chunkId), ordinaryLikeness),
    ...scrubbedChunk != null && { scrubbedChunk },
  }))
}

/** A link could lead the database to files outside of the store, and this function in circles. */
async function assertPlainFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // The entries describe themselves and not what they point to, so a link is neither a folder
    // nor a file and ends in the error.
    if (entry.isDirectory())
      await assertPlainFiles(join(folder, entry.name))
    else if (!entry.isFile())
      throw new Error('The store holds more than files and folders')
  }
}

/** Adapts an imported store to the stack that takes it over. */
async function settle(folder: string, carriedId: string, stackId: string): Promise<void> {
  // Has to come before the opening, since the database begins to read and write the files at once.
  await assertPlainFiles(folder)
  const { db, dimensions } = await openClassicStore(folder)
  try {
    // The schema comes first, because the two changes after it update rows and would set off
    // whatever triggers the store brought along. It is built with the store's own dimensions, so
    // that the new functions fit its vectors.
    await db.exec(createPgliteSchema(dimensions))
    await updateStackId(db, carriedId, stackId)
    await forgetPaths(db)
  }
  finally {
    // Also needed after a failure, as the caller then deletes the folder, and after a success
    // moves it.
    await db.close()
  }
}

/** The stores of classic stacks. The database runs in this thread, so its requests are answered one after another. */
export function createService({ settings: { userDataPath }, log }: ThreadSurroundings<{ userDataPath: string }>): ThreadService<ClassicStoreFunctions> {
  const folders = knowledgeFolders(userDataPath)
  // Tasks run one at a time in the order in which they came. A task must not wait for another
  // turn, since that would begin only after its own end; so close and keep take none and rely on
  // their callers to hold one.
  const turns = pLimit(1)
  /** The open stores; the one that was used last stands last. */
  const open = new Map<string, ClassicStore>()

  // Deletes stores that were unfinished when the program ended.
  void turns(async () => {
    // This takes the first turn, before any import can begin. Later it could delete the folder of
    // an import under way, which has the same ending.
    const names = await readdir(folders.classicStores).catch(() => [])
    await Promise.all(names.filter(name => name.endsWith(UNFINISHED)).map(name => rm(join(folders.classicStores, name), { recursive: true, force: true })))
  }).catch(error => log.warn('An unfinished store stays behind:', error))

  async function close(stackId: string): Promise<void> {
    // The store leaves the map before it is closed, so a failed closing cannot leave a broken
    // store in use. Such a failure is only logged, and a stack without an open store is passed
    // over.
    const store = open.get(stackId)
    open.delete(stackId)
    await store?.db.close().catch(error => log.warn('Error closing KS database:', error))
  }

  async function keep(stackId: string, opening: Promise<ClassicStore>): Promise<ClassicStore> {
    // Waiting comes first, so that a failed opening leaves the map as it was.
    const store = await opening
    // A map keeps the place of a key that is set again; only deleting it first moves the store to
    // the end.
    open.delete(stackId)
    open.set(stackId, store)
    // The list leaves out the last four: with five open stores it holds the first, which has been
    // unused the longest, and with four or fewer it is empty.
    for (const longUnused of [...open.keys()].slice(0, -MOST_OPEN))
      await close(longUnused)
    return store
  }

  /** After a failure the store is opened anew: the database may have broken down. */
  function use<Request extends { knowledgeStackId: string }, Answer>(work: (store: ClassicStore, request: Request) => Promise<Answer>) {
    return (request: Request): Promise<Answer> => turns(async () => {
      const { knowledgeStackId: id } = request
      // A store that is open already passes through keep as well, which marks it as the one used
      // last.
      const store = await keep(id, open.has(id) ? Promise.resolve(open.get(id)!) : openClassicStore(folders.classicStore(id)))
      // This holds for every error of the work, also for one such as a document that is not found.
      // The closing belongs to the same turn, so the next request already opens the store anew,
      // and the caller still gets the first error.
      return work(store, request).catch(async (error) => {
        await close(id)
        throw error
      })
    })
  }

  // Either all statements of the work are kept or, if it throws, none. The work gets only the
  // transaction, not the database, because a query on the database would wait for the transaction
  // to end.
  function change<Request extends { knowledgeStackId: string }, Answer>(work: (db: Transaction, request: Request) => Promise<Answer>) {
    return use<Request, Answer>(({ db }, request) => db.transaction(tx => work(tx, request)) as Promise<Answer>)
  }

  return {
    // A store that is open under this id is closed first. The new one stays open, so the inserts
    // that follow find it at once.
    createPgliteDb: ({ knowledgeStackId: id, vectorDimensions }) => turns(async () => {
      await close(id)
      await keep(id, createClassicStore(folders.classicStore(id), vectorDimensions))
      return { success: true }
    }),
    closePgliteDb: ({ knowledgeStackId }) => turns(() => close(knowledgeStackId)),
    deleteStore: ({ knowledgeStackId }) => turns(async () => {
      // The files must not disappear under an open database.
      await close(knowledgeStackId)
      await rm(folders.classicStore(knowledgeStackId), { recursive: true, force: true })
    }),
    packStore: ({ knowledgeStackId, outputPath }) => turns(async () => {
      // Packing opens the store again, and two open databases would overwrite each other's changes.
      await close(knowledgeStackId)
      await writeFile(outputPath, (await packStore(folders.classicStore(knowledgeStackId))).stream())
    }),
    importStore: ({ knowledgeStackId, carriedId, archive }) => turns(async () => {
      const folder = folders.classicStore(knowledgeStackId)
      // The version file shows that a store exists. The folder alone does not, since asking for a
      // store's path creates an empty one.
      if (existsSync(versionFile(folder)))
        return false
      const arriving = folder + UNFINISHED
      try {
        await unpackStore(archive, arriving, log)
        // Done before the move, so that a store which cannot be opened or adapted never takes the
        // stack's place.
        await settle(arriving, carriedId, knowledgeStackId)
        // Only a folder without a version file gets this far, and it would stand in the way of the
        // renaming.
        await rm(folder, { recursive: true, force: true })
        await renamePatiently(arriving, folder)
        return true
      }
      finally {
        // After a success the folder has been moved and there is nothing to delete, which force
        // permits; after a failure this clears the remains.
        await rm(arriving, { recursive: true, force: true })
      }
    }),

    upsertDocument: change((db, { knowledgeStackId, document }) => upsertDocument(db, knowledgeStackId, document)),
    replaceDocument: change((db, { knowledgeStackId, document, chunks }) => replaceDocument(db, knowledgeStackId, document, chunks)),
    insertChunk: change(async (db, { knowledgeStackId, document, chunk }) => {
      // The document is found or made first, since the chunk needs its id; if it exists, its
      // metadata is renewed. An id that comes with the chunk is dropped, so insertChunks makes a
      // new one.
      const [id] = await insertChunks(db, await upsertDocument(db, knowledgeStackId, document), [{ ...chunk, id: undefined }])
      return id!
    }),
    batchInsertChunks: unlessEmpty('chunks', undefined, change(async (db, { documentId, chunks }) => void await insertChunks(db, documentId, chunks))),
    insertVector: change((db, { vector }) => insertVectors(db, [vector])),
    batchInsertVectors: unlessEmpty('vectors', undefined, change((db, { vectors }) => insertVectors(db, vectors))),

    deleteChunk: change(async (db, { chunkId }) => void await deleteChunks(db, '"id" = $1', chunkId)),
    deleteChunksByItemId: change(async (db, { knowledgeStackId, itemId }) =>
      void await deleteDocuments(db, '"knowledgeStackId" = $1 AND "itemId" = $2', knowledgeStackId, itemId),
    ),
    deleteChunksByItemIdFromPage: change(async (db, { knowledgeStackId, itemId, pageNumber }) => {
      // The given page goes too: with 3, chunks of pages 3 and 4 are deleted and those of page 2
      // stay. A chunk without a page counts as page 0. The cast compares numbers, as among texts
      // "10" would come before "9".
      await deleteChunks(
        db,
        `"documentId" IN (SELECT "id" FROM "knowledgeStackDocuments" WHERE ${DOCUMENTS_OF_ITEMS}) AND coalesce("metadata"->>'pageNumber', '0')::numeric >= $3`,
        knowledgeStackId,
        [itemId],
        pageNumber,
      )
    }),
    batchDeleteChunksByItemIds: unlessEmpty(
      'itemIds',
      0,
      change((db, { knowledgeStackId, itemIds }) => deleteDocuments(db, DOCUMENTS_OF_ITEMS, knowledgeStackId, itemIds)),
    ),
    batchDeleteChunksByChunkIds: unlessEmpty(
      'chunkIds',
      0,
      change((db, { knowledgeStackId, chunkIds }) =>
        deleteChunks(
          db,
          '"id" = ANY($2::text[]) AND "documentId" IN (SELECT "id" FROM "knowledgeStackDocuments" WHERE "knowledgeStackId" = $1)',
          knowledgeStackId,
          chunkIds,
        ),
      ),
    ),
    deleteDocument: change(async (db, { documentId }) => void await deleteDocuments(db, '"id" = $1', documentId)),
    deleteKnowledgeStackData: change(async (db, { knowledgeStackId }) => void await deleteDocuments(db, '"knowledgeStackId" = $1', knowledgeStackId)),

    updateScrubbedChunk: change((db, { chunkId, scrubbedChunk }) => updateScrubbedChunk(db, chunkId, scrubbedChunk)),
    updateDocumentIgnored: change((db, { knowledgeStackId, itemId, ignored }) => updateDocument(db, 'ignored', Boolean(ignored), knowledgeStackId, itemId)),
    updateDocumentAnalytics: change((db, { knowledgeStackId, itemId, analytics }) =>
      updateDocument(db, 'analytics', analytics ?? {}, knowledgeStackId, itemId),
    ),
    updateKnowledgeStackIdReferences: change((db, { oldKnowledgeStackId, newKnowledgeStackId }) => updateStackId(db, oldKnowledgeStackId, newKnowledgeStackId)),

    getKnowledgeStackDocuments: use(({ db }, { knowledgeStackId }) =>
      select(
        db,
        `
      SELECT "documentId" AS "id", $1 AS "knowledgeStackId", "itemId", "documentType", "totalChunks", coalesce("metadata", '{}') AS "documentMetadata",
        (SELECT "analytics" <> '{}' FROM "knowledgeStackDocuments" WHERE "id" = "documentId") IS TRUE AS "isWhole",
        (SELECT "analytics"->'gaps' FROM "knowledgeStackDocuments" WHERE "id" = "documentId") AS "gaps",
        "createdAt" AT TIME ZONE 'UTC' AS "createdAt", "updatedAt" AT TIME ZONE 'UTC' AS "updatedAt"
      FROM (${VIEW_QUERIES.getKnowledgeStackDocuments.text}) documents`,
        knowledgeStackId,
      ),
    ),
    getDocumentById: use(async ({ db }, { documentId }) => (await select<never>(db, `${DOCUMENT} WHERE "id" = $1`, documentId))[0] ?? null),
    findDocumentByItemId: use(async ({ db }, { knowledgeStackId, itemId }) =>
      (await select<never>(db, `${DOCUMENT} WHERE ${DOCUMENTS_OF_ITEMS}`, knowledgeStackId, [itemId]))[0] ?? null,
    ),
    getDocumentInfoByItemIds: unlessEmpty(
      'itemIds',
      new Map(),
      use(async ({ db }, { knowledgeStackId, itemIds }) => {
        // Items that the stack does not have get no entry in the answer, so the caller can tell
        // them from the others. A flag that is null is answered as false.
        const query = `SELECT "itemId", "id", "ignored", "analytics"->'gaps' AS "gaps" FROM "knowledgeStackDocuments" WHERE ${DOCUMENTS_OF_ITEMS}`
        const rows = await select<{ itemId: string, id: string, ignored: boolean | null, gaps: TextGaps | null }>(db, query, knowledgeStackId, itemIds)
        return new Map(rows.map(({ itemId, id, ignored, gaps }) => [itemId, { documentId: id, ignored: ignored === true, gaps }]))
      }),
    ),
    getDocumentItemIdsBySourceFolder: use(async ({ db }, { knowledgeStackId, sourceFolder }) => {
      // The whole text is compared, so documents from a folder's subfolders are not found.
      const rows = await select<{ itemId: string }>(
        db,
        `SELECT "itemId" FROM "knowledgeStackDocuments" WHERE "knowledgeStackId" = $1 AND "metadata"->>'sourceFolder' = $2`,
        knowledgeStackId,
        sourceFolder,
      )
      return rows.map(({ itemId }) => itemId)
    }),
    getUniqueDocumentInfoFromChunkIds: unlessEmpty(
      'chunkIds',
      [],
      use(({ db }, { chunkIds }) =>
        select(
          db,
          `
      SELECT "itemId", "documentType", coalesce("metadata", '{}') AS "metadata" FROM "knowledgeStackDocuments"
      WHERE "id" IN (SELECT "documentId" FROM "knowledgeStackChunks" WHERE "id" = ANY($1::text[])) ORDER BY "itemId"`,
          chunkIds,
        ),
      ),
    ),

    getChunkById: use(async ({ db }, { chunkId }) =>
      (await select<never>(
        db,
        `
      SELECT "id", "documentId", "chunkText", "chunkOrder", "startIndex", "endIndex", "originalStartIndex", "originalEndIndex", "overlapBefore", "overlapAfter",
        coalesce("metadata", '{}') AS "metadata", "scrubbedChunk", "createdAt"::text
      FROM "knowledgeStackChunks" WHERE "id" = $1`,
        chunkId,
      ))[0] ?? null,
    ),
    getChunksWithOverlapInfo: use(({ db }, { knowledgeStackId, itemId }) => select(db, VIEW_QUERIES.getChunksWithOverlapInfo.text, knowledgeStackId, itemId)),
    getChunksWithOverlapInfoPaginated: use(({ db }, { knowledgeStackId, itemId, pageSize = 100, pageOffset = 0 }) =>
      select(db, VIEW_QUERIES.getChunksWithOverlapInfoPaginated.text, knowledgeStackId, itemId, pageSize, pageOffset),
    ),
    getChunkStatsForFile: use(async ({ db }, { knowledgeStackId, itemId }) =>
      toNumbers((await select<never>(db, VIEW_QUERIES.getChunkStatsForFile.text, knowledgeStackId, itemId))[0]!),
    ),
    getChunkCountForItemId: use(async ({ db }, { knowledgeStackId, itemId }) =>
      Number((await select<{ totalChunks: number }>(db, VIEW_QUERIES.getChunkStatsForFile.text, knowledgeStackId, itemId))[0]!.totalChunks),
    ),

    getStitchableFiles: use(({ db }, { knowledgeStackId }) => select(db, VIEW_QUERIES.getStitchableFiles.text, knowledgeStackId)),
    getStitchableItems: use(({ db }, { knowledgeStackId }) => select(db, VIEW_QUERIES.getStitchableItems.text, knowledgeStackId)),
    getKnowledgeStackAnalytics: use(async ({ db }, { knowledgeStackId }) =>
      (await select<{ analytics: KnowledgeStackAnalytics }>(db, VIEW_QUERIES.getKnowledgeStackAnalytics.text, knowledgeStackId))[0]?.analytics ?? null,
    ),
    getPiiAnalytics: use(async ({ db }, { knowledgeStackId }) => toNumbers((await select<never>(db, VIEW_QUERIES.getPiiAnalytics.text, knowledgeStackId))[0]!)),

    search: use(search),

    async stop() {
      // Takes a turn like any request, so work that was queued earlier still finishes. The keys
      // are copied first, because each closing removes its store from the map.
      await turns(() => Promise.all([...open.keys()].map(close)))
    },
  }
}
