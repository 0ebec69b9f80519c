/*
 * Packs knowledge stacks into zip archives and restores them from such archives. An export gathers
 * metadata.json and the stores in a temporary folder beside the target and zips that folder; an
 * import unpacks into a folder under arrivals, checks the metadata and hands over the stores it
 * finds. Both directions ask entryOf where a store lies in the archive, so they have to agree on
 * it. The sets and maps inside createStoreArchives are shared by all runs and keyed by export or
 * import id, which is how a cancel or skip from outside reaches a run under way.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { Thread } from '#main/threads/thread.ts'
import type { KnowledgeStackExportMetadata, KnowledgeStackExportProgress, KnowledgeStackExportRecord, KnowledgeStackImportProgress, KnowledgeStackImportRequest, KnowledgeStackImportResult } from '#shared/channels/knowledgeArchives.ts'
import type { ClassicStacks } from './classic/classicStacks.ts'
import type { StoreFunctions } from './storeService.ts'
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { renamePatiently } from '#main/shell/system/files.ts'
import { listFiles, readZip, writeZip } from '#main/shell/system/zipFiles.ts'
import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { plainName } from './knowledgeFolders.ts'

interface StoreArchivesOptions {
  /** Where archives are unpacked. */
  arrivals: string
  /**
   * An import asks here whether a store exists, and hands over the unpacked file once askExporter
   * has adopted it.
   */
  askStores: Thread<StoreFunctions>['ask']
  /** The same in another thread, for what takes seconds with a large store: searches go on meanwhile. */
  askExporter: Thread<StoreFunctions>['ask']
  /**
   * Stores of the kind 'pglite' go through this one, the others through the two threads.
   */
  classic: Pick<ClassicStacks, 'exportStore' | 'importStore'>
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

/** Begins the names of an export's temporary folder beside the user's files, and of the note that tells where it lies. */
const EXPORT_FOLDER = '.knowledge-archive-'
/**
 * Paths read from a note are deleted with all their contents, so just these two forms are
 * accepted: "/a/.knowledge-archive-1b2c" and "/a/stacks.zip.part" match, "/a/stacks.zip" does not.
 */
const UNFINISHED_EXPORT = /[\\/](?:\.knowledge-archive-[\w-]+|[^\\/]+\.part)$/
/** The end of the program waits so long for temporary folders to be deleted, as their disk may be silent. The next start deletes the rest. */
const TIDYING_MS = 3000

/**
 * "2.10.1" gives 2. A version that is missing or begins with no number gives 0 and so counts as
 * old.
 */
const majorOf = (version: unknown) => Number(String(version ?? '').split('.')[0]) || 0
/**
 * A symbolic link is no file here, since lstat does not follow it. A path that does not exist
 * gives false instead of an error.
 */
const isFile = (path: string) => lstat(path).then(found => found.isFile(), () => false)
/** The id that the stack takes, wherever the archive is unpacked. */
const newIdOf = ({ exportId, id }: KnowledgeStackExportRecord) => exportId ?? id

type StoreKind = NonNullable<KnowledgeStackExportRecord['vectorStore']>

/** Stacks of older versions have a store of another kind. */
function kindOf({ extras, exportVersion }: KnowledgeStackExportRecord, { version, knowledgeStackVersion }: KnowledgeStackExportMetadata): StoreKind {
  // What the stack says of itself goes before any version number.
  const kind = (extras as { ks2?: { vectorStore?: unknown } } | undefined)?.ks2?.vectorStore
  if (kind === 'sqlite-vec' || kind === 'pglite')
    return kind
  // The first version that is there decides, the record's own before those of the archive: with
  // knowledgeStackVersion "1.9.0" and version "2.3.0" the answer is 'pglite'.
  return majorOf(exportVersion ?? knowledgeStackVersion ?? version) >= 2 ? 'sqlite-vec' : 'pglite'
}

/**
 * The path of a stack's store inside the archive. A single export has fixed names, a folder export
 * one name for each stack, made from record.id for 'pglite' and from newIdOf for the other kind.
 * Export and import both call this, so a change here makes archives written earlier unreadable.
 */
