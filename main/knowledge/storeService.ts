/*
 * Answers the requests about knowledge stacks, whose data lie in SQLite files. A request is turned
 * into a path by pathOf, storeOf takes the connection for that path from a pool, and the functions
 * for documents, views and search do the work on it. Work that replaces, moves or deletes a
 * store's file first closes its connection, and the next request opens the file again. The service
 * shares three records between its handlers: the workspace of a stack, the paths it has opened,
 * and the index renewals that still run. A thread that does not write stores answers requests too,
 * but leaves out cleaning and renewing.
 */
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { KnowledgeStackDocumentSummary, KnowledgeStoreRequests, StoreFileResult, StoreRequest } from '#shared/channels/knowledgeStore.ts'
import { accessSync, constants, existsSync, readdirSync, rmSync } from 'node:fs'
import { join, sep } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setImmediate } from 'node:timers/promises'
import { v7 as newId } from 'uuid'
import { removeAll, renameSyncPatiently } from '#main/shell/system/files.ts'
import { createConnectionPool } from '#main/storage/connectionPool.ts'
import { hasRules, listRunnable } from '#main/storage/foreignSchema.ts'
import { forgetDeleted } from '#main/storage/forgetDeleted.ts'
import { packValue } from '#shared/bridgeFrames.ts'
import { foldersIn, knowledgeFolders } from './knowledgeFolders.ts'
import { deleteChunks, deleteDocuments, findDocument, findDocumentsOfItems, forgetPaths, getChunk, getDocument, insertChunks, insertVectors, listDocuments, listItemsOfFolder, listVectors, replaceDocument, updateDocument, updateItemIds, updateStackId, upsertDocument } from './storeDocuments.ts'
import { copyStore, inTransaction, openStore, removeStore } from './storeFile.ts'
import { renewIndex } from './storeIndex.ts'
import { searchStore } from './storeSearch.ts'
import { getChunkStats, getPiiAnalytics, getStackAnalytics, listChunks, listDocumentsOfChunks, listStitchableFiles, listStitchableItems } from './storeViews.ts'

/** What the stores' thread does besides answering the page. */
interface StoreFileFunctions {
  /** All documents, ready for their way to the page. */
  packDocuments: (request: StoreRequest) => Uint8Array<ArrayBuffer>
  /** Without what was deleted, and without the paths of this machine. */
  exportStore: (request: StoreRequest & { outputPath: string }) => StoreFileResult
  /** Adapts an imported store to this stack, which takes seconds when the store is large. */
  adoptStore: (request: { path: string, knowledgeStackId: string, carriedId: string, vectorDimensions?: unknown }) => void
  /** Copies an imported store to the stack's place. */
  restoreStore: (request: { knowledgeStackId: string, workspaceSlug: string, sourcePath: string }) => void
  /**
   * Looks only for the file. Nothing is opened, so a store that cannot be opened also counts as
   * there.
   */
  hasStore: (request: { knowledgeStackId: string, workspaceSlug: string }) => boolean
  /**
   * Closes the connections of a workspace, so that its files can be moved or deleted. The next
   * request for such a stack opens its store again.
   */
  releaseWorkspace: (slug: string) => void
  /** Stores and manifests follow a renamed workspace; copied files stay, since the stacks know them by their whole paths. */
  renameWorkspace: (slug: string, newSlug: string) => void
  /**
   * Deletes stores, manifests, and the copied files of those stacks that no other workspace holds.
   */
  forgetWorkspace: (slug: string) => void
  deleteAll: () => void
}

export type StoreFunctions = KnowledgeStoreRequests & StoreFileFunctions

/**
 * A folder that is missing counts as empty, since a workspace need not have one yet.
 */
const namesIn = (folder: string) => existsSync(folder) ? readdirSync(folder) : []

/**
 * This must stay the beginning of the message with which openStore refuses a store without
 * dimensions: documentsOf knows that failure by its text alone.
 */
const NO_DIMENSIONS = 'Vector dimensions are required'

