/*
 * Holds the list of installed MLX models and runs their downloads, removals and imports through
 * the desktop process. Shared download code does the job keeping; this store tells it how to key,
 * label, send and control a download, and passes it the progress events that `listen` subscribes
 * to. Whatever changes the models here ends in `checkModels`, which brings the list, the provider
 * and the registry back in step.
 */
import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { MLX_IPC_CHANNELS } from '#shared/channels/mlx.ts'
import { normalizeModelId } from '#shared/engines/modelReference.ts'
import { ollamaNameOfPath } from '#shared/engines/ollamaName.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { defineBegunInstalls } from '../jobs/begunInstalls.ts'
import { createModelDownloads, requireSuccess } from '../jobs/modelDownloads.ts'
import { ensureMLXProviderIfMissing } from './mlxProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

/** `modelId` is a repository. */
interface MLXInstall { modelId: string, label?: string }

/**
 * Exported because the setup store must use the same record: a model that comes with the server is
 * remembered here too.
 */
export const useBegunMLXInstallsStore = defineBegunInstalls<MLXInstall>('mlx')

/** The models that the MLX server can use, and those on their way. */
export const useMLXModelsStore = defineStore('mlxModels', () => {
  // Shallow, so replace the whole array: a change inside it would not be noticed by what watches
  // it.
  const installed = shallowRef<InstalledLocalModel[]>([])

  async function refresh(): Promise<Result<InstalledLocalModel[]>> {
    const answer = await Result.from(async () => {
      const answer = await requireDesktopApi().get(MLX_IPC_CHANNELS.LIST_INSTALLED_MODELS)
      requireSuccess(answer, 'Failed to list installed MLX models')
      return answer.data!.models
    })
    // After a failure the earlier list stays, so a lost connection does not make installed models
    // disappear. The caller still gets the error.
    if (answer.isErr)
      logError('Failed to list installed MLX models', answer.error)
    else
      installed.value = answer.value
    return answer
  }

  /** Called when the engine or its models have changed, so that chats find them. */
  async function checkModels(): Promise<void> {
    // The order matters: the provider is made with the port in the service info, so that has to be
    // fresh first, and the registry is loaded last so that it finds a provider just made.
    await Promise.all([refresh(), useMLXServiceStore().refresh()])
    await ensureMLXProviderIfMissing()
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
  }

  // Ignores case, and normalizes the reference but not the installed ids, so these must already be
  // in the normal form.
  const findInstalled = (reference: string) => installed.value.find(({ id }) => id.toLowerCase() === normalizeModelId(reference).toLowerCase())
  const downloads = createModelDownloads<MLXInstall>({
    engine: 'mlx',
    format: 'safetensors',
    // The repository id is the key, which lets `isInstalled` below hand a key straight to
    // `findInstalled`.
    keyOf: ({ modelId }) => modelId,
    labelOf: ({ modelId, label = modelId }) => label,
    download: ({ modelId }) => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.DOWNLOAD_MODEL, { modelId }),
    control: {
      pause: download => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD, download),
      resume: download => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD, download),
      cancel: download => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD, download),
    },
    begun: useBegunMLXInstallsStore(),
    isInstalled: key => findInstalled(key) !== undefined,
    refresh,
    checkModels,
  })

  return {
    installed,
    refresh,
    checkModels,
    findInstalled,
    installModel: downloads.install,
    controlsOfDownload: downloads.controls,

    uninstallModel: (modelId: string) => Result.from(async () => {
      // A refused removal throws here, so the check is skipped and the error becomes the Result.
      requireSuccess(await requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.REMOVE_MODEL, { modelId }), 'Failed to remove MLX model')
      await checkModels()
    }),

    /** Answers nothing when the folder holds no model for this engine. */
    importFolder: (directoryPath: string) => Result.from(async () => {
      // In the cache, two hyphens part the owner from the name.
      const modelId = `local/${ollamaNameOfPath(directoryPath).replace(/-{2,}/g, '-')}`
      // Status 400 has to be sorted out before `requireSuccess`, which would make an error of a
      // folder that merely holds no model.
      const answer = await requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.IMPORT_LOCAL_DIRECTORY, { directoryPath, modelId })
      if (answer.status === 400)
        return undefined
      requireSuccess(answer, 'Failed to import local directory')
      await checkModels()
      // Importing the same folder again succeeds too, with the outcome `unchanged` and so `isNew`
      // false.
      return { isNew: answer.data!.outcome !== 'unchanged', message: answer.message }
    }),

    // The event names just the model, which is enough, as the key is made of nothing else.
    listen: () => requireDesktopApi().on(MLX_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, (_, { modelId, progress }) => downloads.hear(progress, { modelId })),
    takeUpBegun: downloads.takeUpBegun,
  }
})
