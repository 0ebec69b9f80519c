import type { DesktopLogger } from '../log/desktopLogger.ts'
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { outsideFetch } from '../outsideFetch.ts'

const MAX_REDIRECTS = 5
const REPORT_INTERVAL = 250

type ReportProgress = (percent: number) => void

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

/** Saves what an address serves. A transfer that breaks off leaves nothing at the destination. */
export function createDownloads({ log }: { log: Pick<DesktopLogger, 'info' | 'debug' | 'error'> }) {
  return async function downloadFile(url: string, destinationPath: string, onProgress?: ReportProgress, redirectCount = 0): Promise<void> {
    if (redirectCount > MAX_REDIRECTS)
      throw new Error('Too many redirects')
    log.info(`Downloading ${basename(destinationPath)} to ${dirname(destinationPath)}..`)
    const unfinishedPath = `${destinationPath}.${randomUUID()}.part`
    let location: string | undefined
    try {
      const response = await outsideFetch(url, { redirect: 'manual' })
      location = response.status >= 300 && response.status < 400 ? response.headers.get('location') ?? undefined : undefined
      if (!location) {
        if (!response.ok || !response.body)
          throw new Error(`Request failed with status ${response.status}`)
        await mkdir(dirname(destinationPath), { recursive: true })
        const report = onProgress && throttleProgress(onProgress)
        await save(Readable.fromWeb(response.body as never), unfinishedPath, Number(response.headers.get('content-length')), report)
        await rename(unfinishedPath, destinationPath)
        report?.(100)
        log.info(`Download complete: ${destinationPath}`)
        return
      }
      await response.body?.cancel()
    }
    catch (error) {
      await rm(unfinishedPath, { force: true })
      const message = (error as Error).message || 'Download failed'
      log.error(`Failed download ${url}: ${message}`)
      throw new Error(message, { cause: error })
    }
    log.debug(`Redirecting to ${location}`)
    await downloadFile(new URL(location, url).href, destinationPath, onProgress, redirectCount + 1)
  }
}

async function save(body: Readable, path: string, size: number, report?: ReportProgress): Promise<void> {
  let received = 0
  const count = new Transform({
    transform(chunk: Uint8Array, _, done) {
      received += chunk.length
      report?.(size > 0 ? received / size * 100 : 0)
      done(null, chunk)
    },
  })
  await pipeline(body, count, createWriteStream(path, { flags: 'wx' }))
}