/** Copies that are not whole yet, with the files beside them. Older versions made those that are "arriving". */
const UNFINISHED = /\.(?:part|arriving)(?:-\w+)?$/

export interface StoreSettings {
  userDataPath: string
  /** Only this thread makes and replaces stores. */
  writesStores: boolean
}

/**
 * Works on the finished copy of an export, never on the store in use. It runs as the last step of
 * copy, so an error here makes the export fail.
 */
function cleanExport(path: string): void {
  using db = new DatabaseSync(path)
  // Exclusive locking needs no shared memory, which disks of other machines lack.
  db.exec('PRAGMA locking_mode = EXCLUSIVE')
  // The paths go first: what their removal leaves behind is then already there when forgetDeleted
  // runs.
  forgetPaths(db)
  forgetDeleted(db, path)
}

/** Refuses a store from elsewhere that holds more than data. */
function assertPlain(path: string): void {
  // Read-only, so that the check itself cannot change the file. The connection closes at the end
  // of the function, also when it throws.
  using db = new DatabaseSync(path, { readOnly: true })
  if (listRunnable(db).length > 0 || hasRules(db))
    throw new Error('The knowledge stack holds commands that would run by themselves')
}

/**
 * Sets up the state that all handlers share, clears away unfinished copies, and returns the
 * handlers by the names of their requests.
 */
