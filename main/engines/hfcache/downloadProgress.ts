import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'

const PROGRESS_EMIT_INTERVAL_MS = 250
/** When nothing comes for longer, the download has paused or the computer has slept: that says nothing about the speed. */
const LONGEST_GAP_MS = 5000

type Report = (progress: HFDownloadProgress) => void

const NOTHING_YET = {
  fileName: '',
  downloadedBytes: 0,
  totalBytes: null,
  percentage: null,
  speed: 0,
  currentFile: 0,
  totalFiles: 0,
  overallDownloadedBytes: 0,
  overallTotalBytes: null,
  overallPercentage: null,
  overallSpeed: null,
  etaSeconds: null,
  filesCompleted: 0,
}

export const preparing = (): HFDownloadProgress => ({ ...NOTHING_YET, percentage: 0, overallPercentage: 0, phase: 'preparing' })
export const cancelled = (): HFDownloadProgress => ({ ...NOTHING_YET, phase: 'cancelled' })

/** The same record while nothing moves. */
export function atRest(progress: HFDownloadProgress, phase: HFDownloadProgress['phase']): HFDownloadProgress {
  return {
    ...progress,
    phase,
    speed: 0,
    overallSpeed: null,
    etaSeconds: null,
  }
}

function wholePercent({ overallPercentage, percentage }: HFDownloadProgress): number | undefined {
  const value = overallPercentage ?? percentage
  return value !== null && Number.isFinite(value) ? Math.floor(Math.min(100, Math.max(0, value))) : undefined
}

/** Passes on each change of phase or whole percent, and else one record in 250 ms. */
export function createProgressReporter(report: Report, now: () => number = Date.now): Report {
  let last: { time: number, percent?: number, phase?: string } = { time: 0 }
  return (progress) => {
    const next = { time: now(), percent: wholePercent(progress), phase: progress.phase }
    const isNews = next.phase !== 'downloading' || next.percent === 100 || next.phase !== last.phase || next.percent !== last.percent
    if (!isNews && next.time - last.time < PROGRESS_EMIT_INTERVAL_MS)
      return
    last = next
    report(progress)
  }
}

/** Counts the bytes of all files of a download, also those that were there before. */
export function createProgressCount(files: { path: string, size: number }[], presentPaths: string[], now: () => number = () => performance.now()) {
  const sizes = new Map(files.map(({ path, size }) => [path, size]))
  const total = files.reduce((sum, { size }) => sum + size, 0)
  let lastTime = now()
  let runningMs = 0
  let received = presentPaths.reduce((sum, path) => sum + sizes.get(path)!, 0)
  /** The bytes of `received` that were not downloaded this time: they say nothing about the speed. */
  let hadBefore = received
  let completed = presentPaths.length
  let current = completed
  let file = { path: '', bytes: 0 }

  const counts = () => ({
    currentFile: current,
    totalFiles: files.length,
    overallDownloadedBytes: received,
    overallTotalBytes: total || null,
    filesCompleted: completed,
  })
  const share = (part: number, whole: number) => whole > 0 ? Math.min(100, part / whole * 100) : null

  function describe(): HFDownloadProgress {
    const size = sizes.get(file.path)!
    const gap = now() - lastTime
    lastTime += gap
    runningMs += gap < LONGEST_GAP_MS ? gap : 0
    const speed = runningMs > 0 ? Math.max(0, received - hadBefore) / runningMs * 1000 : null
    return {
      fileName: file.path,
      downloadedBytes: file.bytes,
      totalBytes: size || null,
      percentage: share(file.bytes, size),
      speed: speed ?? 0,
      ...counts(),
      overallPercentage: share(received, total),
      overallSpeed: speed,
      etaSeconds: speed && total ? Math.max(0, (total - received) / speed) : null,
      phase: 'downloading',
    }
  }

  return {
    beginFile(path: string) {
      current++
      file = { path, bytes: 0 }
    },
    /** So much of the file is here already: what came before a pause, or nothing if the server begins anew. */
    goOnFrom(bytes: number): HFDownloadProgress {
      const difference = bytes - file.bytes
      received += difference
      hadBefore += difference
      file.bytes = bytes
      return describe()
    },
    arrive(bytes: number): HFDownloadProgress {
      received += bytes
      file.bytes += bytes
      return describe()
    },
    completeFile: () => void completed++,
    finalizing: (): HFDownloadProgress => ({
      ...NOTHING_YET,
      ...counts(),
      totalBytes: total || null,
      percentage: 100,
      currentFile: files.length,
      filesCompleted: files.length,
      overallDownloadedBytes: total || received,
      overallPercentage: 100,
      etaSeconds: 0,
      phase: 'finalizing',
    }),
  }
}

export type ProgressCount = ReturnType<typeof createProgressCount>