function entryOf(record: KnowledgeStackExportRecord, metadata: KnowledgeStackExportMetadata) {
  const isSingle = metadata.exportType === 'single'
  if (kindOf(record, metadata) === 'pglite')
    return join('pglite-data', isSingle ? '' : plainName(record.id), 'data.tar.gz')
  return isSingle ? 'sqlite-vec.db' : join('sqlite-vec-data', `${plainName(newIdOf(record))}.db`)
}

/** Writes stacks into archives and restores them. The page makes the records that go in, and the rows of what comes out. */
export function createStoreArchives({ arrivals, askStores, askExporter, classic, notifyToWindow, log }: StoreArchivesOptions) {
  // An id may get in here before its run begins; the first ensureGoesOn then ends that run.
  const cancelled = new Set<string>()
  /** What packs or unpacks an archive. */
  const running = new Map<string, AbortController>()
  // The stacks to leave out, by export id. exportFolder looks here when a stack's turn comes, so
  // one that is already being exported is finished.
  const skipped = new Map<string, Set<string>>()
  /** Each holds one downloaded archive, and is deleted with it after the import. */
  const downloadFolders = new Set<string>()
  const downloadFile = createDownloads({ log })
  /** Exports and imports whose temporary folders are not deleted yet. */
  const underWay = new Set<Promise<unknown>>()
  let isEnding = false

  // Called between the steps, because the exports of stores get no signal and cannot be stopped
  // halfway. The error ends up in the catch of exportStack or importStack, which answers with
  // success: false.
  function ensureGoesOn(id: string, work: 'Export' | 'Import'): void {
    if (isEnding || cancelled.has(id))
      throw new Error(`${work} cancelled by user`)
  }

  // Never rejects, so it can stand in a finally without hiding the result or error of the work
  // before it.
  const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true }).catch(error => log.warn('A temporary folder stays behind:', error))

  /** Deletes what exports left behind when the program ended. */
  async function removeUnfinished(): Promise<void> {
    // The other names in arrivals are folders of imports and downloads, which go when arrivals
    // itself is deleted.
    for (const name of (await readdir(arrivals).catch(() => [])).filter(name => name.startsWith(EXPORT_FOLDER))) {
      const paths = (await readFile(join(arrivals, name), 'utf8')).split('\n').filter(path => UNFINISHED_EXPORT.test(path))
      // Not awaited, since their disk may be silent.
      void Promise.all(paths.map(removeFolder))
    }
  }
  // Runs once, when the archives are created. Whatever writes into arrivals awaits it first, or
  // its new folder or note would be deleted along with the old ones. The catch stands before the
  // then, so that arrivals is emptied even if a note cannot be read.
  const emptying = removeUnfinished().catch(error => log.warn('An unfinished export stays behind:', error)).then(() => removeFolder(arrivals))

  /** Makes a folder that no other user of the machine can read or write. The system's temporary folder may be too small. */
  async function makeArrival(): Promise<string> {
    await emptying
    await mkdir(arrivals, { recursive: true, mode: 0o700 })
    return mkdtemp(join(arrivals, 'archive-'))
  }

  // Waits for the folder, works in it and deletes it, whether the work succeeds or fails. The
  // result arrives after the deletion. If the folder cannot be made, the work does not begin and
  // nothing is deleted.
  async function inFolder<T>(making: Promise<string>, work: (folder: string) => Promise<T>): Promise<T> {
    const run = making.then(folder => work(folder).finally(() => removeFolder(folder)))
    // Entered before the folder exists, so that untilTidy also waits for a run that is just making
    // one.
    underWay.add(run)
    return run.finally(() => underWay.delete(run))
  }

  // Answers with the path of the note, which inFolder then deletes in the same way as a folder.
  async function writeNote(name: string, paths: string[]): Promise<string> {
    await emptying
    await mkdir(arrivals, { recursive: true, mode: 0o700 })
    await writeFile(join(arrivals, name), paths.join('\n'))
    return join(arrivals, name)
  }

  /** Works in a folder beside the archive: a disk with room for the archive also has room for its stores. Until the folder is deleted, a note tells the next start of it. */
  function inFolderBeside(outputPath: string, work: (folder: string) => Promise<void>): Promise<void> {
    const name = EXPORT_FOLDER + crypto.randomUUID()
    const folder = join(dirname(outputPath), name)
    // The outer call keeps the note, the inner one the folder. So the note is there before the
    // folder is made and goes after the folder is deleted, and a program that ends in between
    // leaves a note for what remains.
    return inFolder(writeNote(name, [folder, `${outputPath}.part`]), () => inFolder(mkdir(folder, { mode: 0o700 }).then(() => folder), work))
  }

  /** Ends at once when it is cancelled. */
  async function runUnlessCancelled(id: string, kind: 'Export' | 'Import', work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const stopper = new AbortController()
    running.set(id, stopper)
    // An error thrown in finally takes the place of the work's own. A cancelled run thus fails
    // with the message of ensureGoesOn instead of an abort error, and fails even if the work was
    // done just before. Without a cancel, the work's own outcome stands.
    await work(stopper.signal).finally(() => {
      running.delete(id)
      ensureGoesOn(id, kind)
    })
  }

  /** An archive that stood at this path is replaced once the new one is whole. */
  async function pack(folder: string, archive: string, exportId: string): Promise<void> {
    // Lies in the same folder as the archive, so that renaming it does not have to move data to
    // another disk.
    const unfinished = `${archive}.part`
    try {
      await runUnlessCancelled(exportId, 'Export', signal => writeZip(unfinished, listFiles(folder, '', signal), signal))
      await renamePatiently(unfinished, archive)
    }
    finally {
      // After a successful rename there is nothing left to delete, which force allows. After a
      // failure or cancel this removes the half-written archive.
      await rm(unfinished, { force: true })
    }
  }

  async function exportStore(record: KnowledgeStackExportRecord, metadata: KnowledgeStackExportMetadata, folder: string): Promise<void> {
    const outputPath = join(folder, entryOf(record, metadata))
    if (kindOf(record, metadata) === 'pglite')
      return classic.exportStore(record.id, outputPath)
    const result = await askExporter('exportStore', {
      knowledgeStackId: record.id,
      workspaceSlug: metadata.workspaceSlug || DEFAULT_WORKSPACE_SLUG,
      outputPath,
    })
    // The thread reports this failure as a value. It has to be thrown here, or the archive would
    // be packed without the store.
    if (result.error)
      throw new Error(result.message)
  }

  // Answers with success: false instead of throwing, also after a cancel. The window hears of the
  // same outcome through a last report with overallProgress 100.
  async function exportStack(
    { metadata, outputPath, exportId }: { metadata: KnowledgeStackExportMetadata, outputPath: string, exportId: string },
  ): Promise<{ success: true } | { success: false, error: string }> {
    const report = (progress: Omit<KnowledgeStackExportProgress, 'exportId'>) => notifyToWindow('knowledgeStackV2:exportProgress', { exportId, ...progress })
    try {
      ensureGoesOn(exportId, 'Export')
      report({ exportStatus: 'preparing', stage: 'preparing', overallProgress: 0 })
      await inFolderBeside(outputPath, async (folder) => {
        await writeFile(join(folder, 'metadata.json'), JSON.stringify(metadata, null, 2))
        report({ stage: 'preparing', overallProgress: 20 })
        if (metadata.exportType === 'single') {
          if (!metadata.data?.knowledgeStack)
            throw new Error('Export metadata missing knowledge stack data')
          report({ exportStatus: 'exporting', stage: 'exporting', overallProgress: 20 })
          ensureGoesOn(exportId, 'Export')
          await exportStore(metadata.data.knowledgeStack, metadata, folder)
          report({ stage: 'exporting', overallProgress: 70 })
        }
        else {
          await exportFolder(metadata, folder)
        }
        report({ stage: 'archiving', overallProgress: 80 })
        // A cancel that came while a store was being exported found no controller to abort, so it
        // takes effect here, before the packing starts.
        ensureGoesOn(exportId, 'Export')
        await pack(folder, outputPath, exportId)
      })
      report({ exportStatus: 'completed', stage: 'finalizing', overallProgress: 100 })
      return { success: true }
    }
    catch (error) {
      log.error('Export failed:', error)
      const message = (error as Error).message || 'Export failed'
      report({ exportStatus: 'error', stage: 'finalizing', overallProgress: 100, error: message })
      return { success: false, error: message }
    }
    finally {
      // Forgets the id whatever the outcome, so that a later export with the same id is not
      // cancelled or shortened by old entries.
      cancelled.delete(exportId)
      skipped.delete(exportId)
    }

    // Exports the stacks one after the other. One that fails ends the whole export, while a
    // skipped one just leaves no store in the folder.
    async function exportFolder(metadata: KnowledgeStackExportMetadata & { exportType: 'folder' }, folder: string): Promise<void> {
      const records = metadata.data?.folder?.knowledgeStacks
      if (!records)
        throw new Error('Export metadata missing folder data')
      let exported = 0
      for (const record of records) {
        ensureGoesOn(exportId, 'Export')
        if (skipped.get(exportId)?.has(record.id)) {
          report({ itemId: record.id, status: 'skipped', progress: 100 })
          continue
        }
        report({ itemId: record.id, status: 'processing', progress: 10 })
        await exportStore(record, metadata, folder)
        exported++
        // Skipped stacks do not count as exported. With 4 records, the second finished one reports
        // 2 * 80 / 4 + 10 = 50.
        report({ itemId: record.id, status: 'completed', progress: 100, overallProgress: Math.round(exported * 80 / records.length) + 10 })
      }
    }
  }

  // Restores what the archive holds and answers with the metadata, from which the caller can tell
  // what came in. Like exportStack, it turns errors of the import into success: false.
  async function importStack({ importId, filePath, workspaceSlug, knownStackIds }: KnowledgeStackImportRequest): Promise<KnowledgeStackImportResult> {
    const report = (progress: Omit<KnowledgeStackImportProgress, 'importId'>) => notifyToWindow('knowledgeStackV2:importProgress', { importId, ...progress })
    try {
      ensureGoesOn(importId, 'Import')
      report({ importStatus: 'importing', stage: 'extracting', overallProgress: 0 })
      return await inFolder(makeArrival(), async (folder) => {
        await runUnlessCancelled(importId, 'Import', signal => readZip(filePath, folder, { isWanted: () => true, signal }))
        report({ stage: 'extracting', overallProgress: 20 })
        report({ stage: 'validating', overallProgress: 20 })
        const metadata = await readMetadata(folder)
        const slug = workspaceSlug || metadata.workspaceSlug || DEFAULT_WORKSPACE_SLUG
        report({ stage: 'validating', overallProgress: 40 })
        report({ stage: 'restoring', overallProgress: 40 })

        // readMetadata has made sure that these records are there and are objects.
        const records = metadata.exportType === 'single' ? [metadata.data.knowledgeStack] : metadata.data.folder.knowledgeStacks
        const found: KnowledgeStackExportRecord[] = []
        const missing: KnowledgeStackExportRecord[] = []
        let count = 0
        for (const [index, record] of records.entries()) {
          ensureGoesOn(importId, 'Import')
          const sourcePath = join(folder, entryOf(record, metadata))
          // Noted in the record, since restore, the error below and the caller read the kind from
          // there.
          record.vectorStore = kindOf(record, metadata)
          const hasData = await isFile(sourcePath)
          ;(hasData ? found : missing).push(record)
          // A stack that the workspace has already is found but not counted, so count can be
          // smaller than the number of records returned.
          if (hasData && await restore(record, slug, sourcePath))
            count++
          report({ stage: 'restoring', overallProgress: metadata.exportType === 'single' ? 70 : 40 + Math.round((index + 1) * 30 / records.length) })
        }
        // The archive also lists stacks that its export has skipped.
        if (found.length === 0 && records.length > 0)
          throw new Error(`${missing[0]!.vectorStore} export data not found in import bundle`)
        // The metadata goes back to the caller, which thus gets no record whose store was absent
        // from the archive.
        if (metadata.exportType === 'folder')
          metadata.data.folder.knowledgeStacks = found
        report({ stage: 'finalizing', overallProgress: 90 })
        return { success: true, count, metadata, missing: missing.map(({ name }) => name) }
      })
    }
    catch (error) {
      log.error('Import failed:', error)
      return { success: false, error: (error as Error).message || 'Import failed' }
    }
    finally {
      cancelled.delete(importId)
      // True just for folders that download has made. The folder of a file that came from
      // elsewhere is left alone.
      if (downloadFolders.delete(dirname(filePath)))
        await removeFolder(dirname(filePath))
    }

    /** The store of a stack that the workspace has already stays as it is. */
    async function restore(record: KnowledgeStackExportRecord, slug: string, sourcePath: string): Promise<boolean> {
      // Later runs of the same archive arrive at the same id, which is how a stack that is already
      // there is recognized.
      const stack = { knowledgeStackId: newIdOf(record), workspaceSlug: slug }
      if (record.vectorStore === 'pglite')
        return !knownStackIds?.includes(stack.knowledgeStackId) && classic.importStore(stack.knowledgeStackId, sourcePath, record.originalId ?? record.id)
      // A list in the request decides by itself; without one, the thread of the stores is asked.
      if (knownStackIds ? knownStackIds.includes(stack.knowledgeStackId) : await askStores('hasStore', stack))
        return false
      // The unpacked file is adopted under its new id before the other thread gets it. Both calls
      // are awaited, because the folder with the file is deleted as soon as the import's work
      // ends.
      await askExporter('adoptStore', {
        path: sourcePath,
        knowledgeStackId: stack.knowledgeStackId,
        carriedId: record.originalId ?? record.id,
        vectorDimensions: record.vectorInfo?.dimensions,
      })
      await askStores('restoreStore', { ...stack, sourcePath })
      return true
    }
  }

  async function readMetadata(folder: string): Promise<KnowledgeStackExportMetadata> {
    const path = join(folder, 'metadata.json')
    if (!await isFile(path))
      throw new Error('The archive holds no metadata.json')
    const metadata = JSON.parse(await readFile(path, 'utf8')) as {
      exportType?: string
      data?: { knowledgeStack?: unknown, folder?: { knowledgeStacks?: unknown } }
    } | null
    const isSingle = metadata?.exportType === 'single'
    // Whatever is not 'single' is read as a folder, as in importStack. An empty folder list passes
    // and gives an import with count 0; a single export without its stack becomes [undefined] and
    // fails below.
    const records = isSingle ? [metadata.data?.knowledgeStack] : metadata?.data?.folder?.knowledgeStacks
    if (!Array.isArray(records) || !records.every(record => record && typeof record === 'object'))
      throw new Error(isSingle ? 'No knowledge stack data found in metadata' : 'No folder data found in metadata')
    return metadata as KnowledgeStackExportMetadata
  }

  return {
    exportStack,
    importStack,
    // Aborts the packing or unpacking under way. In other steps nothing is running to abort, and
    // the entry in cancelled stops the work at its next check.
    cancel(id: string): void {
      cancelled.add(id)
      running.get(id)?.abort()
    },
    /** Ends exports and imports. Some of them wait for the threads and end with these. */
    end(): void {
      isEnding = true
      running.forEach(stopper => stopper.abort())
    },
    // Meant to follow end(), as it waits for the runs that are under way at the time of the call.
    // The timer does not keep the process alive.
    untilTidy: () => Promise.race([Promise.allSettled(underWay), sleep(TIDYING_MS, undefined, { ref: false })]),
    skip: (exportId: string, stackId: string) => void skipped.set(exportId, (skipped.get(exportId) ?? new Set()).add(stackId)),
    // Answers with the path to pass to importStack as filePath, or null after a failure. The
    // folder stays until that import ends, or until the next start empties arrivals.
    async download(url: string, importId: string): Promise<string | null> {
      const folder = await makeArrival()
      try {
        const path = join(folder, `import-${plainName(importId)}.vornks`)
        await downloadFile(url, path)
        downloadFolders.add(folder)
        return path
      }
      catch (error) {
        log.error('An archive could not be downloaded:', error)
        await removeFolder(folder)
        return null
      }
    },
  }
}
