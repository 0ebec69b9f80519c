import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { CachedRepository } from './cachedRepository.ts'
import type { ProgressCount } from './downloadProgress.ts'
import type { RepositoryFile } from './modelRepository.ts'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { normalizeModelId, parseModelRef } from '#shared/engines/modelReference.ts'
import { pathExists, whenFull } from '../../shell/system/files.ts'
import { cachedRepository, pruneEmptyDirectories } from './cachedRepository.ts'
import { atRest, cancelled, createProgressCount, createProgressReporter, preparing } from './downloadProgress.ts'
import { isPathWithin, listRepository, requestFile, resolveCommit } from './modelRepository.ts'

const ALLOWED_FILENAMES = ['LICENSE', '.gitattributes', 'merges.txt', 'tokenizer.model', 'tokenizer.json', 'config.json', 'generation_config.json']
const ALLOWED_EXTENSIONS = ['.gguf', '.ggml', '.safetensors', '.json', '.txt', '.model', '.tiktoken', '.vocab', '.jinja', '.bin', '.pt', '.params']

/** What a model needs to run; the rest of its repository stays away. */
export const isAllowedFile = (path: string): boolean => ALLOWED_FILENAMES.includes(basename(path)) || ALLOWED_EXTENSIONS.some(extension => path.toLowerCase().endsWith(extension))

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

