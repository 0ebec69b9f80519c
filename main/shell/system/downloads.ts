import type { ThreadLog } from '#main/threads/threadService.ts'
import { mkdir, open, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isSilenceError, outsideRequest } from '../outsideFetch.ts'
import { sha256OfFile, sha512OfFile } from './fileDigest.ts'
import { renamePatiently, whenFull } from './files.ts'

const MAX_REDIRECTS = 5
const REPORT_INTERVAL = 250

/** A dead connection must not hold up for long those who wait for the file. */
export const DOWNLOAD_LIMITS = { headersTimeout: 60_000, bodyTimeout: 60_000 }

type ReportProgress = (percent: number) => void

export interface DownloadOptions {
  onProgress?: ReportProgress
  signal?: AbortSignal
  /** Keeps what has arrived when the transfer breaks off or is stopped, and goes on from there the next time. */
  isResumable?: boolean
  /** The digest that the whole file must have, as hexadecimal text. Anything else is deleted and fails. */
  sha256?: string
  /** The same as `sha256`, for sources that name this digest. */
  sha512?: string
  /** In bytes, where it is known beforehand: a transfer that exceeds it is stopped. */
  size?: number
}

interface TransferOptions { size?: number, report?: ReportProgress, signal?: AbortSignal, digest?: string, digestOf: typeof sha256OfFile }

/** Passes on each change of the whole percent, and between two such changes one report in 250 ms. */
export function throttleProgress(report: ReportProgress, now: () => number = Date.now): ReportProgress {
  let lastShown: number | undefined
  let lastTime = 0
  return (percent) => {
    const clamped = Math.min(100, Math.max(0, Number.isFinite(percent) ? percent : 0))
    const shown = Math.trunc(clamped)
    if (shown === lastShown && now() - lastTime < REPORT_INTERVAL)
      return
    lastShown = shown
    lastTime = now()
    report(clamped)
  }
}

const UNREACHABLE = /^(?:UND_ERR_CONNECT_TIMEOUT|ECONNREFUSED|ENOTFOUND|EAI_|EHOST|ENET|EADDRNOT)/
const NETWORK_TRIES = 30
const NETWORK_PAUSE_MS = 2000

/** Some networks cut every long transfer. It goes on by itself as long as each try brings more of the file. A machine that wakes up finds its network only after a moment. */
export async function goOnAfterCuts<T>(
  transfer: () => Promise<T>,
  { sizeOfPart, signal, onSilence }: { sizeOfPart: () => Promise<number>, signal?: AbortSignal, onSilence?: () => void },
): Promise<T> {
  let triesLeft = 0
  while (true) {
    const before = await sizeOfPart()
    try {
      return await transfer()
    }
    catch (error) {
      if (signal?.aborted || whenFull(error))
        throw error
      if (await sizeOfPart() > before) {
        triesLeft = NETWORK_TRIES
        continue
      }
      if (triesLeft-- <= 0 || !UNREACHABLE.test((error as NodeJS.ErrnoException).code ?? ''))
        throw error
      await sleep(NETWORK_PAUSE_MS, undefined, { signal })
      onSilence?.()
    }
  }
}

/** The address without what may be a key: downloads are often signed. */
function describeAddress(address: string): string {
  const { origin = '', pathname = '' } = URL.parse(address) ?? {}
  return origin + pathname
}

