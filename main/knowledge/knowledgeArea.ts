/*
 * Builds the threads and helpers behind the knowledge stacks and connects them to the channels
 * that pages call. Requests for stores, folder listings, watches and embeddings are passed on to
 * threads with `ask`; source files, cached files, archives and classic stacks are served by
 * objects made here. The returned area lets the program register the channels, pass on what
 * happens to a workspace, and stop everything. Its own changing state is the page that last began
 * a watch, since the watches of only one page are kept.
 */
import type { Host } from '#main/host/host.ts'
import type { Caller, DesktopArea, NotifyToWindow, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ListDatabases } from '#main/storage/workspaceStorageArea.ts'
import type { KnowledgeRequests } from '#shared/channels/knowledge.ts'
import type { KnowledgeStoreRequests } from '#shared/channels/knowledgeStore.ts'
import type { EmbeddingThreadFunctions } from './embeddingService.ts'
import type { SourceThreadFunctions } from './sourceService.ts'
import type { StoreFunctions, StoreSettings } from './storeService.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { createRestingThread } from '#main/threads/restingThread.ts'
import { createThread } from '#main/threads/thread.ts'
import { PackedValue } from '#shared/bridgeFrames.ts'
import { createArchivedFolders } from './archivedFolders.ts'
import { createClassicStacks } from './classic/classicStacks.ts'
import { createOlderNames } from './classic/olderNames.ts'
import { createCopiesOfWorkspaces } from './copiesOfWorkspaces.ts'
import { createFileCache } from './fileCache.ts'
import { knowledgeFolders } from './knowledgeFolders.ts'
import { createCopyFinder } from './movedCopies.ts'
import { createSourceFiles } from './sourceFiles.ts'
import { createStoreArchives } from './storeArchives.ts'

interface KnowledgeAreaOptions {
  userDataPath: string
  listDatabases: ListDatabases
  host: Pick<Host, 'showOpenDialog'>
  createLog: (scope: string) => DesktopLogger
  notifyToWindow: NotifyToWindow
}

/**
 * Endings stand without a dot here, while `selectExportPath` adds `.vornks` with one.
 */
const ARCHIVES = { name: 'Vorn Knowledge Stack Export', extensions: ['vornks'] }

/**
 * Each name becomes a channel that goes to the store thread unchanged: `search` is asked for as
 * `knowledgeStackV2SqliteVec:search`. A new operation needs no other wiring in this area. `as
 * const` keeps the exact names, so that the `satisfies` below rejects one that has no channel.
 */
const STORE_OPERATIONS = [
  'createDb',
  'copyDatabase',
  'closeDb',
  'deleteDatabase',
  'upsertDocument',
  'replaceDocument',
  'insertChunk',
  'batchInsertChunks',
  'insertVector',
  'batchInsertVectors',
  'deleteChunk',
  'deleteChunksByItemId',
  'deleteChunksByItemIdFromPage',
  'batchDeleteChunksByItemIds',
  'batchDeleteChunksByChunkIds',
  'deleteDocument',
  'deleteKnowledgeStackData',
  'updateScrubbedChunk',
  'updateDocumentIgnored',
  'updateDocumentAnalytics',
  'updateDocumentItemIds',
  'updateKnowledgeStackIdReferences',
  'getDocumentById',
  'findDocumentByItemId',
  'getDocumentInfoByItemIds',
  'getKnowledgeStackDocuments',
  'getDocumentItemIdsBySourceFolder',
  'getChunkCountForItemId',
  'getChunkById',
  'search',
  'getChunksWithOverlapInfo',
  'getVectorsOfItem',
  'getChunksWithOverlapInfoPaginated',
  'getStitchableFiles',
  'getStitchableItems',
  'getChunkStatsForFile',
  'getPiiAnalytics',
  'getUniqueDocumentInfoFromChunkIds',
  'getKnowledgeStackAnalytics',
] as const

