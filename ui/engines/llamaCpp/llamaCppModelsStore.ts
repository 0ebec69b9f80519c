import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { normalizeModelId } from '#shared/engines/modelReference.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { createModelDownloads, requireSuccess } from '../jobs/modelDownloads.ts'
import { useBegunInstallsStore } from './begunInstallsStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { isFileOf, modelLabelOf } from './modelOrigin.ts'
import { regenerateModelConfigs } from './regenerateModelConfigs.ts'
import { syncLlamaCppModelsWithDatabase } from './syncLlamaCppModels.ts'

export interface LlamaCppInstall {
  /** Names the model where it has no address: a repository, or one file of it. */
  modelId: string
  downloadUrl?: string
  label?: string
  /** The file that lets the model see pictures, by its path in the repository. */
  projector?: string
}

/** The key by which the desktop process and the jobs know a download. */
const downloadKeyOf = ({ modelId, downloadUrl }: LlamaCppInstall): string => downloadUrl ?? modelId

/** The model files that the llama.cpp server can use, and those on their way. */
export const useLlamaCppModelsStore = defineStore('llamaCppModels', () => {
  const jobs = useInstallJobsStore()
  const service = useLlamaCppServiceStore()
  const installed = shallowRef<InstalledLocalModel[]>([])

  async function refresh(): Promise<Result<InstalledLocalModel[]>> {
    const answer = await Result.from(async () => {
      const { status, data, message } = await requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.LIST_INSTALLED_MODELS)
      if (status !== 200 || !data)
        throw new Error(message ?? 'Failed to fetch installed models')
      return data.models
    })
    if (answer.isErr) {
      logError('Failed to fetch installed models', answer.error)
      return answer
    }
    installed.value = answer.value
    return answer
  }

  /** Called when models were added or removed, so that chats find them and the server starts them as they are set. */
  async function checkModels(): Promise<void> {
    await Promise.all([refresh(), service.refresh()])
    await syncLlamaCppModelsWithDatabase({ mayAdd: true })
    // Not awaited: the engine first ends all its other work, such as the download of an update.
    void Result.from(regenerateModelConfigs).then(({ unwrap }) => unwrap(undefined, error => logError('Failed to regenerate model configs', error)))
  }

  const findInstalled = (reference: string) => installed.value.filter(({ id }) => isFileOf(reference, id))
  const downloads = createModelDownloads<LlamaCppInstall>({
    engine: 'llamacpp',
    format: 'gguf',
    keyOf: downloadKeyOf,
    labelOf: request => request.label ?? modelLabelOf(downloadKeyOf(request)),
    download: ({ modelId, downloadUrl, projector }) =>
      requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.DOWNLOAD_MODEL, { modelId, downloadUrl, projector }),
    control: {
      pause: download => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD, download),
      resume: download => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD, download),
      cancel: download => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD, download),
    },
    begun: useBegunInstallsStore(),
    isInstalled: key => findInstalled(key).length > 0,
    refresh,
    checkModels,
  })

  function uninstallModel(modelId: string): Promise<Result<undefined>> {
    return Result.from(async () => {
      const arriving = jobs.activeJobs.map(({ jobId }) => normalizeModelId(jobId)).find(repository => isFileOf(repository, modelId))
      if (arriving)
        throw new Error(`Download already in progress for ${arriving}`)
      requireSuccess(await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.REMOVE_MODEL, { modelId }), 'Failed to remove LLaMA.cpp model')
      await checkModels()
      return undefined
    })
  }

  /** Imports a file of this machine, by a link where that is possible. `isNew` is false if the model was here already. */
  function importFile(filePath: string): Promise<Result<{ isNew: boolean, message?: string }>> {
    return Result.from(async () => {
      const answer = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.IMPORT_LOCAL_FILE, { filePath })
      requireSuccess(answer, 'Failed to import local file')
      await checkModels()
      return { isNew: answer.data?.outcome !== 'unchanged', message: answer.message }
    })
  }

  return {
    installed,
    refresh,
    checkModels,
    installModel: downloads.install,
    controlsOfDownload: downloads.controls,
    uninstallModel,
    importFile,
    /** The files that a reference names: one, or all of its repository. */
    findInstalled,
    listen: () => requireDesktopApi().on(LLAMACPP_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, (_, { modelId, downloadUrl, progress }) =>
      downloads.hear(progress, { modelId, ...downloadUrl !== modelId && { downloadUrl } })),
    takeUpBegun: downloads.takeUpBegun,
  }
})
