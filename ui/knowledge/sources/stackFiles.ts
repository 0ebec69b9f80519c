/*
 * Reads the source files of knowledge stacks through the desktop process, whole or in pieces, and
 * keeps copies of them in the stacks' own storage. The reading functions take a SourceOfFile and
 * throw a translated error when the answer is a failure record, while the functions for copies
 * hand back a Result. Streamed pieces arrive as events beside the request, so listening has to
 * start before the stream is asked for. Text streaming is built on byte streaming and adds the
 * decoding.
 */
import type { EventChannel, Events } from '#shared/channels/channels.ts'
import type { SourceFailure } from '#shared/channels/knowledgeSources.ts'
import type { KnowledgeStackFile } from '#ui/data/schema/knowledgeRecords.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'

const STREAM_CHUNK_SIZE = 256 * 1024

/**
 * Everything under text/ passes except what goes on with rtf. The application types must match to
 * their end: "text/plain; charset=utf-8" passes, "application/json; charset=utf-8" does not.
 */
const TEXT_TYPES = /^(?:text\/(?!rtf)|application\/(?:json|xml|yaml|javascript|x-httpd-php)$|video\/youtube$)/i
const TEXT_EXTENSIONS = new Set(
  'txt md html htm xml css csv js jsx ts tsx json yaml yml py java c cpp h hpp cs php rb go rs kt swift sh bash sql ini conf config env dockerfile log vue svelte astro toml lock gitignore'
    .split(' '),
)

/** A text as it stands: its chunks can be joined to the whole again. */
export function isFileStitchable(name?: string | null, mimeType?: string | null): boolean {
  // One of the two signs is enough, so "notes.md" passes even with an unknown MIME type. A name
  // without a dot is its own extension: "Dockerfile" gives "dockerfile", and ".gitignore" gives
  // "gitignore".
  return (!!mimeType && TEXT_TYPES.test(mimeType)) || (!!name && TEXT_EXTENSIONS.has(name.toLowerCase().split('.').at(-1)!))
}

/** The cached copy of a static file, else the source itself. */
export function resolveFileSourcePath({ id, name, path, storagePath, loadMode = 'dynamic' }: KnowledgeStackFile) {
  // A file without a load mode counts as dynamic. A dynamic file is read from its source even if
  // it has a storagePath.
  if (loadMode !== 'static')
    return { path, loadMode }
  if (storagePath)
    return { path: storagePath, loadMode }
  if (!path)
    throw new Error(`Static mode requires cached file for: ${name}`)
  // The mode stays static in the answer, though the path is that of the source. A later error
  // therefore still speaks of static mode.
  logWarn('[ks2] static cache missing, falling back to source path', { fileId: id, name })
  return { path, loadMode }
}

export interface SourceOfFile { path: string, loadMode: string, name: string }

/** Answers how to stop listening. */
export function listen<C extends EventChannel>(channel: C, hear: (payload: Events[C]) => unknown): () => void {
  // Kept in a constant because on and off must be given the same function object; a second arrow
  // function would not match the first.
  const listener = (_: unknown, payload: Events[C]) => void hear(payload)
  const desktop = requireDesktopApi()
  desktop.on(channel, listener)
  return () => desktop.off(channel, listener)
}

function desktopFor(name: string) {
  if (!isRunningAsApp)
    throw new Error(`File access requires desktop app for: ${name}`)
  return requireDesktopApi()
}

/** What most often goes wrong, in the user's language; the rest is told as the desktop process puts it. */
const SOURCE_ERRORS: Partial<Record<SourceFailure['error'], string>> = {
  FILE_NOT_FOUND: 'knowledgeStack.sourceErrors.notFound',
  ACCESS_DENIED: 'knowledgeStack.sourceErrors.accessDenied',
}

/** What the desktop process could not do, it answers as a record. */
function answered<T extends object>(answer: T | SourceFailure, { path, loadMode }: SourceOfFile, what: string): T {
  // An answer whose error field is there but empty counts as a success, too.
  if (!('error' in answer) || !answer.error)
    return answer as T
  const { error, message } = answer as SourceFailure
  logWarn(`${loadMode} mode ${what} failed for ${path}: ${error} - ${message}`)
  // FILE_NOT_FOUND and ACCESS_DENIED get a translated text. Any other code shows the message of
  // the desktop process, or the bare code if that message is empty.
  const reason = SOURCE_ERRORS[error] ? t(SOURCE_ERRORS[error]) : message || error
  throw new Error(t('knowledgeStack.sourceErrors.failed', { mode: t(`knowledgeStack.sourceErrors.modes.${loadMode}`), reason }))
}

export async function fetchStackFile(source: SourceOfFile) {
  return answered(await desktopFor(source.name).sendAndReceive('knowledgeStackV2:fetchFile', source.path), source, 'file')
}
export async function fetchStackFileInfo(source: SourceOfFile) {
  return answered(await desktopFor(source.name).sendAndReceive('knowledgeStackV2:fetchFileInfo', source.path), source, 'file info')
}