/** Stores, source files, archives and embeddings of the knowledge stacks. */
export function createKnowledgeArea({ userDataPath, listDatabases, host, createLog, notifyToWindow: notify }: KnowledgeAreaOptions): DesktopArea {
  // The parts below get this `notifyToWindow`, not the one passed in. It is the counterpart of
  // `withOlderNames`, which wraps the registry in `register`.
  const { notifyToWindow, withOlderNames } = createOlderNames({ notifyToWindow: notify })
  const log = createLog('KnowledgeStack')
  const storeThread = { module: new URL('./storeService.ts', import.meta.url), log: createLog('KnowledgeStackSqliteVec') }
  // Answers all the store channels and the calls about workspaces. The exporter below runs the
  // same module with `writesStores` off.
  const stores = createThread<StoreFunctions, StoreSettings>({ ...storeThread, settings: { userDataPath, writesStores: true } })
  // A thread of its own, so that long work on an archive does not hold up the searches and writes
  // that wait for `stores`.
  const exporter = createRestingThread<StoreFunctions, StoreSettings>({ ...storeThread, settings: { userDataPath, writesStores: false }, restsAfterMs: 10_000 })
  const sources = createThread<SourceThreadFunctions, { userDataPath: string }>({
    module: new URL('./sourceService.ts', import.meta.url),
    settings: { userDataPath },
    log,
    notifyToWindow,
  })
  const embedding = createThread<EmbeddingThreadFunctions, { userDataPath: string }>({
    module: new URL('./embeddingService.ts', import.meta.url),
    settings: { userDataPath },
    log,
    notifyToWindow,
  })
  const findCopy = createCopyFinder(userDataPath)
  const files = createSourceFiles({ log, findCopy })
  const copies = createCopiesOfWorkspaces({ userDataPath, listDatabases, log })
  const cache = createFileCache({ userDataPath, log, findCopy, copies })
  const classic = createClassicStacks({ userDataPath, listDatabases, log })
  const archives = createStoreArchives({
    arrivals: knowledgeFolders(userDataPath).arrivals,
    askStores: stores.ask,
    askExporter: exporter.ask,
    classic,
    notifyToWindow,
    log: createLog('KnowledgeStackExportV2'),
  })

  // The requests differ in type from one operation to the next, so they are typed `never` here and
  // passed on as they came.
  const storeHandlers = Object.fromEntries(STORE_OPERATIONS.map((operation) => {
    const channel = `knowledgeStackV2SqliteVec:${operation}` satisfies keyof KnowledgeStoreRequests
    return [channel, (request: never) => stores.ask(channel, request)]
  })) as RequestHandlers

  // Later entries win. The packed `getKnowledgeStackDocuments` has to stay below the spread of the
  // store handlers, or their plain version would take its place.
  const handlers: RequestHandlers = {
    ...storeHandlers,
    // Packed, since there may be tens of thousands of documents.
    'knowledgeStackV2SqliteVec:getKnowledgeStackDocuments': async request => new PackedValue(await stores.ask('packDocuments', request)),
    ...classic.handlers,
    'knowledgeStackV2:fetchFile': files.fetchFile,
    'knowledgeStackV2:fetchFileInfo': files.fetchFileInfo,
    'knowledgeStackV2:fetchFileStreamAbort': files.stopStream,
    'knowledgeStackV2:writeCachedFile': cache.writeCachedFile,
    'knowledgeStackV2:copyCachedFile': cache.copyCachedFile,
    'knowledgeStackV2:deleteCachedFile': cache.deleteCachedFile,
    'knowledgeStackV2:readFolderManifest': cache.readFolderManifest,
    'knowledgeStackV2:writeFolderManifest': cache.writeFolderManifest,
    'knowledgeStackV2:deleteFolderManifest': cache.deleteFolderManifest,
    'knowledgeStackV2:forgetStack': cache.forgetStack,
    'knowledgeStackV2:getFolderContents': (folder, rules) => sources.ask('knowledgeStackV2:getFolderContents', folder, rules),
    'knowledgeStackV2:stopFileWatch': request => sources.ask('knowledgeStackV2:stopFileWatch', request),
    'knowledgeStackV2:stopAllFileWatches': id => sources.ask('knowledgeStackV2:stopAllFileWatches', id),
    'knowledgeStackV2:stopFolderWatch': request => sources.ask('knowledgeStackV2:stopFolderWatch', request),
    'knowledgeStackV2:stopAllFolderWatches': id => sources.ask('knowledgeStackV2:stopAllFolderWatches', id),
    'knowledgeStackV2:selectImportFile': async () => {
      const { filePaths } = await host.showOpenDialog({ properties: ['openFile'], filters: [ARCHIVES, { name: 'All Files', extensions: ['*'] }] })
      // When no file was picked, the list is empty and the page gets `null`.
      return filePaths[0] ?? null
    },
    'knowledgeStackV2:selectExportPath': async ({ defaultFileName }) => {
      const { filePaths: [path] } = await host.showOpenDialog({ saveAs: defaultFileName, filters: [ARCHIVES] })
      // Adds the ending only where it is absent: `backup` and `backup.vornks` both give
      // `backup.vornks`. Case counts, so `backup.VORNKS` gets a second ending.
      return path ? path.replace(/(?:\.vornks)?$/, '.vornks') : null
    },
    'knowledgeStackV2:export': archives.exportStack,
    'knowledgeStackV2:import': archives.importStack,
    'knowledgeStackV2:downloadImportFile': ({ url, importId }) => archives.download(url, importId),
    'transformer:runTransformation': request => embedding.ask('transformer:runTransformation', request),
  }

  // Undefined until a page begins its first watch, and again once that page is gone.
  let watchingPage: Caller | undefined
  // Nobody waits for this, so a failure is logged here and does not reach the page that starts a
  // new watch.
  const endWatches = () => void sources.ask('stopAllWatches').catch(error => log.warn('The watches did not end:', error))

  /** Ends the watches of the page that was here before, or of this one when it is gone: they would keep the disk busy for nobody. */
  function takeWatches(page: Caller): void {
    // A page that begins a further watch keeps its earlier ones and gets no second listener.
    if (watchingPage === page)
      return
    if (watchingPage)
      endWatches()
    watchingPage = page
    page.gone.addEventListener('abort', () => {
      // A page can go after another has taken over. Its end must not stop the watches of the newer
      // one.
      if (watchingPage !== page)
        return
      watchingPage = undefined
      endWatches()
    })
  }

  // These handlers need to know which page asks, for instance to send it the progress of a copy.
  // The type below demands a handler for each name added here.
  type Callers = 'knowledgeStackV2:fetchFileStream' | 'knowledgeStackV2:cacheFile' | 'knowledgeStackV2:startFileWatch' | 'knowledgeStackV2:startFolderWatch'
  const handlersWithCaller: { [C in Callers]: (caller: Caller, ...args: Parameters<KnowledgeRequests[C]>) => Promise<ReturnType<KnowledgeRequests[C]>> } = {
    'knowledgeStackV2:fetchFileStream': files.startStream,
    'knowledgeStackV2:cacheFile': cache.cacheFile,
    'knowledgeStackV2:startFileWatch': (page, request) => {
      // Must come before the request: the order to end the former page's watches goes out first
      // and so cannot be meant for the new watch.
      takeWatches(page)
      return sources.ask('knowledgeStackV2:startFileWatch', request)
    },
    'knowledgeStackV2:startFolderWatch': (page, request) => {
      takeWatches(page)
      return sources.ask('knowledgeStackV2:startFolderWatch', request)
    },
  }

  return {
    register(registry) {
      const channels = withOlderNames(registry)
      handleAll(channels, handlers)
      // `Object.entries` loses which handler belongs to which channel, hence the casts. The type
      // of `handlersWithCaller` has already checked the pairs.
      for (const [channel, handler] of Object.entries(handlersWithCaller))
        channels.handleFrom(channel as Callers, handler as never)
      // Exports and imports end through the same `cancel`, which is given nothing but the id.
      channels.listen('knowledgeStackV2:cancelExport', ({ exportId }) => archives.cancel(exportId))
      channels.listen('knowledgeStackV2:cancelImport', ({ importId }) => archives.cancel(importId))
      channels.listen('knowledgeStackV2:skipExportItem', ({ exportId, itemId }) => archives.skip(exportId, itemId))
    },
    init: classic.init,
    ...createArchivedFolders({ userDataPath, log }),
    async releaseWorkspace(slug) {
      // These run side by side, so none may count on another being done. If one fails, the call
      // fails at once while the rest go on.
      await Promise.all([stores.ask('releaseWorkspace', slug), classic.closeStores(), classic.noteStacks(slug), copies.noteStacks(slug)])
    },
    renameWorkspace: (slug, newSlug) => stores.ask('renameWorkspace', slug, newSlug),
    async forgetWorkspace(slug) {
      await Promise.all([stores.ask('forgetWorkspace', slug), classic.forgetWorkspace(slug), copies.forgetWorkspace(slug)])
    },
    async clearData() {
      // In turn, unlike in `forgetWorkspace`: the thread is told to delete only after the classic
      // stores have closed.
      await classic.closeStores()
      await stores.ask('deleteAll')
    },
    async stop() {
      // Forgotten first, so that a page that goes during the stop no longer sends a request to the
      // thread of the sources.
      watchingPage = undefined
      files.stop()
      archives.end()
      // Archives were told to end before this, since they put their questions to two of these
      // threads.
      await Promise.all([stores, exporter, sources, embedding, classic].map(thread => thread.stop()))
      // Comes last, when the threads have stopped, and holds back the end of `stop` until the
      // archives have tidied up.
      await archives.untilTidy()
    },
  }
}
