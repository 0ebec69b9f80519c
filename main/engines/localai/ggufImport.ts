/*
 * Answers the page's requests about model files on the disk, from sizes and folder listings to
 * digests, and brings files to an Ollama server, either by upload or by placing them among its
 * blobs. Work inside `attempt` turns an error into a result with `success: false`, while the other
 * handlers let theirs reject. An upload runs under its caller and request ID, and the signal it
 * gets there is passed on to the server's client.
 */
import type { ChannelRegistry } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SuccessRecord } from '#shared/channels/statusResult.ts'
import { readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { createStoppableRequests } from '#main/shell/stoppableRequests.ts'
import { GGUF_IMPORT_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { findProjector } from '../llamacpp/findProjector.ts'
import { digestOfFile, placeBlob } from './ollamaBlobs.ts'
import { ollamaServer } from './ollamaServer.ts'

/** What the page needs of files that the user has, to make models of them. */
export function registerGGUFImport(channels: ChannelRegistry, { modelsPath, log }: { modelsPath: () => string, log: DesktopLogger }): void {
  const uploads = createStoppableRequests()
  const attempt = async <T extends object>(work: () => Promise<T | void>): Promise<SuccessRecord & Partial<T>> => {
    try {
      return { success: true, ...await work() } as SuccessRecord & Partial<T>
    }
    catch (error) {
      log.error('Failed to import a model:', error)
      return { success: false, error: (error as Error).message } as SuccessRecord & Partial<T>
    }
  }

  // What is left of the request after these three fields describes the server.
  channels.handleFrom(GGUF_IMPORT_IPC_CHANNELS.UPLOAD_GGUF_BLOB, (caller, { filePath, digest, requestId, ...server }) =>
    uploads.run(caller, requestId, signal => attempt(() => ollamaServer(server).upload(filePath, digest, signal))))
  channels.listen(GGUF_IMPORT_IPC_CHANNELS.STOP_UPLOAD, uploads.stop)
  handleAll(channels, {
    [GGUF_IMPORT_IPC_CHANNELS.GET_FILE_STATS]: async path => ({ size: (await stat(path)).size }),
    [GGUF_IMPORT_IPC_CHANNELS.FIND_PROJECTOR]: async (modelPath) => {
      const path = await findProjector(modelPath)
      return path === undefined ? undefined : { name: basename(path), path }
    },
    [GGUF_IMPORT_IPC_CHANNELS.CALCULATE_FILE_DIGEST]: path => digestOfFile(path, { log }),
    // `modelsPath` is called for each request, so that a folder changed in the settings counts
    // from the next blob on.
    [GGUF_IMPORT_IPC_CHANNELS.CREATE_BLOB_SYMLINK]: ({ sourcePath, digest }) => attempt(() => placeBlob(sourcePath, { modelsPath: modelsPath(), digest, log })),
    [GGUF_IMPORT_IPC_CHANNELS.LIST_DIRECTORY_FILES]: folder => attempt(async () => ({
      files: await Promise.all((await readdir(folder)).map(async (name) => {
        const path = join(folder, name)
        // An entry that can't be read, such as a link whose target is gone, stays in the list as a
        // file of size 0 instead of failing the whole listing.
        const found = await stat(path).catch(() => undefined)
        const isDirectory = found?.isDirectory() ?? false
        return { name, path, size: isDirectory ? 0 : found?.size ?? 0, isDirectory }
      })),
    })),
  })
}
