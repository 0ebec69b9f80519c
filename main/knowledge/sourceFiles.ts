/*
 * Reads source files for a page, whole or as chunks pushed to the caller. Requests for a file, its
 * facts or a stream pass through `findCopy` and `getInfo`, and `answer` turns their failures into
 * records. A stream has an entry in `streams` from its start until it ends, fails or is stopped.
 * Whoever removes that entry decides on the last message, so a stream does not report its end
 * twice.
 */
import type { Caller } from '#main/shell/channelRegistry.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { SourceErrorCode, SourceFailure, SourceFile, SourceFileInfo } from '#shared/channels/knowledgeSources.ts'
import { createReadStream } from 'node:fs'
import { access, constants, readFile, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { lookup } from 'mime-types'

/** A failure that the page gets as a record, not as a rejection. */
export class SourceError extends Error {
  readonly code: SourceErrorCode

  constructor(code: SourceErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/**
 * Takes the fields by name: `message` is not enumerable in an error, so a spread would lose it.
 */
export const failureOf = ({ code, message }: SourceError): SourceFailure => ({ error: code, message })

/**
 * Beginnings of types: "text/" covers "text/csv", while "image/svg+xml" matches none and counts as
 * binary.
 */
const TEXT_TYPES = ['text/', 'application/json', 'application/javascript', 'application/xml', 'application/x-yaml', 'application/x-sh']
const CHUNK_BYTES = { least: 16 * 1024, usual: 256 * 1024, most: 1024 * 1024 }

/** Refuses what is not an absolute path to something that can be read. */
export async function ensureReadable(
  path: unknown,
  messages = { relative: 'File path must be absolute', missing: 'File not found at the specified path', denied: 'Permission denied to read the file' },
): Promise<string> {
  if (typeof path !== 'string' || !isAbsolute(path))
    throw new SourceError('PATH_INVALID', messages.relative)
  // A directory passes this check as well and fails only when it is read, with EISDIR.
  await access(path, constants.R_OK).catch(({ code, message }: NodeJS.ErrnoException) => {
    if (code === 'ENOENT')
      throw new SourceError('FILE_NOT_FOUND', messages.missing)
    if (code === 'EACCES' || code === 'EPERM')
      throw new SourceError('ACCESS_DENIED', messages.denied)
    throw new SourceError('ACCESS_ERROR', message)
  })
  return path
}

async function getInfo(path: string): Promise<SourceFileInfo> {
  await ensureReadable(path)
  const mimeType = lookup(path) || 'application/octet-stream'
  // The file may vanish after the check above. Then its size is 0 and its time null, and the
  // failure shows when it is read.
  const { size, mtimeMs } = await stat(path).catch(() => ({ size: 0, mtimeMs: null }))
  return { mimeType, isBinary: !TEXT_TYPES.some(type => mimeType.startsWith(type)), size, mtimeMs }
}

function chunkSizeOf(wanted: unknown): number {
  // Missing, zero or unreadable sizes give 256 KiB; 1000 is raised to 16 KiB, and five million
  // lowered to 1 MiB.
  return Math.min(CHUNK_BYTES.most, Math.max(CHUNK_BYTES.least, Number(wanted) || CHUNK_BYTES.usual))
}

/** The files that stacks are composed from, whole or as a stream. */
export function createSourceFiles({ log, findCopy }: { log: ThreadLog, findCopy: (path: string) => Promise<string> }) {
  const streams = new Map<string, { caller: Caller, end: AbortController }>()

  async function answer<T>(work: () => Promise<T>): Promise<T | SourceFailure> {
    try {
      return await work()
    }
    catch (error) {
      if (error instanceof SourceError)
        return failureOf(error)
      // Expected refusals have returned by now, so the log holds only failures that nobody
      // foresaw.
      log.error('A source file could not be read:', error)
      const { code, message } = error as NodeJS.ErrnoException
      if (code === 'EISDIR')
        return { error: 'PATH_INVALID', message: 'Path points to a directory, not a file' }
      return code === 'EMFILE' ? { error: 'FILE_LOCKED', message: 'Too many open files' } : { error: 'UNKNOWN_ERROR', message }
    }
  }

  const fetchFile = (given: string) => answer<SourceFile>(async () => {
    const path = await findCopy(given)
    const { mimeType, isBinary } = await getInfo(path)
    // Sent as bytes, since the page knows old encodings.
    return { data: await readFile(path), mimeType, isBinary }
  })

  async function send(caller: Caller, streamId: string, path: string, options: { highWaterMark: number, signal: AbortSignal }): Promise<void> {
    try {
      for await (const chunk of createReadStream(path, options)) {
        caller.send('knowledgeStackV2:fileStreamChunk', { streamId, chunk })
        // The next chunk is not asked for until this resolves, so a slow page slows the reading
        // instead of letting chunks pile up.
        await caller.drained()
      }
      // For a stream that was stopped, `stopStream` has sent the end already.
      if (streams.delete(streamId))
        caller.send('knowledgeStackV2:fileStreamEnd', { streamId })
    }
    catch (error) {
      // The deletion has to come first, so that the entry also goes when the caller is gone. A
      // stopped stream lands here too, since its abort makes the loop throw, but `stopStream` has
      // removed the entry and nothing more is sent.
      if (!streams.delete(streamId) || caller.gone.aborted)
        return
      log.error('A source file could not be read to its end:', error)
      caller.send('knowledgeStackV2:fileStreamError', { streamId, message: (error as Error).message })
    }
  }

  const startStream = (caller: Caller, { filePath: given, chunkSize }: { filePath: string, chunkSize?: number }) => answer(async () => {
    const filePath = await findCopy(given)
    const { mimeType, isBinary, size } = await getInfo(filePath)
    const streamId = crypto.randomUUID()
    const end = new AbortController()
    // Entered before the reading begins, so that a stop arriving in between finds the stream. A
    // refused path has thrown earlier and leaves no entry.
    streams.set(streamId, { caller, end })
    // Begins after the answer, so that the page knows the stream's id first.
    setImmediate(() => void send(caller, streamId, filePath, { highWaterMark: chunkSizeOf(chunkSize), signal: AbortSignal.any([end.signal, caller.gone]) }))
    return { streamId, mimeType, isBinary, size }
  })

  function stopStream(streamId: string): { success: boolean } {
    const stream = streams.get(streamId)
    if (!stream)
      return { success: false }
    // Removed before the abort, by which `send` can tell a stop from a failure.
    streams.delete(streamId)
    stream.end.abort()
    stream.caller.send('knowledgeStackV2:fileStreamEnd', { streamId, aborted: true })
    return { success: true }
  }

  return {
    fetchFile,
    fetchFileInfo: (path: string) => answer(async () => getInfo(await findCopy(path))),
    startStream,
    stopStream,
    // Each page still gets an end marked as aborted for its running streams.
    stop: () => [...streams.keys()].forEach(stopStream),
  }
}