/** A large file in pieces. Ends the reading in the desktop process when nobody wants the rest. */
export async function* streamStackFile(source: SourceOfFile, signal?: AbortSignal): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  // In a generator nothing runs before the first piece is asked for. The error for a missing
  // desktop app therefore comes at the first read, not at the call.
  const desktop = desktopFor(source.name)
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let isFinished = false
  let failure: Error | undefined
  let wake = Promise.withResolvers<void>()
  // Wakes the loop below once and lays out a new promise for the next wait, since a resolved
  // promise cannot be used to wait again.
  const notice = () => {
    wake.resolve()
    wake = Promise.withResolvers<void>()
  }
  // The first pieces may arrive before the answer that names the stream.
  const early: Events['knowledgeStackV2:fileStreamChunk'][] = []
  let streamId: string | undefined
  const stops = [
    listen('knowledgeStackV2:fileStreamChunk', (event) => {
      // No notice is needed here: the reading loop only begins after the stream has its name and
      // the early pieces are taken over.
      if (!streamId)
        return void early.push(event)
      // The channel carries the pieces of all streams, so those of other readers are passed over.
      if (event.streamId === streamId)
        pieces.push(event.chunk)
      notice()
    }),
    listen('knowledgeStackV2:fileStreamEnd', (event) => {
      isFinished ||= event.streamId === streamId
      notice()
    }),
    listen('knowledgeStackV2:fileStreamError', (event) => {
      if (event.streamId === streamId)
        failure = new Error(event.message || 'File stream failed')
      notice()
    }),
  ]
  signal?.addEventListener('abort', notice)
  try {
    const stream = await desktop.sendAndReceive('knowledgeStackV2:fetchFileStream', { filePath: source.path, chunkSize: STREAM_CHUNK_SIZE })
    streamId = answered(stream, source, 'file stream').streamId
    // Nothing is awaited between naming the stream and this line, so no new piece can get in ahead
    // of the early ones and their order holds.
    pieces.push(...early.filter(event => event.streamId === streamId).map(({ chunk }) => chunk))
    // An abort ends the reading quietly, without an error, and drops the pieces not yet handed
    // out.
    while (!signal?.aborted) {
      const next = wake.promise
      // Pieces go out before a failure or the end is looked at, so what arrived before an error
      // still reaches the reader. No event can slip in between these checks and the wait, as they
      // run without a pause.
      if (pieces.length)
        yield pieces.shift()!
      else if (failure)
        throw failure
      else if (isFinished)
        break
      else
        await next
    }
  }
  finally {
    // Also reached when the reader breaks out of its loop early, so that no listener stays behind.
    stops.forEach(stop => stop())
    signal?.removeEventListener('abort', notice)
    // Only a stream that was named and has neither ended nor failed is still running over there
    // and has to be told to stop.
    if (streamId && !isFinished && !failure)
      void desktop.sendAndReceive('knowledgeStackV2:fetchFileStreamAbort', streamId)
  }
}

/** A large text in decoded pieces. */
export async function* streamStackText(source: SourceOfFile, signal?: AbortSignal): AsyncGenerator<string> {
  const { decoderFor } = await import('#shared/web/encodingOf.ts')
  let decoder: ReturnType<typeof decoderFor> | undefined
  for await (const chunk of streamStackFile(source, signal)) {
    // The first piece with more than plain letters tells the encoding. Some encodings begin with an escape, or fill up with zeros.
    if (!decoder && chunk.some(byte => byte > 0x7F || byte === 0x1B || byte === 0))
      decoder = decoderFor(chunk)
    // Without a decoder so far, the piece holds only bytes up to 0x7F, each a whole letter, so a
    // fresh decoder per piece cuts nothing in two. Later, stream: true holds back the first bytes
    // of a split letter until the next piece brings the rest.
    yield decoder ? decoder.decode(chunk, { stream: true }) : new TextDecoder().decode(chunk)
  }
  // Empties the decoder: bytes of a letter that was never completed are still held in it.
  const rest = decoder?.decode()
  if (rest && !signal?.aborted)
    yield rest
}

interface CachedCopy { knowledgeStackId: string, workspaceSlug: string, fileId: string, fileName: string }

/** A copy of a source in the stack's own files, so that the stack does not depend on it. */
export function cacheKnowledgeStackFile(copy: CachedCopy & { sourcePath: string }, onProgress?: (percent: number) => void): Promise<Result<string>> {
  return Result.from(async () => {
    if (!isRunningAsApp)
      throw new Error('Desktop app is required for file caching')
    const desktop = requireDesktopApi()
    // The progress of all copies comes over one channel; this id picks out the events of this
    // copy.
    const requestId = crypto.randomUUID()
    const stop = listen('knowledgeStackV2:cacheFileProgress', event => event.requestId === requestId && onProgress?.(event.progress))
    try {
      const answer = await desktop.sendAndReceive('knowledgeStackV2:cacheFile', { ...copy, requestId })
      if (answer.error)
        throw new Error(answer.message || 'Failed to cache file')
      return answer.storagePath
    }
    finally {
      stop()
    }
  })
}

/**
 * Here the caller hands over the content itself, where cacheKnowledgeStackFile names a source path
 * to copy from. There is no progress to hear.
 */
export function writeCachedKnowledgeStackFile(copy: CachedCopy & { content: string }): Promise<Result<string>> {
  return Result.from(async () => {
    if (!isRunningAsApp)
      throw new Error('Desktop app is required for file caching')
    const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:writeCachedFile', copy)
    if (answer.error)
      throw new Error(answer.message || 'Failed to write cached file')
    return answer.storagePath
  })
}

export function deleteCachedKnowledgeStackFile(storagePath: string): Promise<Result<void>> {
  return Result.from(async () => {
    if (!isRunningAsApp)
      throw new Error('Desktop app is required for file deletion')
    const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:deleteCachedFile', { storagePath })
    if (answer.error)
      throw new Error(answer.message || 'Failed to delete cached file')
  })
}

/** Deletes all files of a stack that is gone, also those that nothing names any more. */
export function forgetStackFiles(stack: { workspaceSlug: string, knowledgeStackId: string }): Promise<Result<void>> {
  return Result.from(async () => {
    const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:forgetStack', stack)
    if (answer.error)
      throw new Error(answer.message)
  })
}
