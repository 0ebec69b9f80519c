/*
 * Connects the main process with the classic stores: it offers the request handlers and the
 * functions for export, import and deletion. Work on a store is handed to a thread, while this
 * code decides which stores may be deleted. Workspaces share stores, so one goes only after every
 * workspace could be read and none lists its stack; otherwise a mark stays on disk, and init tries
 * again. Before a workspace is deleted, noteStacks must remember its stacks, so that
 * forgetWorkspace can use them afterwards.
 */
import type { RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ListDatabases } from '#main/storage/workspaceStorageArea.ts'
import type { ClassicStoreOperations } from '#shared/channels/knowledgeClassic.ts'
import type { ClassicStoreFunctions } from './classicStoreService.ts'
import type { StoreCopyFunctions } from './storeCopies.ts'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createRestingThread } from '#main/threads/restingThread.ts'
import { CLASSIC_EXTRAS, CLASSIC_READS, CLASSIC_WRITES } from '#shared/channels/knowledgeClassic.ts'
import { knowledgeFolders } from '../knowledgeFolders.ts'
import { listClassicStacks } from '../stackRows.ts'

interface ClassicStacksOptions {
  userDataPath: string
  listDatabases: ListDatabases
  log: DesktopLogger
}

const RESTS_AFTER_MS = 3 * 60_000

/** A file with this ending marks a store to delete as soon as all workspaces can say that they do not need it. */
const UNNEEDED = '.unneeded'

export type ClassicStacks = ReturnType<typeof createClassicStacks>

/** The stores of stacks that older versions of the program have made. Without such stacks nothing of it is loaded. */
export function createClassicStacks({ userDataPath, listDatabases, log }: ClassicStacksOptions) {
  const folders = knowledgeFolders(userDataPath)
  // The service is imported for its types only and its module is named by URL, so this module does
  // not load the database.
  const { ask, stop } = createRestingThread<ClassicStoreFunctions, { userDataPath: string }>({
    module: new URL('./classicStoreService.ts', import.meta.url),
    settings: { userDataPath },
    log,
    restsAfterMs: RESTS_AFTER_MS,
  })
  const copies = createRestingThread<StoreCopyFunctions>({
    module: new URL('./storeCopies.ts', import.meta.url),
    settings: undefined,
    log,
    restsAfterMs: 10_000,
  })

  /** The stacks of workspaces that are about to change or to be deleted, since they cannot be read afterwards. */
  const stacksOf = new Map<string, string[]>()

  // The mark lies beside the store's folder, not in it, and init cuts the ending off to get the id
  // back.
  const markOf = (stackId: string) => folders.classicStore(stackId) + UNNEEDED

  /** All workspaces share the stores. A workspace whose disk is away cannot be asked and may need them. */
  async function deleteUnneeded(stackIds: string[]): Promise<void> {
    // Begins with the stores that are on disk; each workspace then strikes out the ones it needs.
    const unneeded = new Set(stackIds.filter(id => existsSync(folders.classicStore(id))))
    for (const { path, isThere } of unneeded.size > 0 ? await listDatabases() : []) {
      if (!isThere) {
        log.info(`Stores of older versions stay, since a workspace cannot be read: ${path}`)
        // Nothing is deleted in this case, and stores that a later workspace might need are marked
        // too. The mark is no verdict, for the next attempt asks all workspaces again.
        return void await Promise.all([...unneeded].map(id => writeFile(markOf(id), '')))
      }
      // A workspace without a database file needs no store. If a listing fails, the error ends the
      // function before the first deletion.
      if (existsSync(path))
        listClassicStacks(path).forEach(id => unneeded.delete(id))
    }
    for (const knowledgeStackId of unneeded)
      await ask('deleteStore', { knowledgeStackId })
    // Marks also go from stores that turned out to be needed or were gone already. A failed
    // deletion does not get here and leaves them for the next attempt.
    await Promise.all(stackIds.map(id => rm(markOf(id), { force: true })))
  }

  // Makes one handler for each name: createPgliteDb becomes knowledgeStack:createPgliteDb and
  // passes its request on under the bare name.
  const serve = (names: readonly (keyof ClassicStoreOperations)[], prefix: 'knowledgeStack' | 'knowledgeStackV2') =>
    Object.fromEntries(names.map(name => [`${prefix}:${name}`, (request: never) => ask(name, request)])) as RequestHandlers
  const refuse = () => {
    throw new Error('Knowledge Stack is read-only in v2. Upgrade to make changes.')
  }

  // Deletion is not simply passed on, since another workspace may need the same store; it goes
  // through deleteUnneeded. In the second group, reads are answered and changes refused.
  const handlers: RequestHandlers = {
    ...serve([...CLASSIC_READS, ...CLASSIC_WRITES, ...CLASSIC_EXTRAS, 'createPgliteDb', 'closePgliteDb'], 'knowledgeStack'),
    ...serve(CLASSIC_READS, 'knowledgeStackV2'),
    ...Object.fromEntries([...CLASSIC_WRITES, 'createPgliteDb', 'closePgliteDb', 'deletePgliteDatabase'].map(name => [`knowledgeStackV2:${name}`, refuse])),
    'knowledgeStack:getDbPath': async (knowledgeStackId) => {
      // The folder exists afterwards, but may hold no store yet.
      const folder = folders.classicStore(knowledgeStackId)
      await mkdir(folder, { recursive: true })
      return folder
    },
    'knowledgeStack:deletePgliteDatabase': ({ knowledgeStackId }) => deleteUnneeded([knowledgeStackId]),
  }

  return {
    handlers,
    /** Closes the stores. An export goes on with its copy. */
    closeStores: stop,
    async stop(): Promise<void> {
      await Promise.all([stop(), copies.stop()])
    },
    /** Deletes unneeded stores that had to stay earlier. */
    async init(): Promise<void> {
      // Without the folder there are no marks, and then no workspace is asked.
      const names = await readdir(folders.classicStores).catch(() => [])
      await deleteUnneeded(names.filter(name => name.endsWith(UNNEEDED)).map(name => name.slice(0, -UNNEEDED.length)))
    },
    async exportStore(knowledgeStackId: string, outputPath: string): Promise<void> {
      await mkdir(dirname(outputPath), { recursive: true })
      // The thread for copies is tried first. If it answers no, the service closes the store and
      // packs it.
      if (!await copies.ask('packCleaned', folders.classicStore(knowledgeStackId), outputPath))
        await ask('packStore', { knowledgeStackId, outputPath })
    },
    importStore: (knowledgeStackId: string, archive: string, carriedId: string): Promise<boolean> =>
      ask('importStore', { knowledgeStackId, archive, carriedId }),
    async noteStacks(slug: string): Promise<void> {
      // The old note goes first, so that a failed reading leaves none instead of an outdated one.
      stacksOf.delete(slug)
      const database = existsSync(folders.classicStores) && (await listDatabases()).find(workspace => workspace.slug === slug)
      try {
        if (database && database.isThere && existsSync(database.path))
          stacksOf.set(slug, listClassicStacks(database.path))
      }
      catch (error) {
        // Without a note forgetWorkspace deletes nothing, so the stores merely stay.
        log.warn(`The stacks of older versions in the workspace "${slug}" are not known:`, error)
      }
    },
    async forgetWorkspace(slug: string): Promise<void> {
      // The workspace's database must be gone from the list or the disk by now, or its own stacks
      // would still count as needed.
      const stackIds = stacksOf.get(slug) ?? []
      stacksOf.delete(slug)
      await deleteUnneeded(stackIds)
    },
  }
}
