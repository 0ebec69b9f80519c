/*
 * Answers the window's requests about single model files: downloading, removing and importing
 * them, their chat templates and their projector files. A request about a model on the disk goes
 * through withModel, which finds it in the engine's list, and through answer, which turns errors
 * into statuses. Handlers that change files then call tellEngine and reply without waiting for the
 * server. Model downloads are left to createModelsDownloads, which also activates what it has
 * brought.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { createDownloads } from '#main/shell/system/downloads.ts'
import type { LlamaCppRequests } from '#shared/channels/llamaCpp.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { RepositoryFile } from '../hfcache/modelRepository.ts'
import type { ModelsEngine } from './modelsEngine.ts'
import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { createOrder } from '#shared/createOrder.ts'
import { DownloadInProgress } from '../hfcache/hfCacheDownloader.ts'
import { fileAddress, listRepository, resolveCommit } from '../hfcache/modelRepository.ts'
import { createModelsDownloads } from './modelsDownloads.ts'
import { importModelFile } from './modelsImport.ts'
import { cachedRepositoryOf, isProjector, templatePath } from './modelsPaths.ts'
import { removeModelFiles } from './modelsRemoval.ts'

interface ModelsHandlersOptions {
  engine: ModelsEngine
  downloader: HFCacheDownloader
  downloadFile: ReturnType<typeof createDownloads>
  notifyToWindow: NotifyToWindow
  log: Pick<DesktopLogger, 'info' | 'warn' | 'error'>
}

type Model = Awaited<ReturnType<ModelsEngine['listModels']>>[number]
type ModelsChannel
  = | 'DOWNLOAD_MODEL' | 'CANCEL_MODEL_DOWNLOAD' | 'PAUSE_MODEL_DOWNLOAD' | 'RESUME_MODEL_DOWNLOAD' | 'REMOVE_MODEL' | 'IMPORT_LOCAL_FILE'
    | 'GET_MODEL_INFO' | 'GET_MODEL_CHAT_TEMPLATE' | 'UPDATE_MODEL_CHAT_TEMPLATE' | 'CHECK_MMPROJ_AVAILABILITY' | 'DOWNLOAD_MMPROJ'
type ModelsRequests = Pick<LlamaCppRequests, typeof LLAMACPP_IPC_CHANNELS[ModelsChannel]>
/**
 * Demands a handler for each channel named above, so a forgotten one is a type error. A handler
 * may answer at once or with a promise.
 */
type Handlers = {
  [C in keyof ModelsRequests]: (...args: Parameters<ModelsRequests[C]>) => ReturnType<ModelsRequests[C]> | Promise<ReturnType<ModelsRequests[C]>>
}

/** Where a model came from: the hub's cache says it, and so do folders named "owner/name". */
function originOf({ id, path }: Model): { repoId: string, commit?: string } | undefined {
  // The hub's cache is asked first, since it can also tell the commit. Otherwise an id needs at
  // least three parts: "owner/name/file" gives the repository "owner/name", while "name/file"
  // leaves `rest` empty and has no origin.
  const [owner, name, ...rest] = id.split('/')
  return cachedRepositoryOf(path) ?? (rest.length > 0 ? { repoId: `${owner}/${name}` } : undefined)
}

