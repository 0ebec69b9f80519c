import type { ThreadLog } from '#main/threads/threadService.ts'
import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { CachedRepository } from './cachedRepository.ts'
import type { ProgressCount } from './downloadProgress.ts'
import type { RepositoryFile } from './modelRepository.ts'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { mkdir, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { finished } from 'node:stream/promises'
import { explainHubStatus } from '#main/shell/modelHub.ts'
import { sha256OfFile } from '#main/shell/system/fileDigest.ts'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { requestFile } from './modelRepository.ts'

/** So much may wait for the disk. A fast line brings small pieces, which are cheaper to write together. */
const WAITING_BYTES = 1024 * 1024

interface FetchedDownload {
  repoId: string
  repository: CachedRepository
  /** Progress is told only while this is "running". */
  state: string
  /** In bytes; what arrives is taken off. */
  stillToWrite: number
  report: (progress: HFDownloadProgress) => void
}

interface Fetching { download: FetchedDownload, file: RepositoryFile, count: ProgressCount, log: ThreadLog }
interface FileStep extends Fetching { commit: string, signal: AbortSignal }
interface ContentStep extends Fetching { partial: string, request: (offset: number) => ReturnType<typeof requestFile> }

export const sizeOf = (path: string) => stat(path).then(({ size }) => size, () => 0)

/** Brings one file of a model into the cache, from where an earlier try has ended, and checks what has arrived. */
export async function fetchFile({ download, commit, file, count, signal, log }: FileStep): Promise<void> {
  const { repoId, repository } = download
  const blob = repository.blobPath(file.blob)
  const partial = repository.partialPath(file.blob)
  if (await pathExists(blob))
    return download.report(count.goOnFrom(file.size))
  // The disk may have gone during a pause. A new folder in its place would hide all models that are there.
  const modelsFolder = dirname(dirname(repository.folder))
  if (!await pathExists(modelsFolder))
    throw new Error(`The models folder is not there: ${modelsFolder}`)
  await mkdir(dirname(partial), { recursive: true })
  for (const isLast of [false, true]) {
    const isContinued = await sizeOf(partial) > 0
    await fetchContent({ partial, file, count, download, log, request: offset => requestFile(repoId, commit, file.path, offset, signal) })
    if (!file.sha256 || await sha256OfFile(partial, { log, signal }) === file.sha256)
      return renamePatiently(partial, blob)
    await rm(partial, { force: true })
    // Try once more if the damage may lie in what came before a cut.
    if (isLast || !isContinued)
      throw new Error(`The file has arrived damaged: ${file.path}`)
    download.stillToWrite += file.size
  }
}

async function fetchContent({ partial, file, count, download, log, request }: ContentStep): Promise<void> {
  let offset = await sizeOf(partial)
  // A partial file that is too long belongs to something else.
  if (file.size > 0 && offset > file.size)
    offset = 0
  if (file.size > 0 && offset === file.size)
    return download.report(count.goOnFrom(offset))
  if (offset > 0)
    log.info(`[hf-cache] resuming ${file.path} from byte ${offset}`)

  const { statusCode: status, headers, body } = await request(offset)
  // A server may send the whole file, or another part than it was asked for.
  const isContinued = status === 206 && String(headers['content-range']).startsWith(`bytes ${offset}-`)
  if (!isContinued && status !== 200) {
    await body.dump()
    // Only 206 and 416 say that the partial file is of no use; the errors of a busy server pass.
    if (offset === 0 || ![206, 416].includes(status))
      throw new Error(explainHubStatus(status))
    await rm(partial, { force: true })
    return fetchContent({ partial, file, count, download, log, request })
  }
  if (!isContinued)
    download.stillToWrite += offset
  download.report(count.goOnFrom(isContinued ? offset : 0))
  const output = createWriteStream(partial, { flags: isContinued ? 'a' : 'w', highWaterMark: WAITING_BYTES })
  const isWritten = finished(output)
  isWritten.catch(() => {})
  let arrived = isContinued ? offset : 0
  const isTooLong = () => file.size > 0 && arrived > file.size
  try {
    for await (const piece of body as AsyncIterable<Uint8Array>) {
      arrived += piece.length
      // The server could go on until the disk is full.
      if (isTooLong())
        break
      download.stillToWrite -= piece.length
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
    // Also writes what came before a cut.
    output.end()
    await isWritten
  }
  if (isTooLong()) {
    await rm(partial, { force: true })
    throw new Error(`The model hub sends more of ${file.path} than the ${file.size} bytes that it has announced`)
  }
  const { size } = await stat(partial)
  if (file.size > 0 && size !== file.size)
    throw new Error(`${file.path} arrived with ${size} of ${file.size} bytes`)
}
