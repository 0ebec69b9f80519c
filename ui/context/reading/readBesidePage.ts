import type { FileReadingReport, FileReadingRequest } from '#workers/fileReadingWorker.ts'
import type { ConvertedAttachmentFile } from './convertFile.ts'
import type { ReadingOptions, TextPiece } from './documentReader.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** A file without progress for so long blocks its worker. */
const MAX_SILENCE_MS = 120_000
/** For each of the two ways of reading. */
const MAX_WORKERS = 2
/** An idle worker is kept so long for the next file. */
const IDLE_MS = 60_000

const idle: Worker[] = []

/** How many files are being read, and those that wait for a place. */
interface Places { running: number, waiting: (() => void)[] }

const createPlaces = (): Places => ({ running: 0, waiting: [] })
/** A knowledge stack takes a file in pieces, and may wait for a model after each piece. Files that are read as a whole do not wait for that. */
const [placesForPieces, placesForWhole] = [createPlaces(), createPlaces()]

const openWorker = () => new Worker(new URL('../../../workers/fileReadingWorker.ts', import.meta.url), { type: 'module' })

/** The next file that waits gets the place. */
function leavePlace(places: Places): void {
  const next = places.waiting.shift()
  next ? next() : places.running--
}

async function takeWorker(places: Places, signal?: AbortSignal): Promise<Worker> {
  if (places.running < MAX_WORKERS)
    places.running++
  else
    await new Promise<void>(resolve => places.waiting.push(resolve))
  if (signal?.aborted) {
    leavePlace(places)
    throw signal.reason
  }
  return idle.pop() ?? openWorker()
}

/** A worker that was stopped in the middle of a file is not used again. */
function giveBack(places: Places, worker: Worker, isUsable: boolean): void {
  if (isUsable) {
    idle.push(worker)
    setTimeout(() => {
      const index = idle.indexOf(worker)
      if (index >= 0)
        idle.splice(index, 1)[0]!.terminate()
    }, IDLE_MS)
  }
  else {
    worker.terminate()
  }
  leavePlace(places)
}

async function* askReader(request: FileReadingRequest, signal?: AbortSignal): AsyncGenerator<Exclude<FileReadingReport, { error: string }>> {
  const places = request.inPieces ? placesForPieces : placesForWhole
  const worker = await takeWorker(places, signal)
  const reports: FileReadingReport[] = []
  let wake = Promise.withResolvers<void>()
  const end = new AbortController()
  const listen = { signal: end.signal }
  worker.addEventListener('message', ({ data }: MessageEvent<{ fileReadingReport?: FileReadingReport }>) => {
    if (!data.fileReadingReport)
      return
    reports.push(data.fileReadingReport)
    wake.resolve()
  }, listen)
  worker.addEventListener('error', event => wake.reject(new Error(event.message || 'The file reader did not start')), listen)
  signal?.addEventListener('abort', () => wake.reject(signal.reason), listen)
  let hasEnded = false
  try {
    worker.postMessage(request)
    while (!hasEnded) {
      const timer = setTimeout(() => wake.reject(new UnreadableFile('tooSlow')), MAX_SILENCE_MS)
      await wake.promise.finally(() => clearTimeout(timer))
      wake = Promise.withResolvers()
      // The next failure may come before anything awaits it.
      wake.promise.catch(() => {})
      for (const report of reports.splice(0)) {
        hasEnded = !('progress' in report) && !('piece' in report)
        if ('error' in report)
          throw report.reason ? new UnreadableFile(report.reason) : new Error(report.error)
        yield report
      }
      signal?.throwIfAborted()
    }
  }
  finally {
    end.abort()
    giveBack(places, worker, hasEnded)
  }
}

/** Converts a file in a worker, so that the page stays free; aborting ends the work at once. */
export async function convertBesidePage(file: File, { signal, onProgress, ...options }: ReadingOptions = {}): Promise<ConvertedAttachmentFile> {
  let converted: ConvertedAttachmentFile | undefined
  for await (const report of askReader({ file, options }, signal)) {
    if ('progress' in report)
      onProgress?.(report.progress)
    else if ('converted' in report)
      converted = report.converted
  }
  return converted!
}

/** The text of a file piece by piece; the worker stops when nobody wants more. */
export async function* streamBesidePage(file: File, { signal, onProgress: _, ...options }: ReadingOptions = {}): AsyncGenerator<TextPiece> {
  for await (const report of askReader({ file, options, inPieces: true }, signal)) {
    if ('piece' in report)
      yield report.piece
  }
}
