import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { CachedRepository } from './cachedRepository.ts'
import type { ProgressCount } from './downloadProgress.ts'
import type { RepositoryFile } from './modelRepository.ts'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { basename, dirname, posix } from 'node:path'
import { finished } from 'node:stream/promises'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { pathExists, whenFull } from '../../shell/system/files.ts'
import { whenOffline } from '../whenOffline.ts'
import { cachedRepository, pruneEmptyDirectories } from './cachedRepository.ts'
import { atRest, cancelled, createProgressCount, createProgressReporter, preparing } from './downloadProgress.ts'
import { partsOfModel } from './modelParts.ts'
import { isPathWithin, listRepository, requestFile, resolveCommit } from './modelRepository.ts'

const ALLOWED_FILENAMES = ['LICENSE', '.gitattributes', 'merges.txt', 'tokenizer.model', 'tokenizer.json', 'config.json', 'generation_config.json']
const ALLOWED_EXTENSIONS = ['.gguf', '.ggml', '.safetensors', '.json', '.txt', '.model', '.tiktoken', '.vocab', '.jinja', '.bin', '.pt', '.params']

/** What a model needs to run; the rest of its repository stays away. */
export const isAllowedFile = (path: string): boolean => ALLOWED_FILENAMES.includes(basename(path)) || ALLOWED_EXTENSIONS.some(extension => path.toLowerCase().endsWith(extension))

/** So much may wait for the disk. A fast line brings small pieces, which are cheaper to write together. */
const WAITING_BYTES = 1024 * 1024

type Report = (progress: HFDownloadProgress) => void

export interface HFDownloadRequest {
  /** A repository or one file of it, as `parseModelRef` reads it. */
  reference: string
  cacheFolder: string
  /** Repositories may hold a model in both; an engine reads one of them. */
  format: 'gguf' | 'safetensors'
  /** The file that lets a single model file see pictures; without one the repository's first is taken. */
  projector?: string
  onProgress?: Report
}

/** Weights in the other form stay away. */
const OTHER_WEIGHTS = { gguf: /\.safetensors(?:\.index\.json)?$/, safetensors: /\.gg(?:uf|ml)$/ }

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
  /** Who asks for the same files waits for the same download. */
  files: string
  /** None for a whole repository. */
  specificFile?: string
  done: Promise<string>
  listeners: Set<Report>
  report: Report
  last?: HFDownloadProgress
  transfer: AbortController
  state: 'running' | 'paused' | 'cancelled' | 'stopped'
  /** Wakes what waits for the end of a pause. */
  wake?: () => void
  count?: ProgressCount
  pausedAt: number
  /** What this download has made, to be taken back when it is cancelled. */
  created: Set<string>
}