interface Download {
  /** Who asks for the same files waits for the same download. */
  files: string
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

function selectFiles(listed: RepositoryFile[], { reference, format, projector }: HFDownloadRequest): RepositoryFile[] {
  const { repoId, specificFile } = parseModelRef(reference)
  const allowed = listed.filter(({ path }) => isAllowedFile(path) && !OTHER_WEIGHTS[format].test(path))
  if (specificFile === undefined)
    return allowed

  const isProjector = ({ path }: RepositoryFile) => /\.gg(?:uf|ml)$/.test(path) && (path === projector || /mmproj/i.test(basename(path)))
  const model = allowed.find(file => file.path === specificFile && !isProjector(file))
  if (!model)
    throw new Error(`Model file ${specificFile} was not found in ${repoId}`)
  const candidates = allowed.filter(isProjector)
  const chosen = projector === undefined
    ? candidates.find(({ path }) => path.toLowerCase().includes('f16')) ?? candidates[0]
    : candidates.find(({ path }) => path === projector)
  if (projector !== undefined && !chosen)
    throw new Error(`Projector ${projector} was not found in ${repoId}`)
  return chosen ? [model, chosen] : [model]
}

/**
 * Brings models from the public hub into a cache on this disk. There is one for the whole program, so
 * that no two downloads ever write into the same file.
 */
export function createHFCacheDownloader({ log }: { log: Pick<DesktopLogger, 'info'> }) {
  const downloads = new Map<string, Download>()

  /** Answers the folder of the model's snapshot. */
  async function downloadModel(request: HFDownloadRequest): Promise<string> {
    checkRequest(request)
    const { repoId, specificFile, revision } = parseModelRef(request.reference)
    const files = JSON.stringify([request.cacheFolder, revision, specificFile, request.projector, request.format])
    const report = request.onProgress && createProgressReporter(request.onProgress)
    const running = downloads.get(repoId)
    if (running && (running.files !== files || running.state === 'cancelled'))
      throw new Error(`Download already in progress for ${repoId}`)
    if (running) {
      if (report)
        running.listeners.add(report)
      return running.done
    }
    const download: Download = {
      files,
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
    downloads.set(repoId, download)
    download.done = run(download, request).finally(() => downloads.delete(repoId))
    return download.done
  }

  async function run(download: Download, request: HFDownloadRequest): Promise<string> {
    const { repoId, revision } = parseModelRef(request.reference)
    const repository = cachedRepository({ cacheFolder: request.cacheFolder, repoId, log })
    try {
      const { signal } = download.transfer
      const commit = await resolveCommit(repoId, revision, signal)
      download.report(preparing())
      const selected = selectFiles(await listRepository(repoId, commit, signal), request)
      if (selected.length === 0)
        throw new Error(`No downloadable files found in ${repoId}`)

      const isPresent = await Promise.all(selected.map(({ path }) => repository.hasEntry(commit, path)))
      const count = download.count = createProgressCount(selected, selected.filter((_, index) => isPresent[index]).map(({ path }) => path))
      for (const file of selected.filter((_, index) => !isPresent[index])) {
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
      if (download.state !== 'cancelled')
        throw whenFull(error) ?? error
      await takeBack(download, repository)
      download.report(cancelled())
      throw new DownloadCancelled()
    }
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
        // Resumed already, when the old transfer ends slowly.
        if (!transfer.signal.aborted || download.state === 'cancelled' || download.state === 'stopped')
          throw error
      }
    }
  }

  async function fetchFile({ download, repository, repoId, commit, file, count }: FileStep, signal: AbortSignal): Promise<void> {
    const entry = repository.entryPath(commit, file.path)
    const blob = repository.blobPath(file.blob)
    const partial = repository.partialPath(file.blob)
    if (!await pathExists(blob)) {
      download.created.add(partial)
      await mkdir(dirname(partial), { recursive: true })
      await fetchContent({ partial, file, count, download, request: offset => requestFile(repoId, commit, file.path, offset, signal), signal })
      await rename(partial, blob)
      download.created.add(blob)
    }
    download.created.add(entry)
    await repository.linkEntry(file.blob, entry)
  }

  async function fetchContent({ partial, file, count, download, request, signal }: ContentStep): Promise<void> {
    let offset = await stat(partial).then(({ size }) => size, () => 0)
    // More than there can be belongs to something else.
    if (file.size > 0 && offset > file.size)
      offset = 0
    if (file.size > 0 && offset === file.size)
      return download.report(count.goOnFrom(offset))
    if (offset > 0)
      log.info(`[hf-cache] resuming ${file.path} from byte ${offset}`)

    const response = await request(offset)
    // A server need not know parts, and may send another one than it was asked for.
    const isContinued = response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${offset}-`) === true
    if (!isContinued && response.status !== 200) {
      await response.body?.cancel()
      if (offset === 0)
        throw new Error(`Unexpected HTTP ${response.status} for ${file.path}`)
      await rm(partial, { force: true })
      return fetchContent({ partial, file, count, download, request, signal })
    }
    if (!response.body)
      throw new Error(`No response body for ${file.path}`)
    download.report(count.goOnFrom(isContinued ? offset : 0))
    const counting = new Transform({
      transform(chunk: Uint8Array, _, done) {
        const progress = count.arrive(chunk.length)
        if (download.state === 'running')
          download.report(progress)
        done(null, chunk)
      },
    })
    await pipeline(response.body, counting, createWriteStream(partial, { flags: isContinued ? 'a' : 'w' }), { signal })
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
      throw new Error('The program ends')
  }

  async function takeBack({ created }: Download, { folder }: CachedRepository): Promise<void> {
    await Promise.all([...created].map(path => rm(path, { force: true }).catch(() => log.info(`[hf-cache] failed to remove cancelled download file ${path}`))))
    await pruneEmptyDirectories(folder)
  }

  const find = (reference: string) => downloads.get(normalizeModelId(reference))

  return {
    downloadModel,
    /** Whether somebody is writing into the repository just now. */
    isDownloading: (reference: string) => find(reference) !== undefined,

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
      download.state = 'running'
      download.count?.addPause(Date.now() - download.pausedAt)
      download.transfer = new AbortController()
      download.report(atRest(download.last, 'downloading'))
      download.wake?.()
      return true
    },

    /** Also deletes what has arrived. */
    cancelDownload(reference: string): void {
      const download = find(reference)
      if (!download)
        return
      download.state = 'cancelled'
      download.transfer.abort()
      download.wake?.()
    },

    /** The program ends: what has arrived stays, and the next download of the same goes on from there. */
    stop(): void {
      for (const download of downloads.values()) {
        download.state = 'stopped'
        download.transfer.abort()
        download.wake?.()
      }
    },
  }
}

export type HFCacheDownloader = ReturnType<typeof createHFCacheDownloader>

interface FileStep { download: Download, repository: CachedRepository, repoId: string, commit: string, file: RepositoryFile, count: ProgressCount }
interface ContentStep { partial: string, file: RepositoryFile, count: ProgressCount, download: Download, request: (offset: number) => Promise<Response>, signal: AbortSignal }
