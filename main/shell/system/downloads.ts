import type { DesktopLogger } from '../log/desktopLogger.ts'
import { createWriteStream } from 'node:fs'
import { mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { outsideRequest } from '../outsideFetch.ts'

const MAX_REDIRECTS = 5
const REPORT_INTERVAL = 250

type ReportProgress = (percent: number) => void

export interface DownloadOptions {
  onProgress?: ReportProgress
  signal?: AbortSignal
  /** Keeps what has arrived when the transfer breaks off or is stopped, and goes on from there the next time. */
  isResumable?: boolean
}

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

/** The address without what may be a key: downloads are often signed. */
function describeAddress(address: string): string {
  const { origin = '', pathname = '' } = URL.parse(address) ?? {}
  return origin + pathname
}

/** Saves what an address serves, byte for byte. The destination only ever holds a whole file. */
export function createDownloads({ log }: { log: Pick<DesktopLogger, 'info' | 'debug' | 'error'> }) {
  const running = new Set<string>()

  async function downloadFile(url: string, destinationPath: string, options: DownloadOptions = {}): Promise<void> {
    if (running.has(destinationPath))
      throw new Error(`${basename(destinationPath)} is being downloaded already`)
    running.add(destinationPath)
    const unfinished = unfinishedFile(destinationPath)
    log.info(`Downloading ${basename(destinationPath)} to ${dirname(destinationPath)}..`)
    try {
      await mkdir(dirname(destinationPath), { recursive: true })
      if (!options.isResumable)
        await unfinished.remove()
      const report = options.onProgress && throttleProgress(options.onProgress)
      await transfer(url, unfinished, { report, signal: options.signal })
      await rename(unfinished.path, destinationPath)
      await unfinished.remove()
      report?.(100)
      log.info(`Download complete: ${destinationPath}`)
    }
    catch (error) {
      if (!options.isResumable)
        await unfinished.remove()
      const message = (error as Error).message || 'Download failed'
      log.error(`Failed download ${describeAddress(url)}: ${message}`)
      throw options.signal?.aborted ? error : new Error(message, { cause: error })
    }
    finally {
      running.delete(destinationPath)
    }
  }

  async function transfer(url: string, unfinished: UnfinishedFile, { report, signal }: { report?: ReportProgress, signal?: AbortSignal }): Promise<void> {
    const earlier = await unfinished.read()
    let address = url
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const { statusCode, headers, body } = await outsideRequest(address, {
        signal,
        headers: { 'accept-encoding': 'identity', ...earlier && { 'range': `bytes=${earlier.size}-`, 'if-range': earlier.version } },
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
        // All of the file is there already, or what is there does not fit it any more.
        if (statusCode === 416 && earlier) {
          await unfinished.remove()
          return transfer(url, unfinished, { report, signal })
        }
        throw new Error(`Request failed with status ${statusCode}`)
      }
      let received = isContinued ? earlier.size : 0
      if (!isContinued)
        await unfinished.begin(header('etag') ?? header('last-modified'))
      const size = received + Number(header('content-length'))
      const count = new Transform({
        transform(chunk: Uint8Array, _, done) {
          received += chunk.length
          report?.(size > 0 ? received / size * 100 : 0)
          done(null, chunk)
        },
      })
      return pipeline(body, count, createWriteStream(unfinished.path, { flags: isContinued ? 'a' : 'w' }), { signal })
    }
    throw new Error('Too many redirects')
  }

  return downloadFile
}

type UnfinishedFile = ReturnType<typeof unfinishedFile>

/** What has arrived lies beside the destination, with a note of the version that it belongs to. */
function unfinishedFile(destinationPath: string) {
  const path = `${destinationPath}.part`
  const versionPath = `${path}-version`
  return {
    path,
    async read(): Promise<{ size: number, version: string } | undefined> {
      const [size, version] = await Promise.all([stat(path).then(found => found.size, () => 0), readFile(versionPath, 'utf8').catch(() => '')])
      return size > 0 && version ? { size, version } : undefined
    },
    /** Without a version nobody could tell whether the rest still belongs to it. A weak one says too little. */
    async begin(version: string | undefined) {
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
