import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { InstallJob, JobControls } from '../jobs/installJobsStore.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { normalizeModelId } from '#shared/engines/modelReference.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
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

/** By this the desktop process knows a download, and so do the jobs. */
export const downloadKeyOf = ({ modelId, downloadUrl }: Pick<LlamaCppInstall, 'modelId' | 'downloadUrl'>): string => downloadUrl ?? modelId

export function requireSuccess({ status, message }: IpcStatusResult, failure: string): void {
  if (status !== 200)
    throw new Error(message || failure)
}

/** What can be done with a download while it runs, whoever has begun it. */
export function downloadControls(key: string): JobControls {
  const desktop = requireDesktopApi()
  return {
    pause: async () => requireSuccess(await desktop.sendAndReceive(LLAMACPP_IPC_CHANNELS.PAUSE_MODEL_DOWNLOAD, { modelId: key }), 'This download cannot be paused at its current stage.'),
    resume: async () => requireSuccess(await desktop.sendAndReceive(LLAMACPP_IPC_CHANNELS.RESUME_MODEL_DOWNLOAD, { modelId: key }), 'This download is not paused.'),
    cancel: async () => requireSuccess(await desktop.sendAndReceive(LLAMACPP_IPC_CHANNELS.CANCEL_MODEL_DOWNLOAD, { modelId: key }), 'Failed to cancel LLaMA.cpp model download'),
  }
}

function describe({ phase, ...progress }: HFDownloadProgress): Partial<InstallJob> {
  return {
    phase: phase === 'finalizing' ? 'activating' : phase,
    overallPercent: progress.overallPercentage ?? progress.percentage ?? undefined,
    bytesDownloaded: progress.overallDownloadedBytes,
    bytesTotal: progress.overallTotalBytes ?? undefined,
    speedBps: progress.overallSpeed ?? undefined,
    etaSeconds: progress.etaSeconds ?? undefined,
    currentFile: progress.fileName,
  }
}

/** The model files that the llama.cpp server can use, and those on their way. */
export const useLlamaCppModelsStore = defineStore('llamaCppModels', () => {
  const jobs = useInstallJobsStore()
  const service = useLlamaCppServiceStore()
  const begun = useBegunInstallsStore()
  const installed = shallowRef<InstalledLocalModel[]>([])
  const hasLoaded = ref(false)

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
    hasLoaded.value = true
    return answer
  }

  /** After anything that brings or takes models: chats find them, and the server starts them as they are set. */
  async function checkModels(): Promise<void> {
    await Promise.all([refresh(), service.refresh()])
    await syncLlamaCppModelsWithDatabase({ mayAdd: true });
    (await Result.from(regenerateModelConfigs)).unwrap(undefined, error => logError('Failed to regenerate model configs', error))
  }

  /** Ends with the download, which may take hours; its job tells how it goes on. */
  async function installModel(request: LlamaCppInstall): Promise<Result<undefined>> {
    const key = downloadKeyOf(request)
    const { modelId, downloadUrl, projector, label = modelLabelOf(key) } = request
    const controls = { ...downloadControls(key), retry: () => void installModel(request) }
    if (!jobs.begin({ jobId: key, displayName: label, engine: 'llamacpp', source: 'huggingface', format: 'gguf' }, controls))
      return Result.err(new Error('Model download already in progress'))
    begun.remember(key, request)

    const ended = await Result.from(() => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.DOWNLOAD_MODEL, { modelId, downloadUrl, projector }))
    // Without an answer it may go on.
    if (ended.isOk)
      begun.forget(key)
    const answer = ended.unwrap(value => value, error => ({ status: 500, message: error.message, data: undefined }))
    // A cancelled download is no failure, it only brings no model.
    if (!answer.data && (answer.status === 200 || jobs.find(key)?.phase === 'cancelling')) {
      jobs.remove(key)
      return Result.ok()
    }
    if (answer.status !== 200) {
      const message = answer.message || 'Failed to download LLaMA.cpp model'
      jobs.fail(key, message)
      return Result.err(new Error(message))
    }
    await checkModels()
    jobs.finish(key)
    return Result.ok()
  }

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

  /** Of a file on this machine, which is linked and not copied where that can be. Tells whether it is new here, or what else there is to say. */
  function importFile(filePath: string): Promise<Result<{ isNew: boolean, message?: string }>> {
    return Result.from(async () => {
      const answer = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.IMPORT_LOCAL_FILE, { filePath })
      requireSuccess(answer, 'Failed to import local file')
      await checkModels()
      return { isNew: answer.data?.outcome !== 'unchanged', message: answer.message }
    })
  }

  function listen(): void {
    requireDesktopApi().on(LLAMACPP_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, (_, { modelId, downloadUrl, progress }) => {
      const key = downloadUrl || modelId
      if (jobs.update(key, describe(progress)) || (progress.phase !== 'preparing' && progress.phase !== 'downloading'))
        return
      // Begun before the page was loaded anew, or its answer was lost. Who asks for it again waits for the same download.
      void installModel(begun.requests[key] ?? { modelId, ...downloadUrl !== modelId && { downloadUrl }, label: jobs.find(key)?.displayName })
    })
  }

  const findInstalled = (reference: string) => installed.value.filter(({ id }) => isFileOf(reference, id))

  /** Answers whether the model has come while no page was there. Who joins a paused download wakes it, so it is paused again. */
  async function takeUp(key: string, request: LlamaCppInstall): Promise<boolean> {
    const { pause, resume } = downloadControls(key)
    const wasPaused = (await Result.from(resume!)).isOk
    // It has told of itself meanwhile.
    if (!wasPaused && jobs.jobs.some(({ jobId }) => jobId === key))
      return false
    const isThere = findInstalled(key).length > 0
    // What a model needs beside its own file may still be coming.
    if (wasPaused || (isThere && (await Result.from(pause!)).isOk)) {
      void installModel(request)
      if (wasPaused)
        await jobs.pause(key)
      return false
    }
    if (isThere)
      begun.forget(key)
    return isThere
  }

  /** Once per page, for what an earlier one has begun. Downloads that run tell of themselves. */
  async function takeUpBegun(): Promise<void> {
    const requests = Object.entries(begun.requests)
    if (requests.length === 0)
      return
    await refresh()
    if ((await Promise.all(requests.map(request => takeUp(...request)))).includes(true))
      await checkModels()
  }

  return {
    installed,
    hasLoaded,
    refresh,
    checkModels,
    installModel,
    uninstallModel,
    importFile,
    /** The files that a reference names: one, or all of its repository. */
    findInstalled,
    listen,
    takeUpBegun,
  }
})