/** Saves what an address serves, byte for byte. The destination only ever holds a whole file. */
export function createDownloads({ log, limits = DOWNLOAD_LIMITS }: { log: ThreadLog, limits?: typeof DOWNLOAD_LIMITS }) {
  const running = new Set<string>()

  async function downloadFile(url: string, destinationPath: string, options: DownloadOptions = {}): Promise<void> {
    if (running.has(destinationPath))
      throw new Error(`${basename(destinationPath)} is being downloaded already`)
    running.add(destinationPath)
    const digest = (options.sha512 ?? options.sha256)?.toLowerCase()
    const unfinished = unfinishedFile(destinationPath, digest)
    log.info(`Downloading ${basename(destinationPath)} to ${dirname(destinationPath)}..`)
    try {
      await mkdir(dirname(destinationPath), { recursive: true })
      if (!options.isResumable)
        await unfinished.remove()
      const report = options.onProgress && throttleProgress(options.onProgress)
      await transferWhole(url, unfinished, {
        report,
        size: options.size,
        signal: options.signal,
        digest,
        digestOf: options.sha512 ? sha512OfFile : sha256OfFile,
      })
      await renamePatiently(unfinished.path, destinationPath)
      await unfinished.remove()
      report?.(100)
      log.info(`Download complete: ${destinationPath}`)
    }
    catch (error) {
      if (!options.isResumable)
        await unfinished.remove()
      const message = isSilenceError(error) ? 'The server has sent nothing for a minute' : (whenFull(error) ?? error as Error).message || 'Download failed'
      log.error(`Failed download ${describeAddress(url)}: ${message}`)
      throw options.signal?.aborted ? error : new Error(message, { cause: error })
    }
    finally {
      running.delete(destinationPath)
    }
  }

  async function transferWhole(url: string, unfinished: UnfinishedFile, options: TransferOptions): Promise<void> {
    const { digest, digestOf, signal } = options
    const sizeOfPart = async () => (await unfinished.read())?.size ?? 0
    for (const isLast of [false, true]) {
      const isContinued = await goOnAfterCuts(() => transfer(url, unfinished, options), { sizeOfPart, signal })
      if (!digest || await digestOf(unfinished.path, { log, signal }) === digest)
        return
      await unfinished.remove()
      // A download that continued an earlier part is tried once more: that part may have been the damaged one.
      if (isLast || !isContinued)
        throw new Error('The file is damaged or has been changed: its checksum is another one')
    }
  }

  /** Answers whether the transfer has continued an earlier part. */
  async function transfer(url: string, unfinished: UnfinishedFile, options: TransferOptions): Promise<boolean> {
    const { report, signal, digest, size: knownSize } = options
    const earlier = await unfinished.read()
    let address = url
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const { statusCode, headers, body } = await outsideRequest(address, {
        ...limits,
        signal,
        headers: { 'accept-encoding': 'identity', ...earlier && { range: `bytes=${earlier.size}-` }, ...earlier && !digest && { 'if-range': earlier.version } },
      })
      const header = (name: string) => [headers[name]].flat()[0]
      const location = statusCode >= 300 && statusCode < 400 && header('location')
      if (location) {
        await body.dump()
        address = new URL(location, address).href
        log.debug(`Redirecting to ${describeAddress(address)}`)
        continue
      }
      const isContinued = earlier !== undefined && statusCode === 206
      if (!isContinued && statusCode !== 200) {
        await body.dump()
        // The earlier part is the whole file already, or no longer fits the server's file. The digest tells.
        if (statusCode === 416 && earlier && digest)
          return true
        if (statusCode === 416 && earlier) {
          await unfinished.remove()
          return transfer(url, unfinished, options)
        }
        throw new Error(`Request failed with status ${statusCode}`)
      }
      let received = isContinued ? earlier.size : 0
      if (!isContinued)
        await unfinished.begin(header('etag') ?? header('last-modified'))
      const size = knownSize ?? received + Number(header('content-length'))
      await using file = await open(unfinished.path, isContinued ? 'a' : 'w')
      // Each piece is written as it arrives, so that a cut loses none.
      for await (const piece of body as AsyncIterable<Uint8Array>) {
        await file.writeFile(piece)
        received += piece.length
        report?.(size > 0 ? received / size * 100 : 0)
        // A file that is too long cannot have the right digest.
        if (knownSize && received > knownSize)
          break
      }
      return isContinued
    }
    throw new Error('Too many redirects')
  }

  return downloadFile
}

type UnfinishedFile = ReturnType<typeof unfinishedFile>

/** What has arrived lies beside the destination, with a note of the version that it belongs to: the file's digest, or else the server's word for it. */
function unfinishedFile(destinationPath: string, digest?: string) {
  const path = `${destinationPath}.part`
  const versionPath = `${path}-version`
  return {
    path,
    async read(): Promise<{ size: number, version: string } | undefined> {
      const [size, version] = await Promise.all([stat(path).then(found => found.size, () => 0), readFile(versionPath, 'utf8').catch(() => '')])
      return size > 0 && version && (!digest || version === digest) ? { size, version } : undefined
    },
    /** Without a version nobody could tell whether the rest of the file still belongs to this part. A weak version says too little. */
    async begin(serverVersion: string | undefined) {
      const version = digest ?? serverVersion
      await rm(versionPath, { force: true })
      await writeFile(path, '')
      if (version && !version.startsWith('W/'))
        await writeFile(versionPath, version)
    },
    async remove() {
      await Promise.all([path, versionPath].map(file => rm(file, { force: true })))
    },
  }
}
