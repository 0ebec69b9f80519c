/*
 * Builds the MLX engine out of its settings, service, downloads and setup, and connects them to
 * the channels of the window. Requests get a status result as their reply, while setup and forced
 * updates only send events. Work on models first looks the model up in the cache or derives its
 * folder from the id, and changes to a repository run through the shared downloader. The folders
 * are worked out from the stored settings at each call, so a new models path takes effect without
 * building anything again.
 */
import type { ChannelRegistry, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { MLXRequests } from '#shared/channels/mlx.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { ModelDestination } from '../modelhub/modelHubJobs.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { MLX_IPC_CHANNELS } from '#shared/channels/mlx.ts'
import { isMLXOffered } from '#shared/engines/mlx.ts'
import { DownloadInProgress } from '../hfcache/hfCacheDownloader.ts'
import { createEngineSetup } from '../install/engineSetup.ts'
import { createEngineDownloads } from '../modelhub/engineDownloads.ts'
import { importMLXModel, NoMLXModel } from './importMLXModel.ts'
import { readMLXChatTemplate, writeMLXChatTemplate } from './mlxChatTemplate.ts'
import { findHubFolder, findMLXModels, repositoryFolder, userHubFolder } from './mlxModels.ts'
import { createMLXService } from './mlxService.ts'
import { createMLXSettings } from './mlxSettings.ts'
import { removeMLXModel } from './removeMLXModel.ts'

/**
 * Without a given machine, the running process serves as one, since it has a platform and an arch
 * as well.
 */
interface MLXOptions {
  userDataPath: string
  store: ConfigStore
  guard: ProcessGuard
  downloader: HFCacheDownloader
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
  machine?: { platform: string, arch: string }
}

/**
 * Goes over all keys of the requests, so a channel without a handler does not compile. A handler
 * may give its result directly or as a promise.
 */
type Handlers = { [C in keyof MLXRequests]: (...args: Parameters<MLXRequests[C]>) => ReturnType<MLXRequests[C]> | Promise<ReturnType<MLXRequests[C]>> }

/** The engine MLX with all its channels. */
export function createMLX({ userDataPath, store, guard, downloader, notifyToWindow, log, machine = process }: MLXOptions) {
  const settings = createMLXSettings({ store, userDataPath })
  const service = createMLXService({ userDataPath, settings, guard, log, machine })
  // A function and not a value: the models path may change while the program runs, and the layout
  // of the folder decides where the cache lies.
  const hubFolder = () => findHubFolder(settings.read().modelsPath)
  const findModels = () => findMLXModels(settings.read().modelsPath)

  // One destination serves both the engine's own downloads and those of the model hub, so models
  // from either way land in the same cache and start the server in the same manner.
  const modelDestination: ModelDestination = {
    format: 'safetensors',
    cacheFolder: hubFolder,
    // The model is there, whether the server starts or not.
    activate: () => service.startIfStopped().catch(error => log.warn('MLX could not be started for its new model:', error)),
  }
  const downloads = createEngineDownloads({
    name: 'MLX',
    destination: modelDestination,
    downloader,
    onProgress: ({ modelId, progress }) => notifyToWindow(MLX_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, { modelId, progress }),
    log,
  })
  // The installation given here is the service's queued method, so a setup waits its turn among
  // the other actions on the server.
  const setup = createEngineSetup({
    name: 'MLX',
    installAndStart: service.installAndStart,
    settings,
    downloads,
    tell: {
      // The bare number is wrapped in an object here; the other three pass their results on as
      // they are.
      progress: progress => notifyToWindow(MLX_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, { progress }),
      installed: result => notifyToWindow(MLX_IPC_CHANNELS.ON_INSTALL_COMPLETE, result),
      setUp: result => notifyToWindow(MLX_IPC_CHANNELS.ON_SETUP_COMPLETE, result),
      updated: result => notifyToWindow(MLX_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, result),
    },
    log,
  })

  // Runs the work of a handler and turns whatever it throws into a status result, so the window
  // gets an answer with a message instead of a rejected call. Results that the work returns
  // itself, such as a 404, pass through unchanged.
  async function answer<T>(task: string, work: () => Promise<IpcStatusResult<T>>): Promise<IpcStatusResult<T>> {
    try {
      return await work()
    }
    catch (error) {
      log.error(`Failed to ${task}:`, error)
      // A folder without a usable model is the user's choice and gives 400, a repository that is
      // busy with a download gives 409, and anything else counts as a failure with 500.
      return {
        status: error instanceof NoMLXModel ? 400 : error instanceof DownloadInProgress ? 409 : 500,
        message: (error as Error).message || `Failed to ${task}`,
      }
    }
  }

  /** Only what the list holds is a model, so no name from outside leads to any other file. */
  const withModel = <T>(task: string, modelId: string, work: (model: InstalledLocalModel) => Promise<IpcStatusResult<T>>) => answer(task, async () => {
    // The cache is read again for each call. A model whose download is unfinished is not in the
    // list, and so gives 404 as well.
    const model = (await findModels()).find(({ id }) => id === modelId)
    return model ? work(model) : { status: 404, message: `Model not found: ${modelId}` }
  })

  // The service's methods are handed over without their object. This works because they use the
  // variables around them and not "this"; a method that needs "this" would break here.
  const handlers: Handlers = {
    [MLX_IPC_CHANNELS.GET_MLX_INFO]: service.getInfo,
    // "exists" tells whether the shared cache holds at least one model that the engine can run. A
    // folder that is there but empty gives false.
    [MLX_IPC_CHANNELS.GET_POSSIBLE_MODELS_PATHS]: async () => {
      const location = userHubFolder()
      return { status: 200, data: { huggingFaceHub: { location, exists: (await findMLXModels(location)).length > 0 } } }
    },
    [MLX_IPC_CHANNELS.UPDATE_MODELS_PATH]: service.updateModelsPath,
    [MLX_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: service.performAction,
    [MLX_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: service.updateServiceConfigs,
    [MLX_IPC_CHANNELS.REMOVE_SERVICE]: service.remove,

    // Refused before anything is fetched, as the engine could not run the model on this machine.
    [MLX_IPC_CHANNELS.DOWNLOAD_MODEL]: ({ modelId }) =>
      isMLXOffered(machine) ? downloads.download({ modelId }) : { status: 400, message: 'MLX models are only supported on Apple Silicon' },
    [MLX_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD]: ({ modelId }) => downloads.cancel(modelId),
    [MLX_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD]: ({ modelId }) => downloads.pause(modelId),
    [MLX_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD]: ({ modelId }) => downloads.resume(modelId),

    // The ids are derived from the same list, so both arrays have the same length and order.
    [MLX_IPC_CHANNELS.LIST_INSTALLED_MODELS]: () => answer('list installed MLX models', async () => {
      const models = await findModels()
      return { status: 200, data: { models, modelIds: models.map(({ id }) => id) } }
    }),
    // The whole repository goes, not only the snapshot that the list points to. The removal runs
    // inside the downloader's change of the repository, so that it does not meet a download of the
    // same model.
    [MLX_IPC_CHANNELS.REMOVE_MODEL]: ({ modelId }) => withModel('remove MLX model', modelId, async () => {
      const repository = repositoryFolder(await hubFolder(), modelId)
      await downloader.changeRepository(modelId, () => removeMLXModel(repository))
      return { status: 200, message: 'Model removed successfully' }
    }),
    // Does not look the model up first, because an import usually brings one that is not in the
    // list yet. The id is checked when the folder is derived from it: "model" without an owner
    // throws, and the answer is 500.
    [MLX_IPC_CHANNELS.IMPORT_LOCAL_DIRECTORY]: ({ directoryPath, modelId }) => answer('import local directory', async () => {
      const repository = repositoryFolder(await hubFolder(), modelId)
      const { path, outcome } = await downloader.changeRepository(modelId, () => importMLXModel(directoryPath, { repository, log }))
      // The outcome "completed" still counts as a success with status 200, but carries a message
      // for the user. With other outcomes the spread adds nothing, and the message is absent.
      log.info('Local directory import outcome:', outcome, modelId)
      return {
        status: 200,
        data: { modelId, path, outcome },
        ...outcome === 'completed' && { message: `Existing files for ${modelId} could not be matched to the selected directory and were not replaced.` },
      }
    }),

    [MLX_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: ({ modelId }) =>
      withModel('read chat template', modelId, async ({ path }) => ({ status: 200, data: { chatTemplate: await readMLXChatTemplate(path) } })),
    [MLX_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: ({ modelId, chatTemplate }) => withModel('write chat template', modelId, async ({ path }) => {
      // A template of blanks only, such as "  ", is refused like a missing one, before the file is
      // touched.
      if (!chatTemplate?.trim())
        return { status: 400, message: 'MLX models require a nonempty chat template. The existing template has been kept.' }
      await writeMLXChatTemplate(path, chatTemplate)
      return { status: 200 }
    }),
  }

  return {
    service,
    /** For downloads through the model hub's channels; absent where the engine is not offered. */
    modelDestination: isMLXOffered(machine) ? modelDestination : undefined,
    register(channels: ChannelRegistry) {
      handleAll(channels, handlers)
      // Nobody waits for these two, so their promises are dropped and the results travel through
      // the events above. The archive paths are taken out of the request, as the setup expects
      // them separately.
      channels.listen(MLX_IPC_CHANNELS.START_SETUP, ({ localArchivePaths, ...request }) => void setup.setUp(request, { localArchivePaths }))
      // The event may come without any data, which then counts as an empty request.
      channels.listen(MLX_IPC_CHANNELS.FORCE_UPDATE, (build = {}) => void setup.forceUpdate(build))
    },
  }
}
