/*
 * Puts the engine together: settings and service are created first and handed to the setup, the
 * download destination and the channel handlers as each needs them. Requests about the service go
 * straight to its methods, while those about chat templates go through a client of the running
 * server. No channel is touched until `register` is called, which also adds the GGUF import and
 * the messages that start a setup or an update.
 */
import type { ChannelRegistry, NotifyToWindow, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { ModelsLocation } from '#shared/engines/localAI.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { CommandRunner, Machine } from './localAIVariants.ts'
import { access, constants } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { registerGGUFImport } from './ggufImport.ts'
import { incomingFolder } from './incomingModels.ts'
import { createLocalAIDestination } from './localAIDestination.ts'
import { createLocalAIService } from './localAIService.ts'
import { createLocalAISettings } from './localAISettings.ts'
import { ollamaServer } from './ollamaServer.ts'
import { createLocalAISetup } from './setupLocalAI.ts'

interface LocalAIOptions {
  userDataPath: string
  store: ConfigStore
  guard: ProcessGuard
  downloader: Pick<HFCacheDownloader, 'changeRepository' | 'discardInterrupted'>
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
  machine?: Machine
  runCommand?: CommandRunner
}

/** Where an Ollama that the user has installed keeps its models. */
export function ollamaModelsPath(home = homedir(), { env, platform }: Pick<NodeJS.Process, 'env' | 'platform'> = process): string {
  // An empty `OLLAMA_MODELS` counts as unset. On Linux the fallback is a folder of the whole
  // system, so `home` plays no part there.
  return env.OLLAMA_MODELS || (platform === 'linux' ? '/usr/share/ollama/.ollama/models' : join(home, '.ollama/models'))
}

/** A folder counts only if the user may write there. */
async function describeLocation(location: string): Promise<ModelsLocation> {
  return {
    location,
    exists: await access(location, constants.W_OK).then(() => true, () => false),
  }
}

/** The engine Local AI, a build of Ollama, with all its channels. */
export function createLocalAI({ userDataPath, store, guard, downloader, notifyToWindow, log, machine, runCommand }: LocalAIOptions) {
  const settings = createLocalAISettings({ store, userDataPath })
  const service = createLocalAIService({ userDataPath, settings, guard, log, machine, runCommand })
  const setup = createLocalAISetup({ service, notifyToWindow })

  /** Only the server changes models, since their files differ between its versions. */
  function requireServer() {
    // Asked for at each request and not kept, so that a server that has stopped or changed its
    // address is noticed. Both callers do this inside their `try`, so the error reaches the page
    // as a status 500 with this message.
    const address = service.address()
    if (!address)
      throw new Error('Ollama is not running. Please start it and try again.')
    return ollamaServer({ baseURL: address })
  }

  // The service's methods are handed over without their object, so they must not rely on `this`
  // being the service.
  const handlers: RequestHandlers = {
    // The default folder is reported as existing without a check, the other two only if they can
    // be written to. With user data in `/data/App`, the last one is `/data/Vorn/models`.
    [LOCAL_AI_IPC_CHANNELS.GET_POSSIBLE_MODELS_PATHS]: async () => ({
      status: 200,
      data: {
        vornAppModelsPath: { location: settings.defaultModelsPath, exists: true },
        ollamaModelsPath: await describeLocation(ollamaModelsPath()),
        vornLegacyAppModelsPath: await describeLocation(join(dirname(userDataPath), 'Vorn', 'models')),
      },
    }),
    [LOCAL_AI_IPC_CHANNELS.GET_LOCAL_AI_INFO]: service.getInfo,
    [LOCAL_AI_IPC_CHANNELS.UPDATE_MODELS_PATH]: service.updateModelsPath,
    [LOCAL_AI_IPC_CHANNELS.PERFORM_SERVICE_ACTION]: service.performAction,
    [LOCAL_AI_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS]: service.updateServiceConfigs,
    [LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CONFIGS]: service.updateModelConfigs,
    [LOCAL_AI_IPC_CHANNELS.REMOVE_SERVICE]: service.remove,
    [LOCAL_AI_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE]: async ({ modelId }) => {
      try {
        // An empty template becomes null, so the page has a single value for "none".
        return { status: 200, data: { chatTemplate: await requireServer().readTemplate(modelId) || null } }
      }
      catch (error) {
        log.warn(`Failed to read chat template for model ${modelId}:`, error)
        return { status: 500, message: (error as Error).message || 'Failed to read chat template' }
      }
    },
    [LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE]: async ({ modelId, chatTemplate }) => {
      // Blanks alone count as empty, and the server isn't asked.
      if (!chatTemplate?.trim())
        return { status: 400, message: 'Ollama models require a nonempty chat template. The existing template has been kept.' }
      try {
        // The model is both source and target, so it is made anew under its own name with the new
        // template, and no second one appears beside it.
        await requireServer().create(modelId, { from: modelId, template: chatTemplate })
        return { status: 200 }
      }
      catch (error) {
        log.error(`Failed to update chat template for model ${modelId}:`, error)
        return { status: 500, message: (error as Error).message || 'Failed to update chat template' }
      }
    },
  }

  return {
    service,
    /** For downloads through the model hub's channels. */
    modelDestination: createLocalAIDestination({ settings, localAddress: service.address, ensureRunning: setup.ensureRunning, downloader, log }),
    // The folder is worked out at each call, so it follows a changed models path. With the default
    // `/data/models` it is `/data/incoming-models`; with any other path it lies inside that one.
    discardInterrupted: (reference: string) => downloader.discardInterrupted({ reference, cacheFolder: incomingFolder(settings), format: 'gguf' }),
    register(channels: ChannelRegistry) {
      handleAll(channels, handlers)
      registerGGUFImport(channels, { modelsPath: () => settings.read().modelsPath, log })
      // These messages have no reply, so the promise is dropped here and its result isn't sent
      // back from this place.
      channels.listen(LOCAL_AI_IPC_CHANNELS.START_SETUP, request => void setup.setUp(request))
      channels.listen(LOCAL_AI_IPC_CHANNELS.FORCE_UPDATE, request => void setup.forceUpdate(request))
    },
  }
}
