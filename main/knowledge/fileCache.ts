/*
 * Keeps files of knowledge stacks below the program's data folder and answers requests to copy,
 * write, read and delete them. Every handler runs inside `answer`, which checks the ids it is
 * given before the work starts and turns failures into values, so a caller looks at the result
 * instead of catching. Whatever is written goes through `replaceFile`, which lends the writer a
 * temporary path and renames it when the writer is done. Deleting a cached file first asks
 * `copies` whether its stack is shared.
 */
import type { Caller } from '#main/shell/channelRegistry.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { KnowledgeSourceRequests, SourceErrorCode, SourceFailure } from '#shared/channels/knowledgeSources.ts'
import type { createCopiesOfWorkspaces } from './copiesOfWorkspaces.ts'
import { copyFile, mkdir, open, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'
import { isPlainName, knowledgeFolders } from './knowledgeFolders.ts'
import { ensureReadable, failureOf, SourceError } from './sourceFiles.ts'

/**
 * Finds a request's type by the short name of its channel: `Request<'cacheFile'>` is the first
 * parameter of `knowledgeStackV2:cacheFile`. A name without a channel gives `never`.
 */
type Request<Name extends string> = `knowledgeStackV2:${Name}` extends infer Channel extends keyof KnowledgeSourceRequests
  ? Parameters<KnowledgeSourceRequests[Channel]>[0]
  : never

/**
 * The most that one read takes, and so also the largest step between two reports of progress.
 */
const COPY_BYTES = 1024 * 1024
const done = { success: true } as const

/**
 * For use in `.catch`: names the side of a copy that failed. `answer` keeps such a code, while a
 * plain error gets the general code of its handler.
 */
function failWith(code: SourceErrorCode) {
  return (error: Error) => {
    throw new SourceError(code, error.message)
  }
}

/** Writes beside the target first, so that a killed process or a full disk leaves the earlier file whole. */
async function replaceFile(path: string, write: (unfinished: string) => Promise<unknown>): Promise<void> {
  // In the target's own folder, so that the rename stays on one file system. The random name keeps
  // two writes to the same target apart.
  const unfinished = join(dirname(path), `${crypto.randomUUID()}.part`)
  await mkdir(dirname(path), { recursive: true })
  try {
    await write(unfinished)
    await renamePatiently(unfinished, path)
  }
  catch (error) {
    // A failure to tidy up is swallowed, so that the caller learns of the first error.
    await rm(unfinished, { force: true }).catch(() => {})
    throw error
  }
}

/** In bytes; systems allow no more. */
const LONGEST_NAME = 255
/**
 * A longer ending counts as part of the name and may be cut. This also lets the loop below end: so
 * short an ending fits into the limit by itself.
 */
const MOST_OF_ENDING = 20

/** The ending stays: it tells how the file is read. */
function fitName(name: string): string {
  const ending = extname(name).length <= MOST_OF_ENDING ? extname(name) : ''
  // Split by code points, so that no emoji is cut in half. Of 300 times `a` with `.pdf`, 251
  // letters stay, which makes 255 bytes; of 300 times `é`, at two bytes each, 125 stay.
  const letters = [...name.slice(0, name.length - ending.length)]
  while (Buffer.byteLength(letters.join('') + ending) > LONGEST_NAME)
    letters.pop()
  return letters.join('') + ending
}

async function copyWithProgress(source: string, target: string, report: (copied: number, total: number) => void): Promise<void> {
  const reader = await open(source)
  try {
    // Serves the reports only: the copy goes on until a read brings nothing.
    const total = (await reader.stat()).size
    const writer = await open(target, 'w').catch(failWith('CACHE_WRITE_FAILED'))
    try {
      const buffer = new Uint8Array(COPY_BYTES)
      let copied = 0
      for (;;) {
        const { bytesRead } = await reader.read(buffer, 0, buffer.length, null).catch(failWith('CACHE_READ_FAILED'))
        if (bytesRead === 0)
          break
        // On an open handle, `writeFile` continues where the last write ended and writes the whole
        // piece, where a single `write` may take only part of it.
        await writer.writeFile(buffer.subarray(0, bytesRead)).catch(failWith('CACHE_WRITE_FAILED'))
        copied += bytesRead
        report(copied, total)
      }
      // An empty file never gets past the first read, so this is its only report.
      report(total, total)
    }
    finally {
      await writer.close()
    }
  }
  finally {
    await reader.close()
  }
}

interface FileCacheOptions {
  userDataPath: string
  log: ThreadLog
  findCopy: (path: string) => Promise<string>
  copies: Pick<ReturnType<typeof createCopiesOfWorkspaces>, 'isShared' | 'forgetStack'>
}

/** Copies of source files, texts got from elsewhere, and what the page notes about composed folders. */
export function createFileCache({ userDataPath, log, findCopy, copies }: FileCacheOptions) {
  const folders = knowledgeFolders(userDataPath)

  /** Any failure that has no code of its own gets this one. */
  async function answer<T extends object>(
    code: SourceErrorCode,
    names: string[],
    work: () => Promise<T | void>,
  ): Promise<{ success: true } & T | SourceFailure> {
    try {
      // The ids become parts of paths, so they are checked before `work` joins them. An empty list
      // passes, and the handler has to check its path itself, as `deleteCachedFile` does.
      if (!names.every(isPlainName))
        throw new SourceError('PATH_INVALID', 'An id is not a plain name')
      // Work that returns nothing adds no fields, and the answer is the bare success.
      return { ...done, ...await work() as T }
    }
    catch (error) {
      if (error instanceof SourceError)
        return failureOf(error)
      log.error('A stack\'s own file could not be handled:', error)
      return { error: code, message: (error as Error).message }
    }
  }

  // The same ids and name lead to the same path, so a second write replaces the first. The id
  // stands in front because long names are shortened from the back.
  const cachedPath = ({ workspaceSlug, knowledgeStackId, fileId }: Omit<Request<'writeCachedFile'>, 'fileName' | 'content'>, fileName: string) =>
    join(folders.filesOf(workspaceSlug, knowledgeStackId), fitName(`${fileId}_${fileName}`))
  /** Titles of pages hold signs that Windows allows in no name. */
  const safeName = (fileName: string) => fileName.replace(/[/\\:*?"<>|]/g, '_')
  const idsOf = ({ workspaceSlug, knowledgeStackId, fileId }: { workspaceSlug: string, knowledgeStackId: string, fileId: string }) => [
    workspaceSlug,
    knowledgeStackId,
    fileId,
  ]
  const folderIds = ({ workspaceSlug, knowledgeStackId, folderId }: Request<'readFolderManifest'>) => [workspaceSlug, knowledgeStackId, folderId]
  const manifestPath = ({ workspaceSlug, knowledgeStackId, folderId }: Request<'readFolderManifest'>) =>
    folders.manifest(workspaceSlug, knowledgeStackId, folderId)

  return {
    cacheFile: (caller: Caller, request: Request<'cacheFile'>) => answer('CACHE_FAILED', idsOf(request), async () => {
      const { requestId, knowledgeStackId, fileId, fileName, sourcePath } = request
      if (!isAbsolute(sourcePath))
        throw new SourceError('PATH_INVALID', 'Source path must be absolute')
      const storagePath = cachedPath(request, safeName(fileName))
      await replaceFile(storagePath, unfinished => copyWithProgress(sourcePath, unfinished, (bytesCopied, totalBytes) => {
        // An empty file has a total of 0, and dividing by it would give no number.
        const progress = totalBytes ? Math.round(bytesCopied / totalBytes * 100) : 0
        caller.send('knowledgeStackV2:cacheFileProgress', { requestId, knowledgeStackId, fileId, progress, bytesCopied, totalBytes })
      }))
      return { storagePath }
    }),

    writeCachedFile: (request: Request<'writeCachedFile'>) => answer('WRITE_FAILED', idsOf(request), async () => {
      const { fileId, fileName, content } = request
      if (typeof content !== 'string')
        throw new SourceError('CONTENT_INVALID', 'Content must be a string')
      const storagePath = cachedPath(request, safeName(fileName) || `${fileId}.txt`)
      await replaceFile(storagePath, unfinished => writeFile(unfinished, content))
      return { storagePath }
    }),

    copyCachedFile: (request: Request<'copyCachedFile'>) => answer('COPY_FAILED', idsOf(request), async () => {
      const { fileId, fileName } = request
      const sourcePath = await findCopy(request.sourcePath)
      await ensureReadable(sourcePath, {
        relative: 'Source path must be absolute',
        missing: 'Source file not found',
        denied: 'Permission denied to read the source file',
      })
      const storagePath = cachedPath(request, safeName(fileName) || `${fileId}.txt`)
      await replaceFile(storagePath, unfinished => copyFile(sourcePath, unfinished))
      return { storagePath }
    }),

    deleteCachedFile: ({ storagePath }: Request<'deleteCachedFile'>) => answer('DELETE_FAILED', [], async () => {
      if (typeof storagePath !== 'string' || !isAbsolute(storagePath))
        throw new SourceError('PATH_INVALID', 'Storage path must be absolute')
      const path = resolve(await findCopy(storagePath))
      const below = relative(folders.files, path)
      // Empty means the folder of all files itself, `..` a place outside it, and an absolute
      // result another drive on Windows.
      if (!below || below.startsWith('..') || isAbsolute(below))
        throw new SourceError('PATH_INVALID', 'The file does not belong to a stack')
      // Of `work/s1/f1_a.pdf`, the second part, `s1`, is the stack's id.
      const [, knowledgeStackId = ''] = below.split(sep)
      // A file of a shared stack stays where it is, and the answer is a success all the same.
      if (!await copies.isShared(knowledgeStackId))
        await rm(path, { force: true })
    }),

    forgetStack: ({ workspaceSlug, knowledgeStackId }: Request<'forgetStack'>) => answer('DELETE_FAILED', [workspaceSlug, knowledgeStackId], async () => {
      await rm(join(folders.manifests(workspaceSlug), knowledgeStackId), { recursive: true, force: true })
      await copies.forgetStack(knowledgeStackId)
    }),

    readFolderManifest: (request: Request<'readFolderManifest'>) => answer('READ_FAILED', folderIds(request), async () => ({
      content: await readFile(manifestPath(request), 'utf8').catch((error: NodeJS.ErrnoException) => {
        // A manifest that was never written is no failure: `null` tells it from one that is empty.
        if (error.code === 'ENOENT')
          return null
        throw error
      }),
    })),
    writeFolderManifest: (request: Request<'writeFolderManifest'>) =>
      answer('WRITE_FAILED', folderIds(request), () => replaceFile(manifestPath(request), unfinished => writeFile(unfinished, request.content))),
    deleteFolderManifest: (request: Request<'deleteFolderManifest'>) =>
      answer('DELETE_FAILED', folderIds(request), () => rm(manifestPath(request), { force: true })),
  }
}