/** The model files of the engine, one by one. */
export function createModelsHandlers({ engine, downloader, downloadFile, notifyToWindow, log }: ModelsHandlersOptions) {
  const downloads = createModelsDownloads({ engine, downloader, notifyToWindow, log })
  // Imports run one after the other, so that two files of the same name do not compete for one
  // place in the folder.
  const inImportOrder = createOrder()

  // `task` completes the words "Failed to" both in the log and in the reply, so it has to begin
  // with a verb. The reply uses it only if the error has no message of its own.
  async function answer<T>(task: string, work: () => Promise<IpcStatusResult<T>>): Promise<IpcStatusResult<T>> {
    try {
      return await work()
    }
    catch (error) {
      log.error(`Failed to ${task}:`, error)
      // 409 tells the window that a running download is in the way; every other error gives 500.
      return { status: error instanceof DownloadInProgress ? 409 : 500, message: (error as Error).message || `Failed to ${task}` }
    }
  }

  /** Only what the list holds is a model, so no name from outside leads to any other file. */
  const withModel = <T>(task: string, name: string, work: (model: Model) => Promise<IpcStatusResult<T>>, missing = `Model not found: ${name}`) =>
    answer(task, async () => {
      // Callers pass an id or a path, and either has to match exactly. The list is made anew for
      // each request, so a model that has just been removed is no longer found.
      const model = (await engine.listModels()).find(({ id, path }) => id === name || path === name)
      // An unknown model is an answer and not an error, so it is not logged.
      return model ? work(model) : { status: 404, message: missing }
    })

  /** Nobody waits for the server: it may still be writing a reply with the model. */
  function tellEngine(): void {
    // As no caller awaits this, the rejection must be caught here, or it would go unhandled.
    engine.refreshModels().catch(error => log.error('The server could not be told of its changed models:', error))
  }

  async function findProjectors(origin: { repoId: string, commit?: string }): Promise<{ commit: string, files: RepositoryFile[] }> {
    // Prefers the commit the model itself came from, so that the projector fits it. The commit is
    // returned with the files, so that the download takes them from the very revision that was
    // listed.
    const commit = origin.commit ?? await resolveCommit(origin.repoId, undefined)
    const files = await listRepository(origin.repoId, commit)
    return { commit, files: files.filter(({ path }) => isProjector(path)) }
  }

  const handlers: Handlers = {
    [LLAMACPP_IPC_CHANNELS.DOWNLOAD_MODEL]: downloads.download,
    [LLAMACPP_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD]: ({ modelId }) => downloads.cancel(modelId),
    [LLAMACPP_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD]: ({ modelId }) => downloads.pause(modelId),
    [LLAMACPP_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD]: ({ modelId }) => downloads.resume(modelId),

    [LLAMACPP_IPC_CHANNELS.REMOVE_MODEL]: ({ modelId }) =>
      withModel('remove LLaMA.cpp model', modelId, async ({ id, path }) => {
        const remove = () => removeModelFiles(path, { modelsFolder: engine.modelsFolder() })
        const repository = cachedRepositoryOf(path)
        // The hub's cache is also what the downloader writes to, so a removal there runs inside
        // changeRepository. Files elsewhere are removed directly.
        await (repository ? downloader.changeRepository(repository.repoId, remove) : remove())
        // Takes the id of the model that was found, because the request may have named its path.
        // If the removal throws, the stored settings of the model stay.
        engine.forgetModel(id)
        log.info('LLaMA.cpp model removed successfully:', id)
        tellEngine()
        return { status: 200, message: 'Model removed successfully' }
      }, 'Model file not found'),

    [LLAMACPP_IPC_CHANNELS.IMPORT_LOCAL_FILE]: ({ filePath }) => answer('import local file', async () => {
      // openModelsFolder fails while the folder is away, so the import then ends with an error
      // before any file is touched.
      const data = await inImportOrder(async () => importModelFile(filePath, { folder: await engine.openModelsFolder(), log }))
      log.info('Local GGUF import outcome:', data.outcome, data.path)
      tellEngine()
      // A file of the same name that was already there still gives 200; the message tells the user
      // that it was kept.
      return {
        status: 200,
        data,
        ...data.outcome === 'completed'
        && {
          message: `A file named ${data.fileName} already exists in the model location and was not replaced. It could not be confirmed as the selected file.`,
        },
      }
    }),

    [LLAMACPP_IPC_CHANNELS.GET_MODEL_INFO]: ({ modelId }) => withModel('get model info', modelId, async ({ id, path }) => {
      // If the file vanished after it was listed, stat throws and the answer is 500.
      const { size, mtime } = await stat(path)
      return { status: 200, data: { id, name: id, path, size, modifiedAt: mtime.toISOString() } }
    }),

    [LLAMACPP_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: ({ modelPath }) => withModel('read chat template', modelPath, async ({ path }) => {
      // The template file that belongs to the model wins over the header. If it is missing or
      // can't be read, the header is used, and if that has none either, the answer is null.
      const own = await readFile(templatePath(path), 'utf8').catch(() => undefined)
      return { status: 200, data: { chatTemplate: own ?? await engine.readChatTemplate(path) ?? null } }
    }),

    [LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: ({ modelPath, chatTemplate }) => withModel('update chat template', modelPath, async ({ path }) => {
      // An empty template deletes the file, so that the next read falls back to the header.
      // `force` lets this succeed when there is no file.
      await (chatTemplate ? writeFile(templatePath(path), chatTemplate) : rm(templatePath(path), { force: true }))
      tellEngine()
      return { status: 200 }
    }),

    [LLAMACPP_IPC_CHANNELS.CHECK_MMPROJ_AVAILABILITY]: ({ modelId }) => withModel('check mmproj availability', modelId, async (model) => {
      const origin = originOf(model)
      // Without a known origin the hub is not asked, and the answer is an empty list with status
      // 200. The download below refuses the same case with 400.
      const mmprojFiles = origin ? (await findProjectors(origin)).files.map(({ path }) => path) : []
      return { status: 200, data: { mmprojAvailableInRepo: mmprojFiles.length > 0, mmprojFiles } }
    }),

    [LLAMACPP_IPC_CHANNELS.DOWNLOAD_MMPROJ]: ({ modelId }) => withModel('download mmproj', modelId, async (model) => {
      // A model that has its projector already needs neither the hub nor a download.
      if (model.mmprojPath)
        return { status: 200, message: 'mmproj already exists', data: { mmprojPath: model.mmprojPath } }
      const origin = originOf(model)
      if (!origin)
        return { status: 400, message: 'Model is not from a HuggingFace repo' }
      const { commit, files } = await findProjectors(origin)
      // The first file with "f16" in its path is taken, in upper or lower case, and otherwise the
      // first one listed. Of "mmproj-Q8.gguf" and "mmproj-F16.gguf" it is the second.
      const chosen = files.find(({ path }) => /f16/i.test(path)) ?? files[0]
      if (!chosen)
        return { status: 404, message: 'No mmproj files found in HuggingFace repo' }
      const { path, size, sha256 } = chosen
      // Folders inside the repository are dropped: "sub/mmproj-F16.gguf" is put right beside the
      // model as "mmproj-F16.gguf".
      const mmprojPath = join(dirname(model.path), basename(path))
      // Awaited, so the reply comes only when the file is there; until then the window learns of
      // the progress through its own channel.
      await downloadFile(fileAddress(origin.repoId, commit, path), mmprojPath, {
        isResumable: true,
        size,
        sha256,
        // Carries the id as the window sent it, by which it can match the progress to its request.
        onProgress: progress => notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_MMPROJ_DOWNLOAD_PROGRESS, { modelId, progress }),
      })
      tellEngine()
      return { status: 200, message: 'mmproj downloaded successfully', data: { mmprojPath } }
    }),
  }

  // The downloads are handed out too, so that code outside the handlers shares this instance and
  // its one order of activating models.
  return { handlers, downloads }
}