function checkRequest({ reference, projector }: HFDownloadRequest): void {
  const { repoId, revision } = parseModelRef(reference)
  if (!/^[\w.-]+(?:\/[\w.-]+)?$/.test(repoId) || !isPathWithin(repoId))
    throw new Error(`"${repoId}" is no name of a model`)
  if (revision !== undefined && (!/^[\w.-]+$/.test(revision) || !isPathWithin(revision)))
    throw new Error('Model revision must be a branch, tag, or commit identifier')
  if (projector !== undefined && (/[:%?#]/.test(projector) || !isPathWithin(projector) || !/\.gg(?:uf|ml)$/i.test(projector)))
    throw new Error('Projector must be a repository-relative GGUF or GGML path')
}

/** `place` is where it goes within the snapshot. */
type ChosenFile = RepositoryFile & { place: string }

function selectFiles(listed: RepositoryFile[], { reference, format, projector }: HFDownloadRequest): ChosenFile[] {
  const { repoId, specificFile } = parseModelRef(reference)
  const allowed = listed.filter(({ path }) => isAllowedFile(path) && !OTHER_WEIGHTS[format].test(path)).map(file => ({ ...file, place: file.path }))
  if (specificFile === undefined)
    return allowed

  const isProjector = ({ path }: RepositoryFile) => /\.gg(?:uf|ml)$/.test(path) && (path === projector || /mmproj/i.test(basename(path)))
  const model = partsOfModel(specificFile).map((path) => {
    const part = allowed.find(file => file.path === path && !isProjector(file))
    if (!part)
      throw new Error(`Model file ${path} was not found in ${repoId}`)
    return part
  })
  const candidates = allowed.filter(isProjector)
  const chosen = projector === undefined
    ? candidates.find(({ path }) => path.toLowerCase().includes('f16')) ?? candidates[0]
    : candidates.find(({ path }) => path === projector)
  if (projector !== undefined && !chosen)
    throw new Error(`Projector ${projector} was not found in ${repoId}`)
  // The engine looks for it beside the model, wherever the repository keeps it.
  return chosen ? [...model, { ...chosen, place: posix.join(posix.dirname(specificFile), basename(chosen.path)) }] : model
}

/**
 * Brings models from the public hub into a cache on this disk. There is one for the whole program, so
 * that no two downloads ever write into the same file.
 */
export function createHFCacheDownloader({ log }: { log: Pick<DesktopLogger, 'info'> }) {
  const downloads = new Map<string, Download>()
  const changes = new Map<string, Promise<unknown>>()
  /** The hub takes any spelling, and so do the disks of some systems. */
  const nameOf = (repoId: string) => repoId.toLowerCase()

  /** Answers the folder of the model's snapshot. */
  async function downloadModel(request: HFDownloadRequest): Promise<string> {
    checkRequest(request)
    const { repoId, specificFile, revision } = parseModelRef(request.reference)
    const files = JSON.stringify([request.cacheFolder, revision ?? 'main', specificFile, request.projector, request.format])
    const report = request.onProgress && createProgressReporter(request.onProgress)
    const name = nameOf(repoId)
    const running = downloads.get(name)
    if (running?.state === 'cancelled') {
      await running.done.catch(() => {})
      return downloadModel(request)
    }
    if (running && running.files !== files)
      throw new DownloadInProgress(repoId)
    if (running) {
      if (report) {
        running.listeners.add(report)
        if (running.last)
          report(running.last)
      }
      // Who wants it now does not want to wait for the end of a pause.
      if (running.state === 'paused')
        goOn(running)
      return running.done
    }
    const download: Download = {
      files,
      specificFile,
      done: Promise.resolve(''),
      listeners: new Set(report ? [report] : []),
      report(progress) {
        download.last = progress
        download.listeners.forEach(tell => tell(progress))
      },
      transfer: new AbortController(),
      state: 'running',
      pausedAt: 0,
      created: new Set(),
    }
    downloads.set(name, download)
    download.done = run(download, request).finally(() => downloads.delete(name))
    return download.done
  }

  async function run(download: Download, request: HFDownloadRequest): Promise<string> {
    const { repoId, revision } = parseModelRef(request.reference)
    const repository = cachedRepository({ cacheFolder: request.cacheFolder, repoId, log })
    try {
      await changes.get(nameOf(repoId))
      const { signal } = download.transfer
      const commit = await resolveCommit(repoId, revision, signal)
      download.report(preparing())
      const selected = selectFiles(await listRepository(repoId, commit, signal), request)
      if (selected.length === 0)
        throw new Error(`No downloadable files found in ${repoId}`)

      const isPresent = await Promise.all(selected.map(({ place }) => repository.hasEntry(commit, place)))
      const count = download.count = createProgressCount(selected, selected.filter((_, index) => isPresent[index]).map(({ path }) => path))
      const missing = selected.filter((_, index) => !isPresent[index])
      await assertRoom(request.cacheFolder, repository, missing)
      for (const file of missing) {
        count.beginFile(file.path)
        log.info(`[hf-cache] downloading ${file.path} (${repoId})`)
        await bringFile({ download, repository, repoId, commit, file, count })
        count.completeFile()
      }
      await untilResumed(download)
      download.report(count.finalizing())
      if ((revision ?? 'main') !== commit)
        await repository.writeRef(revision ?? 'main', commit)
      return repository.snapshotFolder(commit)
    }
    catch (error) {
      if (download.state === 'stopped')
        throw new DownloadInterrupted()
      if (download.state !== 'cancelled')
        throw whenFull(error) ?? whenOffline(error, 'The model hub') ?? error
      await takeBack(download, repository)
      download.report(cancelled())
      throw new DownloadCancelled()
    }
  }

  /** A full disk harms everybody who writes there, so what cannot end does not begin. */
  async function assertRoom(cacheFolder: string, repository: CachedRepository, files: RepositoryFile[]): Promise<void> {
    await mkdir(cacheFolder, { recursive: true })
    const { bavail, blocks, bsize } = await statfs(cacheFolder)
    const present = await Promise.all(files.flatMap(({ blob }) => [repository.blobPath(blob), repository.partialPath(blob)]).map(path => stat(path).then(({ size }) => size, () => 0)))
    const needed = files.reduce((sum, { size }) => sum + size, 0) - present.reduce((sum, size) => sum + size, 0)
    const gigabytes = (bytes: number) => `${(bytes / 1e9).toFixed(1)} GB`
    // Some disks far away do not tell how large they are.
    if (blocks > 0 && needed > bavail * bsize)
      throw new Error(`The disk has too little room: ${gigabytes(needed)} are missing, and ${gigabytes(bavail * bsize)} are free`)
  }

  /** Goes on after each pause. */
  async function bringFile(step: FileStep): Promise<void> {
    const { download } = step
    while (true) {
      await untilResumed(download)
      const { transfer } = download
      try {
        return await fetchFile(step, transfer.signal)
      }
      catch (error) {
        // Paused, called off, or resumed already when the old transfer ends slowly.
        if (!transfer.signal.aborted)
          throw error
      }
    }
  }

  async function fetchFile({ download, repository, repoId, commit, file, count }: FileStep, signal: AbortSignal): Promise<void> {
    const entry = repository.entryPath(commit, file.place)
    const blob = repository.blobPath(file.blob)
    const partial = repository.partialPath(file.blob)
    if (!await pathExists(blob)) {
      download.created.add(partial)
      await mkdir(dirname(partial), { recursive: true })
      await fetchContent({ partial, file, count, download, request: offset => requestFile(repoId, commit, file.path, offset, signal) })
      await rename(partial, blob)
      download.created.add(blob)
    }
    download.created.add(entry)
    await repository.linkEntry(file.blob, entry)
  }

  async function fetchContent({ partial, file, count, download, request }: ContentStep): Promise<void> {
    let offset = await stat(partial).then(({ size }) => size, () => 0)
    // More than there can be belongs to something else.
    if (file.size > 0 && offset > file.size)
      offset = 0
    if (file.size > 0 && offset === file.size)
      return download.report(count.goOnFrom(offset))
    if (offset > 0)
      log.info(`[hf-cache] resuming ${file.path} from byte ${offset}`)

    const { statusCode: status, headers, body } = await request(offset)
    // A server need not know parts, and may send another one than it was asked for.
    const isContinued = status === 206 && String(headers['content-range']).startsWith(`bytes ${offset}-`)
    if (!isContinued && status !== 200) {
      await body.dump()
      // Only these say that what has arrived is of no use; a server that is busy says so for a while.
      if (offset === 0 || ![206, 416].includes(status))
        throw new Error(`Unexpected HTTP ${status} for ${file.path}`)
      await rm(partial, { force: true })
      return fetchContent({ partial, file, count, download, request })
    }
    download.report(count.goOnFrom(isContinued ? offset : 0))
    const output = createWriteStream(partial, { flags: isContinued ? 'a' : 'w', highWaterMark: WAITING_BYTES })
    const isWritten = finished(output)
    isWritten.catch(() => {})
    try {
      for await (const piece of body as AsyncIterable<Uint8Array>) {
        const progress = count.arrive(piece.length)
        if (download.state === 'running')
          download.report(progress)
        if (output.errored)
          throw output.errored
        if (!output.write(piece))
          await once(output, 'drain')
      }
    }
    finally {
      // What came before a cut reaches the disk as well.
      output.end()
      await isWritten
    }
    const { size } = await stat(partial)
    if (file.size > 0 && size !== file.size)
      throw new Error(`${file.path} arrived with ${size} of ${file.size} bytes`)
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

  async function takeBack({ created }: Download, { folder }: CachedRepository): Promise<void> {
    await Promise.all([...created].map(path => rm(path, { force: true }).catch(() => log.info(`[hf-cache] failed to remove cancelled download file ${path}`))))
    await pruneEmptyDirectories(folder)
  }

  /** By the repository alone, or by the file that was asked for. */
  function find(reference: string): Download | undefined {
    const { repoId, specificFile } = parseModelRef(reference)
    const download = downloads.get(nameOf(repoId))
    return specificFile === undefined || specificFile === download?.specificFile ? download : undefined
  }

  function goOn(download: Download): void {
    download.state = 'running'
    download.count?.addPause(Date.now() - download.pausedAt)
    download.transfer = new AbortController()
    if (download.last)
      download.report(atRest(download.last, 'downloading'))
    download.wake?.()
  }

  return {
    downloadModel,

    /** For changes of what lies in the cache: refused during a download of the repository, and the next one waits for their end. */
    async changeRepository<T>(repoId: string, change: () => Promise<T>): Promise<T> {
      const name = nameOf(repoId)
      if (downloads.has(name))
        throw new DownloadInProgress(repoId)
      const work = Promise.resolve(changes.get(name)).then(change)
      const ended = work.catch(() => {})
      changes.set(name, ended)
      void ended.then(() => changes.get(name) === ended && changes.delete(name))
      return work
    },

    /** Answers whether it could be paused at this stage. */
    pauseDownload({ modelId }: { modelId: string }): boolean {
      const download = find(modelId)
      if (download?.state !== 'running' || download.last?.phase !== 'downloading')
        return false
      download.state = 'paused'
      download.pausedAt = Date.now()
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

    /** Also deletes what has arrived. Answers whether there was anything to cancel. */
    cancelDownload(reference: string): boolean {
      const download = find(reference)
      if (!download)
        return false
      download.state = 'cancelled'
      download.transfer.abort()
      download.wake?.()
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

interface FileStep { download: Download, repository: CachedRepository, repoId: string, commit: string, file: ChosenFile, count: ProgressCount }
interface ContentStep { partial: string, file: RepositoryFile, count: ProgressCount, download: Download, request: (offset: number) => ReturnType<typeof requestFile> }