export function createService({ settings, log }: ThreadSurroundings<StoreSettings>): ThreadService<StoreFunctions> {
  const folders = knowledgeFolders(settings.userDataPath)
  const stores = createConnectionPool(openForUse, forgetDeletedWords)
  // From the id of a stack to the slug of its workspace, as requests have named it. It lets later
  // requests leave the slug out.
  const workspaces = new Map<string, string>()
  // The paths for which a connection was asked. close picks from these by path, for instance all
  // within one folder.
  const openPaths = new Set<string>()
  // The running or finished renewal for a connection, for which a search may wait. As the keys are
  // weak, this map keeps no closed connection in memory.
  const renewals = new WeakMap<DatabaseSync, Promise<void>>()

  /** A store of an older version gets its new index while it is in use. */
  function openForUse(path: string): DatabaseSync {
    // No dimensions are given here, so a store must have been created before. For a missing file
    // openStore throws and does not make an empty one.
    const db = openStore(path, log)
    if (settings.writesStores) {
      // renewIndex pauses before it first asks whether the store is in use, so the pool is not
      // asked for this path while it is still opening it. isOpen comes first: for a closed
      // connection the pool is not asked at all. Errors end in the log, so a search that waits for
      // the renewal does not fail with it.
      renewals.set(db, renewIndex(db, () => db.isOpen && stores.get(path) === db)
        .catch(error => log.warn(`The index of ${path} could not be written anew:`, error)))
    }
    return db
  }

  /** The index keeps the words of deleted texts until its parts are joined. So much at once takes 0.4 s at most, and nothing where nothing has changed. */
  function forgetDeletedWords(db: DatabaseSync, path: string, hasGone: boolean): void {
    // Joining the index writes to the file, which is left to the thread that writes stores.
    if (!settings.writesStores || hasGone)
      return
    try {
      db.exec(`INSERT INTO knowledgeStackChunksFts (knowledgeStackChunksFts, rank) VALUES ('merge', -4000)`)
    }
    catch (error) {
      log.warn(`Deleted words may stay in the index of ${path}:`, error)
    }
  }

  /** Deletes stores that were unfinished when the program ended. */
  function removeUnfinished(): void {
    for (const slug of foldersIn(folders.allStores)) {
      // For example, "a.db.part" and "a.db.part-wal" go, while "a.db" and "a.db-wal" stay.
      for (const name of namesIn(folders.stores(slug)).filter(name => UNFINISHED.test(name)))
        rmSync(join(folders.stores(slug), name), { force: true })
    }
  }
  try {
    // In any other thread this could delete a copy that the writing thread is just making.
    if (settings.writesStores)
      removeUnfinished()
  }
  catch (error) {
    log.warn('An unfinished store stays behind:', error)
  }

  // Finds the file of a stack and remembers its workspace. After a request with the slug "work"
  // for a stack, one with an empty slug for the same stack leads to the same file. Without either
  // it throws.
  function pathOf({ knowledgeStackId, workspaceSlug }: StoreRequest): string {
    const slug = workspaceSlug || workspaces.get(knowledgeStackId)
    if (!slug)
      throw new Error('workspaceSlug is required for sqlite-vec operations')
    workspaces.set(knowledgeStackId, slug)
    return folders.store(slug, knowledgeStackId)
  }

  // The connection belongs to the pool, so callers do not close it. After a pause they must ask
  // for it again, since it may have been closed meanwhile.
  function storeOf(request: StoreRequest): DatabaseSync {
    const path = pathOf(request)
    openPaths.add(path)
    return stores.get(path)
  }

  // A stack into which nothing was composed has no documents, which is no error. Other failures
  // are passed on, so that a damaged or locked store does not look empty.
  function documentsOf(request: StoreRequest): KnowledgeStackDocumentSummary[] {
    try {
      return listDocuments(storeOf(request), request.knowledgeStackId)
    }
    catch (error) {
      // Without dimensions nothing was ever composed into the store.
      if ((error as Error).message.startsWith(NO_DIMENSIONS))
        return []
      throw error
    }
  }

  // Closes the connections whose paths match. The filter makes a list of its own, so paths can be
  // taken out of the set on the way.
  function close(matches: (path: string) => boolean): void {
    for (const path of [...openPaths].filter(matches)) {
      stores.close(path)
      openPaths.delete(path)
    }
  }

  // Reports failures as results instead of throwing. The source may stay open, since copyStore
  // reads it through a connection of its own.
  async function copy(path: string, destination: string, failure: 'EXPORT_FAILED' | 'COPY_FAILED', finish?: (copy: string) => void): Promise<StoreFileResult> {
    try {
      // Asked beforehand to tell a missing store from one that may not be read. copyStore would
      // report both only as a failed copy.
      accessSync(path, constants.R_OK)
    }
    catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      return code === 'ENOENT' ? { error: 'DB_NOT_FOUND', message: 'Source sqlite-vec database not found' } : { error: 'ACCESS_ERROR', message }
    }
    try {
      await copyStore(path, destination)
      // Within the same try, so a failure in finishing counts as a failed copy.
      finish?.(destination)
      return { success: true, path: destination }
    }
    catch (error) {
      log.error(`The store ${path} could not be copied:`, error)
      return { error: failure, message: (error as Error).message }
    }
  }

  return {
    'knowledgeStackV2SqliteVec:createDb': function (request) {
      // Writes the tables and the dimensions into the file and closes it. Later requests can then
      // open the store without naming dimensions.
      openStore(pathOf(request), log, request.vectorDimensions).close()
      return { success: true }
    },
    'knowledgeStackV2SqliteVec:copyDatabase': function ({ sourceKnowledgeStackId, targetKnowledgeStackId, workspaceSlug }) {
      const source = pathOf({ knowledgeStackId: sourceKnowledgeStackId, workspaceSlug })
      // The target is often new and has no remembered workspace, so it takes that of the source.
      // pathOf then remembers it for the target, too.
      const target = pathOf({ knowledgeStackId: targetKnowledgeStackId, workspaceSlug: workspaceSlug || workspaces.get(sourceKnowledgeStackId) })
      // The file of the target is about to be replaced. Windows would refuse that while it is
      // open, and elsewhere the old connection would go on with the deleted file.
      close(path => path === target)
      return copy(source, target, 'COPY_FAILED')
    },
    'knowledgeStackV2SqliteVec:closeDb': ({ knowledgeStackId }) => close(path => path.endsWith(`${sep}${knowledgeStackId}.db`)),
    'knowledgeStackV2SqliteVec:deleteDatabase': function (request) {
      const store = pathOf(request)
      // Closed before the files go, for the same reason as when a store is replaced.
      close(path => path === store)
      removeStore(store)
    },

    'knowledgeStackV2SqliteVec:upsertDocument': request => upsertDocument(storeOf(request), request.knowledgeStackId, request.document),
    'knowledgeStackV2SqliteVec:replaceDocument': request => replaceDocument(storeOf(request), request.knowledgeStackId, request.document, request.chunks),
    'knowledgeStackV2SqliteVec:insertChunk': function (request) {
      const db = storeOf(request)
      const id = newId()
      // The document comes first, since a chunk refers to it by its id. The new id stands last and
      // so replaces one that the chunk may bring along.
      insertChunks(db, request.knowledgeStackId, upsertDocument(db, request.knowledgeStackId, request.document), [{ ...request.chunk, id }])
      return id
    },
    'knowledgeStackV2SqliteVec:batchInsertChunks': function (request) {
      // An empty list ends here without opening a store, so it is no error where none exists yet.
      if (request.chunks.length > 0)
        insertChunks(storeOf(request), request.knowledgeStackId, request.documentId, request.chunks)
    },
    'knowledgeStackV2SqliteVec:insertVector': request => insertVectors(storeOf(request), request.knowledgeStackId, [request.vector]),
    'knowledgeStackV2SqliteVec:batchInsertVectors': function (request) {
      if (request.vectors.length > 0)
        insertVectors(storeOf(request), request.knowledgeStackId, request.vectors)
    },

    'knowledgeStackV2SqliteVec:deleteChunk': function (request) {
      const db = storeOf(request)
      // In one transaction, so a failure part of the way leaves the chunk as it was.
      inTransaction(db, () => deleteChunks(db, 'id = ?', request.chunkId))
    },
    'knowledgeStackV2SqliteVec:deleteChunksByItemId': function (request) {
      deleteDocuments(storeOf(request), 'knowledgeStackId = ? AND itemId = ?', request.knowledgeStackId, request.itemId)
    },
    'knowledgeStackV2SqliteVec:deleteChunksByItemIdFromPage': function (request) {
      const db = storeOf(request)
      // Chunks without a page number or with unreadable metadata count as page 0. With pageNumber
      // 3, pages 3 and 4 are deleted while 0, 1 and 2 stay; with 0, the unnumbered ones go as
      // well. The validity check comes first because json_extract fails on malformed JSON and
      // would stop the whole deletion.
      const page = `CASE WHEN json_valid(metadata) THEN CAST(coalesce(json_extract(metadata, '$.pageNumber'), 0) AS INTEGER) ELSE 0 END`
      inTransaction(db, () => deleteChunks(
        db,
        `documentId IN (SELECT id FROM knowledgeStackDocuments WHERE knowledgeStackId = ? AND itemId = ?) AND ${page} >= ?`,
        request.knowledgeStackId,
        request.itemId,
        request.pageNumber,
      ))
    },
    'knowledgeStackV2SqliteVec:batchDeleteChunksByItemIds': async function (request) {
      // Only items that have a document are visited.
      const documents = request.itemIds.length === 0 ? [] : findDocumentsOfItems(storeOf(request), request.knowledgeStackId, request.itemIds).keys()
      let count = 0
      for (const itemId of documents) {
        // The store is asked for anew each time, since another request may have closed it during
        // the pause. Documents deleted before an error stay deleted.
        count += deleteDocuments(storeOf(request), 'knowledgeStackId = ? AND itemId = ?', request.knowledgeStackId, itemId)
        // All stacks share this thread. After each document waiting searches get their turn.
        await setImmediate()
      }
      return count
    },
    'knowledgeStackV2SqliteVec:batchDeleteChunksByChunkIds': function (request) {
      if (request.chunkIds.length === 0)
        return 0
      const db = storeOf(request)
      // The ids travel as one JSON array in a single parameter, so their number does not meet
      // SQLite's limit of parameters.
      return inTransaction(db, () => deleteChunks(db, 'id IN (SELECT value FROM json_each(?))', JSON.stringify(request.chunkIds)))
    },
    'knowledgeStackV2SqliteVec:deleteDocument': function (request) {
      deleteDocuments(storeOf(request), 'id = ?', request.documentId)
    },
    'knowledgeStackV2SqliteVec:deleteKnowledgeStackData': function (request) {
      // Empties the stack but keeps the file with its dimensions, unlike deleteDatabase.
      deleteDocuments(storeOf(request), 'knowledgeStackId = ?', request.knowledgeStackId)
    },

    'knowledgeStackV2SqliteVec:updateScrubbedChunk': function (request) {
      // Leaves chunkText and the index alone: searches still look through the original text and
      // return the scrubbed one beside it.
      storeOf(request).prepare('UPDATE knowledgeStackChunks SET scrubbedChunk = ? WHERE id = ?').run(request.scrubbedChunk, request.chunkId)
    },
    'knowledgeStackV2SqliteVec:updateDocumentIgnored': request =>
      updateDocument(storeOf(request), request.knowledgeStackId, request.itemId, { ignored: request.ignored }),
    'knowledgeStackV2SqliteVec:updateDocumentAnalytics': request =>
      updateDocument(storeOf(request), request.knowledgeStackId, request.itemId, { analytics: request.analytics }),
    'knowledgeStackV2SqliteVec:updateDocumentItemIds': request => ({
      success: true,
      updatedCount: request.itemMappings.length === 0 ? 0 : updateItemIds(storeOf(request), request.knowledgeStackId, request.itemMappings),
    }),
    'knowledgeStackV2SqliteVec:updateKnowledgeStackIdReferences': request =>
      updateStackId(storeOf(request), request.oldKnowledgeStackId, request.newKnowledgeStackId),

    'knowledgeStackV2SqliteVec:getDocumentById': request => getDocument(storeOf(request), request.documentId),
    'knowledgeStackV2SqliteVec:findDocumentByItemId': request => findDocument(storeOf(request), request.knowledgeStackId, request.itemId),
    'knowledgeStackV2SqliteVec:getDocumentInfoByItemIds': request =>
      request.itemIds.length === 0
        ? new Map()
        : findDocumentsOfItems(storeOf(request), request.knowledgeStackId, request.itemIds),
    'knowledgeStackV2SqliteVec:getKnowledgeStackDocuments': documentsOf,
    'packDocuments': request => packValue(documentsOf(request)),
    'knowledgeStackV2SqliteVec:getVectorsOfItem': request => listVectors(storeOf(request), request.knowledgeStackId, request.itemId, request.after),
    'knowledgeStackV2SqliteVec:getDocumentItemIdsBySourceFolder': request =>
      listItemsOfFolder(storeOf(request), request.knowledgeStackId, request.sourceFolder),
    'knowledgeStackV2SqliteVec:getChunkCountForItemId': request => getChunkStats(storeOf(request), request.knowledgeStackId, request.itemId).totalChunks,
    'knowledgeStackV2SqliteVec:getChunkById': request => getChunk(storeOf(request), request.chunkId),

    'knowledgeStackV2SqliteVec:search': async function (request) {
      // An index of an older version has such words in another spelling, and they would not be found.
      if (/\P{ASCII}/u.test(request.queryText ?? ''))
        await renewals.get(storeOf(request))
      // Asks for the store again, because the connection may have been closed while the search
      // waited.
      return searchStore(storeOf(request), request)
    },

    'knowledgeStackV2SqliteVec:getChunksWithOverlapInfo': request => listChunks(storeOf(request), request.knowledgeStackId, request.itemId),
    'knowledgeStackV2SqliteVec:getChunksWithOverlapInfoPaginated': request =>
      listChunks(storeOf(request), request.knowledgeStackId, request.itemId, { size: request.pageSize, offset: request.pageOffset }),
    'knowledgeStackV2SqliteVec:getStitchableFiles': request => listStitchableFiles(storeOf(request), request.knowledgeStackId),
    'knowledgeStackV2SqliteVec:getStitchableItems': request => listStitchableItems(storeOf(request), request.knowledgeStackId),
    'knowledgeStackV2SqliteVec:getChunkStatsForFile': request => getChunkStats(storeOf(request), request.knowledgeStackId, request.itemId),
    'knowledgeStackV2SqliteVec:getPiiAnalytics': request => getPiiAnalytics(storeOf(request), request.knowledgeStackId),
    'knowledgeStackV2SqliteVec:getUniqueDocumentInfoFromChunkIds': request =>
      request.chunkIds.length === 0
        ? []
        : listDocumentsOfChunks(storeOf(request), request.knowledgeStackId, request.chunkIds),
    'knowledgeStackV2SqliteVec:getKnowledgeStackAnalytics': request => getStackAnalytics(storeOf(request), request.knowledgeStackId),

    'exportStore': request => copy(pathOf(request), request.outputPath, 'EXPORT_FAILED', cleanExport),
    adoptStore({ path, knowledgeStackId, carriedId, vectorDimensions }) {
      // Comes before openStore, which already writes to the file and runs statements on its
      // tables.
      assertPlain(path)
      // The dimensions come from the archive and may be anything: openStore ignores what is no
      // positive whole number, and those already in the file take precedence. The connection is
      // not from the pool and closes at the end.
      using db = openStore(path, log, vectorDimensions as number | undefined)
      // The rows carry the id of the stack from which they were exported. Requests ask by the new
      // id and would find nothing.
      updateStackId(db, carriedId, knowledgeStackId)
      forgetPaths(db)
    },
    // Unlike copy, this throws when it fails.
    async restoreStore({ sourcePath, ...stack }) {
      const store = pathOf(stack)
      close(path => path === store)
      await copyStore(sourcePath, store)
    },
    'hasStore': request => existsSync(pathOf(request)),
    'releaseWorkspace': slug => close(path => path.startsWith(folders.stores(slug) + sep)),
    renameWorkspace(slug, newSlug) {
      // Both names, since the folders of the new one are deleted before the move. The separator at
      // the end keeps "work" from also matching "work-2".
      close(path => path.startsWith(folders.stores(slug) + sep) || path.startsWith(folders.stores(newSlug) + sep))
      // The remembered slugs may name the old folder. Until a request brings its slug again, one
      // without it is refused.
      workspaces.clear()
      // The stores come last: when they cannot be moved, the workspace keeps its name, and manifests can be made anew.
      for (const folderOf of [folders.manifests, folders.stores]) {
        if (!existsSync(folderOf(slug)))
          continue
        // A deleted workspace of this name may have left files behind.
        rmSync(folderOf(newSlug), { recursive: true, force: true })
        renameSyncPatiently(folderOf(slug), folderOf(newSlug))
      }
    },
    forgetWorkspace(slug) {
      close(path => path.startsWith(folders.stores(slug) + sep))
      // Stores of the same name in other workspaces belong to the same stack id, and their copied
      // files are still needed. If "a.db" also lies elsewhere, only this workspace's store goes
      // and the files of "a" stay.
      const kept = new Set(foldersIn(folders.allStores).filter(other => other !== slug).flatMap(other => namesIn(folders.stores(other))))
      // Copied files lie under the name that the workspace had at that time, so all names are searched.
      for (const store of namesIn(folders.stores(slug)).filter(name => name.endsWith('.db') && !kept.has(name)))
        foldersIn(folders.files).forEach(name => rmSync(folders.filesOf(name, store.slice(0, -'.db'.length)), { recursive: true, force: true }))
      // Only now, because the names in this folder tell whose copied files are to be deleted.
      rmSync(folders.stores(slug), { recursive: true, force: true })
      rmSync(folders.manifests(slug), { recursive: true, force: true })
    },
    async deleteAll() {
      // Connections are closed first, since Windows does not delete files that are open.
      close(() => true)
      await removeAll(folders.root, folders.classicStores)
    },
    'stop': () => stores.closeAll(),
  }
}
