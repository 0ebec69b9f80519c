/*
 * Puts the parts of the llama.cpp engine together and answers its channels. The settings come
 * first, since the service is built on them; the model handlers then get functions of both, and
 * the setup also needs the downloads of those handlers. All share the one settings object and the
 * one service, so a change made through one channel is seen by the others. No channel is answered
 * until `register` is called.
 */
import type { ChannelRegistry, NotifyToWindow, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { Machine } from './llamaCppBuilds.ts'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { pathExists } from '#main/shell/system/files.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { readGGUFHeader } from './ggufHeader.ts'
import { findModelFiles } from './installedModels.ts'
import { isSupported } from './installLlamaCpp.ts'
import { createLlamaCppService } from './llamaCppService.ts'
import { createLlamaCppSettings } from './llamaCppSettings.ts'
import { createModelsHandlers } from './modelsHandlers.ts'
import { createLlamaCppSetup } from './setupLlamaCpp.ts'

interface LlamaCppOptions {
  userDataPath: string
  store: ConfigStore
  guard: ProcessGuard
  downloader: HFCacheDownloader
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
  /**
   * Left out, it is Node's `process`, which has both `platform` and `arch`.
   */
  machine?: Machine
}

/** The engine llama.cpp with all its channels. */
export function createLlamaCpp({ userDataPath, store, guard, downloader, notifyToWindow, log, machine = process }: LlamaCppOptions) {
  const settings = createLlamaCppSettings({ store, userDataPath })
  const service = createLlamaCppService({ userDataPath, settings, guard, log, machine })

  /** Makes only the program's own folder: in the place of one whose disk is away, a new one would hide all models. */
  async function openModelsFolder(): Promise<string> {
    // Read anew on each call, since the user may have chosen another folder in the meantime.
    const { modelsPath } = settings.read()
    if (modelsPath === settings.defaultModelsPath)
      await mkdir(modelsPath, { recursive: true })
    else if (!await pathExists(modelsPath))
      throw new Error(`The models folder is not there: ${modelsPath}`)
    return modelsPath
  }

  // The functions are handed over without their object, here as in `handlers` below, so none of
  // them may rely on `this`.
  const models = createModelsHandlers({
    engine: {
      modelsFolder: () => settings.read().modelsPath,
      openModelsFolder,
      listModels: service.listModels,
      async readChatTemplate(path) {
        // Read without a stop condition, unlike the metadata: that reader may stop at the first
        // `tokenizer.` key, and the template is one of these. So the header is walked to its end,
        // and a damaged file makes this throw instead of giving undefined.
        const template = (await readGGUFHeader(path))['tokenizer.chat_template']
        return typeof template === 'string' ? template : undefined
      },
      forgetModel: settings.forgetModel,
      updateModelConfigs: service.updateModelConfigs,
      refreshModels: service.refreshModels,
      startIfStopped: service.startIfStopped,
    },
    downloader,
    downloadFile: createDownloads({ log }),
    notifyToWindow,
    log,
  })
  const setup = createLlamaCppSetup({ service, settings, downloads: models.downloads, notifyToWindow, log })

  // The model handlers are spread in last, so for a channel named in both places theirs would win.
  const handlers: RequestHandlers = {
    [LLAMACPP_IPC_CHANNELS.CHECK_COMPATIBILITY]: async () => {
      // This is the default place even when the user has chosen another folder. It need not exist
      // yet, which `exists` tells.
      const location = join(userDataPath, 'models')
      return { status: 200, data: { compatible: isSupported(machine), possiblePaths: { default: { location, exists: await pathExists(location) } } } }
    },
    [LLAMACPP_IPC_CHANNELS.GET_LLAMACPP_INFO]: service.getInfo,
    [LLAMACPP_IPC_CHANNELS.UPDATE_MODELS_PATH]: service.updateModelsPath,
    [LLAMACPP_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: service.performAction,
    [LLAMACPP_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: service.updateServiceConfigs,
    [LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CONFIGS]: service.updateModelConfigs,
    [LLAMACPP_IPC_CHANNELS.REMOVE_SERVICE]: service.remove,
    [LLAMACPP_IPC_CHANNELS.LIST_INSTALLED_MODELS]: async () => {
      const { modelsPath } = settings.read()
      const models = await service.listModels()
      // The folder is walked here for `awayIds`, the links whose target folder is gone, which are
      // not among the found models. A missing folder gives no error in that walk, only empty
      // lists, so `isFolderThere` is needed to tell it from an empty one.
      return {
        status: 200,
        data: {
          models,
          modelIds: models.map(({ id }) => id),
          awayIds: (await findModelFiles(modelsPath, log)).awayIds,
          isFolderThere: await pathExists(modelsPath),
        },
      }
    },
    [LLAMACPP_IPC_CHANNELS.READ_GGUF_METADATA]: async ({ modelIds }) => {
      // Ids that are not listed are dropped without an error, so the answer has no entry for them
      // and the caller must expect gaps.
      const models = (await service.listModels()).filter(({ id }) => modelIds.includes(id))
      // `isEmbedding` may be absent from a listed model, hence the default. The files are read
      // side by side, and one rejection would fail the whole answer.
      const read = models.map(async ({ id, path, isEmbedding = false, metadata }) => {
        const { maxContextSize, bytesPerToken } = await service.readMetadata(path)
        return [id, { maxContextSize, bytesPerToken, isEmbedding, fileSize: metadata.details.fileSize }] as const
      })
      return { status: 200, data: Object.fromEntries(await Promise.all(read)) }
    },
    ...models.handlers,
  }

  return {
    service,
    /** For downloads through the model hub's channels. */
    modelDestination: models.downloads.destination,
    register(channels: ChannelRegistry) {
      handleAll(channels, handlers)
      // These two are listened to, not answered: `void` drops the promise, so the sender gets no
      // result from the call itself.
      channels.listen(LLAMACPP_IPC_CHANNELS.START_SETUP, request => void setup.setUp(request))
      channels.listen(LLAMACPP_IPC_CHANNELS.FORCE_UPDATE, request => void setup.forceUpdate(request))
    },
  }
}
