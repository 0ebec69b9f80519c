import type { ThreadLog } from '#main/threads/threadService.ts'
import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { CachedRepository } from './cachedRepository.ts'
import type { ProgressCount } from './downloadProgress.ts'
import type { RepositoryFile } from './modelRepository.ts'
import type { ChosenFile, ModelChoice } from './selectFiles.ts'
import { mkdir, rm, stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { goOnAfterCuts } from '#main/shell/system/downloads.ts'
import { pathExists, whenFull } from '#main/shell/system/files.ts'
import { comparablePath } from '#main/shell/system/nativePaths.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { whenOffline } from '../whenOffline.ts'
import { cachedRepository, pruneEmptyDirectories } from './cachedRepository.ts'
import { createDownloadNotes } from './downloadNotes.ts'
import { atRest, cancelled, createProgressCount, createProgressReporter, preparing } from './downloadProgress.ts'
import { fetchFile, sizeOf } from './fetchFile.ts'
import { listRepository, resolveCommit } from './modelRepository.ts'
import { findNeededContents } from './removeEntries.ts'
import { checkChoice, selectFiles } from './selectFiles.ts'

/** Stays free on the disk, for everybody else who writes there. */
const RESERVED_BYTES = 1e9

type Report = (progress: HFDownloadProgress) => void

export interface HFDownloadRequest extends ModelChoice {
  cacheFolder: string
  onProgress?: Report
  /** Aborted once its caller wants the model no more, be it during the download or after its failure. */
  signal?: AbortSignal
}

/** The user has called it off; what had arrived is gone. */
export class DownloadCancelled extends Error {
  constructor() {
    super('Download was cancelled')
  }
}

/** What had arrived stays for the next time. */
export class DownloadInterrupted extends Error {
  constructor() {
    super('The program ends')
  }
}

export class DownloadInProgress extends Error {
  constructor(repoId: string) {
    super(`Download already in progress for ${repoId}`)
  }
}

interface Download {
  repoId: string
  repository: CachedRepository
  /** Names the requested files: callers who ask for the same ones share the download. */
  files: string
  /** Name of the note from which the next run of the program learns `created`. */
  note: string
  /** None for a whole repository. */
  specificFile?: string
  done: Promise<string>
  /** All who want this download. When the last one leaves, its files are deleted. */
  callers: Set<{ report?: Report }>
  report: Report
  last?: HFDownloadProgress
  transfer: AbortController
  state: 'running' | 'paused' | 'cancelled' | 'stopped' | 'failed'
  /** Wakes what waits for the end of a pause. */
  wake?: () => void
  count?: ProgressCount
  /** Paths that this download and earlier tries have made; deleted when it is cancelled. */
  created: Set<string>
  /** In bytes, on the disk with the number `disk`. */
  stillToWrite: number
  disk?: number
}

/** Leaves out the projector, which is not known when a model is cancelled. */
function noteOf({ reference, cacheFolder, format }: HFDownloadRequest): string {
  const { repoId, revision = 'main', specificFile } = parseModelRef(reference)
  return JSON.stringify([repoId.toLowerCase(), revision, specificFile, cacheFolder, format])
}

/** Where the contents of these files are, whole or not. */
function contentPaths(repository: CachedRepository, files: RepositoryFile[]) {
  return files.flatMap(({ blob }) => [repository.blobPath(blob), repository.partialPath(blob)])
}

/**
 * Brings models from the public hub into a cache on this disk. There is one for the whole program, so
 * that no two downloads ever write into the same file.
 */
export function createHFCacheDownloader({ userDataPath, log }: { userDataPath: string, log: ThreadLog }) {
  const notes = createDownloadNotes(join(userDataPath, 'unfinished-downloads'))
  const downloads = new Map<string, Download>()
  /** Failed downloads by their `files`: the next try goes on with what has arrived. */
  const failed = new Map<string, Download>()
  const changes = new Map<string, Promise<unknown>>()
  /** The hub takes any spelling, and so do the disks of some systems. */
  const nameOf = (repoId: string) => repoId.toLowerCase()

  /** Answers the folder of the model's snapshot. */
  async function downloadModel(request: HFDownloadRequest): Promise<string> {
    checkChoice(request)
    if (request.signal?.aborted)
      throw new DownloadCancelled()
    const { cacheFolder, format, projector } = request
    const { repoId, specificFile, revision } = parseModelRef(request.reference)
    const name = nameOf(repoId)
    const files = JSON.stringify([name, cacheFolder, revision ?? 'main', specificFile, projector, format])
    const running = downloads.get(name)
    if (running?.state === 'cancelled') {
      await running.done.catch(() => {})
      return downloadModel(request)
    }
    if (running && running.files !== files)
      throw new DownloadInProgress(repoId)
    if (running) {
      const done = follow(running, request)
      // A new caller does not want to wait for the end of a pause.
      if (running.state === 'paused')
        goOn(running)
      return done
    }
    const download: Download = {
      repoId,
      repository: cachedRepository({ cacheFolder, repoId, log }),
      files,
      note: noteOf(request),
      specificFile,
      done: Promise.resolve(''),
      callers: new Set(),
      report(progress) {
        download.last = progress
        download.callers.forEach(({ report }) => report?.(progress))
      },
      transfer: new AbortController(),
      state: 'running',
      created: new Set(),
      stillToWrite: 0,
    }
    failed.delete(files)
    downloads.set(name, download)
    download.done = run(download, request).finally(() => downloads.delete(name))
    return follow(download, request)
  }

  /** Ends with the download, or as soon as this caller wants it no more while others do. */
  function follow(download: Download, { onProgress, signal }: HFDownloadRequest): Promise<string> {
    const caller = { report: onProgress && createProgressReporter(onProgress) }
    download.callers.add(caller)
    if (download.last)
      caller.report?.(download.last)
    const hasLeft = Promise.withResolvers<never>()
    const leave = () => {
      if (download.callers.size === 1)
        return callOff(download)
      download.callers.delete(caller)
      hasLeft.reject(new DownloadCancelled())
    }
    signal?.addEventListener('abort', leave, { once: true })
    download.done.then(() => signal?.removeEventListener('abort', leave), () => {})
    return Promise.race([download.done, hasLeft.promise])
  }

  function callOff(download: Download): void {
    if (download.state === 'failed')
      return void discard(download).catch(error => log.info(`[hf-cache] what has arrived of ${download.repoId} stays: ${error.message}`))
    download.state = 'cancelled'
    download.transfer.abort()
    download.wake?.()
  }

  /** Deletes what a failed download has left, unless a newer one goes on with it. */
  async function discard(download: Download): Promise<void> {
    // A running download of the same repository may need the same contents.
    const running = downloads.get(nameOf(download.repoId))
    if (running) {
      await running.done.catch(() => {})
      return discard(download)
    }
    if (failed.get(download.files) !== download)
      return
    failed.delete(download.files)
    await changeRepository(download.repoId, () => takeBack(download))
  }

  /** Deletes what an unfinished download of an earlier run of the program has left. */
  async function discardInterrupted(request: HFDownloadRequest): Promise<void> {
    checkChoice(request)
    const { repoId, revision } = parseModelRef(request.reference)
    const repository = cachedRepository({ cacheFolder: request.cacheFolder, repoId, log })
    const note = noteOf(request)
    let created = await notes.read(note)
    // Earlier versions of the program wrote no notes.
    if (!created && await pathExists(repository.folder))
      created = contentPaths(repository, selectFiles(await listRepository(repoId, await resolveCommit(repoId, revision)), request))
    if (created)
      await changeRepository(repoId, () => takeBack({ created: new Set(created), repository, note }))
  }

  async function run(download: Download, request: HFDownloadRequest): Promise<string> {
    const { repoId, repository } = download
    const { revision } = parseModelRef(request.reference)
    try {
      await changes.get(nameOf(repoId))
      const earlier = await notes.read(download.note) ?? []
      earlier.forEach(path => download.created.add(path))
      const { signal } = download.transfer
      const commit = await resolveCommit(repoId, revision, signal)
      download.report(preparing())
      const selected = selectFiles(await listRepository(repoId, commit, signal), request)
      if (selected.length === 0)
        throw new Error(`No downloadable files found in ${repoId}`)

      const isPresent = await Promise.all(selected.map(({ place }) => repository.hasEntry(commit, place)))
      const count = download.count = createProgressCount(selected, selected.filter((_, index) => isPresent[index]).map(({ path }) => path))
      const missing = selected.filter((_, index) => !isPresent[index])
      contentPaths(repository, missing).forEach(path => download.created.add(path))
      await notes.write(download.note, download.created)
      await reserveRoom(download, request.cacheFolder, missing)
      for (const file of missing) {
        count.beginFile(file.path)
        log.info(`[hf-cache] downloading ${file.path} (${repoId})`)
        await downloadFile({ download, commit, file, count })
        count.completeFile()
      }
      // Links the files once all are there, the first one last: an engine finds the model by it, and would take half of one for whole.
      for (const [index, { blob, place }] of [...missing.entries()].reverse()) {
        const entry = repository.entryPath(commit, place)
        download.created.add(entry)
        await repository.linkEntry(blob, entry, { isNeededAgain: missing.slice(0, index).some(other => other.blob === blob) })
      }
      await untilResumed(download)
      download.report(count.finalizing())
      if ((revision ?? 'main') !== commit)
        await repository.writeRef(revision ?? 'main', commit)
      // The repository may have changed since an earlier try: deletes what that has made and nothing needs any more.
      if (earlier.length > 0)
        await takeBack({ ...download, created: new Set(earlier) })
      await notes.remove(download.note)
      return repository.snapshotFolder(commit)
    }
    catch (error) {
      if (download.state === 'stopped')
        throw new DownloadInterrupted()
      if (download.state === 'cancelled') {
        await takeBack(download)
        // Cancelled before the files were known: look for what earlier versions of the program have left.
        if (!download.count && download.created.size === 0) {
          void download.done.catch(() => discardInterrupted(request))
            .catch(error => log.info(`[hf-cache] what has arrived of ${repoId} stays: ${error.message}`))
        }
        download.report(cancelled())
        throw new DownloadCancelled()
      }
      download.state = 'failed'
      const isFull = whenFull(error)
      // A download that cannot end must not keep the disk full.
      if (isFull)
        await takeBack(download)
      else
        failed.set(download.files, download)
      throw isFull ?? whenOffline(error, 'The model hub') ?? error
    }
  }

  /** Fails if the disk has too little room: a full disk harms every program that writes there. */
  async function reserveRoom(download: Download, cacheFolder: string, files: RepositoryFile[]): Promise<void> {
    const { repository } = download
    await mkdir(cacheFolder, { recursive: true })
    const present = await Promise.all(contentPaths(repository, files).map(sizeOf))
    const needed = files.reduce((sum, { size }) => sum + size, 0) - present.reduce((sum, size) => sum + size, 0)
    const { dev } = await stat(cacheFolder)
    const { bavail, blocks, bsize } = await statfs(cacheFolder)
    // No `await` from here on, so that two downloads that begin at once count each other.
    const promised = [...downloads.values()].filter(({ disk }) => disk === dev).reduce((sum, { stillToWrite }) => sum + stillToWrite, 0)
    const free = Math.max(0, bavail * bsize - promised - RESERVED_BYTES)
    const gigabytes = (bytes: number) => `${(bytes / 1e9).toFixed(1)} GB`
    // Some network drives do not tell their size.
    if (blocks > 0 && needed > free)
      throw new Error(`The disk has too little room: ${gigabytes(needed)} are missing, and ${gigabytes(free)} are free beside other downloads and a reserve`)
    Object.assign(download, { disk: dev, stillToWrite: needed })
  }

  /** Downloads a file, and goes on after each pause. */
  async function downloadFile(step: FileStep): Promise<void> {
    const { download, file } = step
    while (true) {
      await untilResumed(download)
      const { transfer } = download
      try {
        return await goOnAfterCuts(() => fetchFile({ ...step, signal: transfer.signal, log }), {
          sizeOfPart: () => sizeOf(download.repository.partialPath(file.blob)),
          signal: transfer.signal,
          onSilence: () => download.report(atRest(download.last!, 'downloading')),
        })
      }
      catch (error) {
        // Paused, called off, or resumed already when the old transfer ends slowly.
        if (!transfer.signal.aborted)
          throw error
      }
    }
  }

  async function untilResumed(download: Download): Promise<void> {
    if (download.state === 'paused') {
      if (download.last)
        download.report(atRest(download.last, 'paused'))
      await new Promise<void>(resolve => download.wake = resolve)
    }
    if (download.state === 'cancelled')
      throw new DownloadCancelled()
    if (download.state === 'stopped')
      throw new DownloadInterrupted()
  }

  /** Deletes what a download has made, except for contents that other models of the repository need. */
  async function takeBack({ created, repository: { folder }, note }: Pick<Download, 'created' | 'repository' | 'note'>): Promise<void> {
    // An earlier try may have spelled the repository otherwise.
    const needed = new Set([...await findNeededContents(folder, [...created])].map(path => comparablePath(path)))
    await Promise.all(
      [...created].filter(path => !needed.has(comparablePath(path)))
        .map(path => rm(path, { force: true }).catch(() => log.info(`[hf-cache] failed to remove cancelled download file ${path}`))),
    )
    await pruneEmptyDirectories(folder)
    await notes.remove(note)
  }

  /** `reference` names the repository alone, or the requested file, too. */
  function find(reference: string): Download | undefined {
    const { repoId, specificFile } = parseModelRef(reference)
    const download = downloads.get(nameOf(repoId))
    return specificFile === undefined || specificFile === download?.specificFile ? download : undefined
  }

  function goOn(download: Download): void {
    download.state = 'running'
    download.transfer = new AbortController()
    if (download.last)
      download.report(atRest(download.last, 'downloading'))
    download.wake?.()
  }

  /** Changes files of the cache. Refused during a download of the repository; the next download waits for the end of the change. */
  async function changeRepository<T>(repoId: string, change: () => Promise<T>): Promise<T> {
    const name = nameOf(repoId)
    if (downloads.has(name))
      throw new DownloadInProgress(repoId)
    const work = Promise.resolve(changes.get(name)).then(change)
    const ended = work.catch(() => {})
    changes.set(name, ended)
    void ended.then(() => changes.get(name) === ended && changes.delete(name))
    return work
  }

  return {
    downloadModel,
    discardInterrupted,
    changeRepository,

    /** Answers whether it could be paused at this stage. */
    pauseDownload({ modelId }: { modelId: string }): boolean {
      const download = find(modelId)
      if (download?.state !== 'running' || download.last?.phase !== 'downloading')
        return false
      download.state = 'paused'
      download.report(atRest(download.last, 'pausing'))
      download.transfer.abort()
      return true
    },

    resumeDownload({ modelId }: { modelId: string }): boolean {
      const download = find(modelId)
      if (download?.state !== 'paused' || download.last?.phase !== 'paused')
        return false
      goOn(download)
      return true
    },

    /** The program ends: what has arrived stays, and the next download of the same goes on from there. */
    async stop(): Promise<void> {
      const running = [...downloads.values()]
      for (const download of running.filter(({ state }) => state !== 'cancelled')) {
        download.state = 'stopped'
        download.transfer.abort()
        download.wake?.()
      }
      await Promise.allSettled(running.map(({ done }) => done))
    },
  }
}

export type HFCacheDownloader = ReturnType<typeof createHFCacheDownloader>

interface FileStep { download: Download, commit: string, file: ChosenFile, count: ProgressCount }
