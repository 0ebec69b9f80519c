import type { GGUFImportRequests } from '#shared/channels/localAI.ts'
import type { SuccessRecord } from '#shared/channels/statusResult.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { GGUF_IMPORT_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { digestOfFile, placeBlob } from './ollamaBlobs.ts'
import { ollamaServer } from './ollamaServer.ts'

type Handlers = { [C in keyof GGUFImportRequests]: (...args: Parameters<GGUFImportRequests[C]>) => Promise<ReturnType<GGUFImportRequests[C]>> }

/** What the page needs of files that the user has, to make models of them. */
export function createGGUFImportHandlers({ modelsPath, log }: { modelsPath: () => string, log: DesktopLogger }): Handlers {
  const attempt = async <T extends object>(work: () => Promise<T | void>): Promise<SuccessRecord & Partial<T>> => {
    try {
      return { success: true, ...await work() } as SuccessRecord & Partial<T>
    }
    catch (error) {
      log.error('Failed to import a model:', error)
      return { success: false, error: (error as Error).message } as SuccessRecord & Partial<T>
    }
  }

  return {
    [GGUF_IMPORT_IPC_CHANNELS.GET_FILE_STATS]: async path => ({ size: (await stat(path)).size }),
    [GGUF_IMPORT_IPC_CHANNELS.CALCULATE_FILE_DIGEST]: path => digestOfFile(path, { log }),
    [GGUF_IMPORT_IPC_CHANNELS.CREATE_BLOB_SYMLINK]: ({ sourcePath, digest }) => attempt(() => placeBlob(sourcePath, { modelsPath: modelsPath(), digest, log })),
    [GGUF_IMPORT_IPC_CHANNELS.UPLOAD_GGUF_BLOB]: ({ filePath, digest, ...server }) => attempt(() => ollamaServer(server).upload(filePath, digest)),
    [GGUF_IMPORT_IPC_CHANNELS.LIST_DIRECTORY_FILES]: folder => attempt(async () => ({
      files: await Promise.all((await readdir(folder)).map(async (name) => {
        const path = join(folder, name)
        const found = await stat(path).catch(() => undefined)
        const isDirectory = found?.isDirectory() ?? false
        return { name, path, size: isDirectory ? 0 : found?.size ?? 0, isDirectory }
      })),
    })),
  }
}
