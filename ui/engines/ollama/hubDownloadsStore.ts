import type { ModelHubDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { InstallJob, JobControls } from '../jobs/installJobsStore.ts'
import type { ModelToInstall } from '../localEngine.ts'
import { defineStore } from 'pinia'
import { MODEL_HUB_IPC_CHANNELS as HUB } from '#shared/channels/modelHub.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { defineBegunInstalls } from '../jobs/begunInstalls.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { findOllamaModel } from './findOllamaModel.ts'
import { isHubFile } from './isHubFile.ts'
import { ollamaAddressOf } from './ollamaServer.ts'

interface OllamaDownload extends Pick<ModelToInstall, 'reference' | 'label' | 'projector'> {
  /** The provider of a server elsewhere; else the model is for this machine. */
  providerId?: string
}

export const jobIdOf = ({ reference, providerId = 'localai' }: Pick<OllamaDownload, 'reference' | 'providerId'>): string => `${providerId}:${reference}`

/** By these a reloaded page finds downloads that have broken off meanwhile. */
const useBegunDownloadsStore = defineBegunInstalls<OllamaDownload>('ollama')

const hasEnded = ({ phase }: Pick<InstallJob, 'phase'>): boolean => phase === 'done' || phase === 'error' || phase === 'cancelled'

function requireSuccess({ status, message }: { status: number, message?: string }): void {
  if (status !== 200)
    throw new Error(message)
}

/**
 * Models on their way to Ollama, on this machine and elsewhere. The desktop process brings them and tells how they go on,
 * whichever page is there: a download ends with its last record and not with an answer.
 */
export const useHubDownloadsStore = defineStore('hubDownloads', () => {
  const jobs = useInstallJobsStore()
  const registry = useLanguageModelsRegistryStore()
  const begun = useBegunDownloadsStore()
  /** Callers that wait for the end of a job, by the job's id. */
  const waiting = new Map<string, (ended: Result<boolean>) => void>()
  const findProvider = (providerId?: string) =>
    registry.availableLanguageModelInferenceProviders.find(({ id, metadata }) => providerId ? id === providerId : metadata.providerId === 'vornLocal')
  /** Makes chats find a new model of this machine. */
  let checkLocalModels = async (): Promise<unknown> => registry.loadLanguageModels(true)

  function controlsOf(request: OllamaDownload): JobControls {
    const jobId = jobIdOf(request)
    const desktop = requireDesktopApi()
    return {
      ...isHubFile(request.reference) && {
        pause: async () => requireSuccess(await desktop.sendAndReceive(HUB.PAUSE_DOWNLOAD, { jobId })),
        resume: async () => requireSuccess(await desktop.sendAndReceive(HUB.RESUME_DOWNLOAD, { jobId })),
      },
      async cancel() {
        requireSuccess(await desktop.sendAndReceive(HUB.CANCEL_DOWNLOAD, { modelId: jobId, modelUrl: request.reference }))
        begun.forget(jobId)
      },
      retry: () => void download(request),
    }
  }

  function begin(request: OllamaDownload, startedAt = Date.now()): boolean {
    const { reference, label, providerId } = request
    return jobs.begin({
      jobId: jobIdOf(request),
      modelId: reference,
      displayName: label,
      engine: 'localai',
      ...isHubFile(reference) ? { source: 'huggingface', format: 'gguf' } : { source: 'ollama', format: 'ollama' },
      installTarget: providerId ? 'remote' : 'local',
      providerId,
      startedAt,
    }, controlsOf(request))
  }

  function end(jobId: string, ended: Result<boolean>): void {
    const answer = waiting.get(jobId)
    waiting.delete(jobId)
    const request = begun.requests[jobId]
    begun.forget(jobId)
    if (ended.isErr) {
      jobs.fail(jobId, ended.error.message)
      if (request)
        begun.remember(jobId, request, ended.error.message)
    }
    else if (ended.value) {
      jobs.finish(jobId)
    }
    else {
      jobs.remove(jobId)
    }
    answer?.(ended)
  }

  async function listRemoteModels(providerId: string): Promise<void> {
    await registry.loadLanguageModels(true)
    await registry.ensureInferenceProvidersReady(providerId)
  }

  async function listAnew(providerId?: string): Promise<void> {
    const listed = await Result.from(() => providerId ? listRemoteModels(providerId) : checkLocalModels())
    if (listed.isErr)
      logError('The models were not listed anew', listed.error)
  }

  async function hear({ jobId = '', modelId, displayName = modelId, phase, errorMessage, providerId, ...progress }: ModelHubDownloadProgress): Promise<void> {
    // The stores of the other engines follow their own downloads.
    if (progress.engine !== 'localai')
      return
    const known = jobs.find(jobId)
    if ((!known || hasEnded(known)) && hasEnded({ phase }))
      return
    begin({ reference: modelId, label: displayName, providerId })
    if (phase === 'error')
      return end(jobId, Result.err(new Error(errorMessage)))
    if (phase === 'cancelled')
      return end(jobId, Result.ok(false))
    if (phase !== 'done') {
      const { overallPercent, bytesDownloaded, bytesTotal, speedBps, etaSeconds, currentFile } = progress
      return void jobs.update(jobId, { phase, overallPercent, bytesDownloaded, bytesTotal, speedBps, etaSeconds, currentFile })
    }
    jobs.update(jobId, { phase: 'activating', overallPercent: 100 })
    await listAnew(providerId)
    end(jobId, Result.ok(true))
  }

  function targetOf(providerId: string) {
    const provider = findProvider(providerId)
    if (!provider)
      throw new Error('This workspace has no provider for that server')
    return { providerId, ...ollamaAddressOf(provider) }
  }

  /** Returns whether the model has arrived, false after a cancelled download. */
  async function download(request: OllamaDownload): Promise<Result<boolean>> {
    const { reference, label, projector, providerId } = request
    const jobId = jobIdOf(request)
    if (!begin(request))
      return Result.err(new Error('Model download already in progress'))
    begun.remember(jobId, request)
    const ended = Promise.withResolvers<Result<boolean>>()
    waiting.set(jobId, ended.resolve)
    const target = await Result.from(() => providerId ? targetOf(providerId) : undefined)
    if (target.isErr) {
      end(jobId, Result.err(target.error))
      return ended.promise
    }
    const asked = await Result.from(() => requireDesktopApi().sendAndReceive(HUB.DOWNLOAD_MODEL, {
      modelId: reference,
      modelUrl: reference,
      jobId,
      displayName: label,
      engine: 'localai',
      source: isHubFile(reference) ? 'huggingface' : 'ollama',
      projector,
      ...target.value ? { targetOllama: target.value } : { setUpEngine: true },
    }))
    // Ends a refused download, which no event does. Others go on after a lost connection, and can go on after the program's end (503).
    if (asked.isOk && ![200, 503].includes(asked.value.status))
      end(jobId, Result.err(new Error(asked.value.message)))
    return ended.promise
  }

  /** What runs in the desktop process and what this page shows may differ after a reload or a lost connection. */
  async function compare(): Promise<void> {
    // Read before the request, whose answer may lack downloads that begin meanwhile.
    const shown = jobs.jobs.filter(({ engine, source }) => engine === 'localai' && source)
    const running = await requireDesktopApi().get(HUB.LIST_DOWNLOADS)
    running.forEach(record => void hear(record))
    for (const job of shown) {
      if (!hasEnded(job) && !running.some(({ jobId }) => jobId === job.jobId))
        void endUnheard(job)
    }
  }

  async function endUnheard({ jobId, modelId, providerId }: InstallJob): Promise<void> {
    await listAnew(providerId)
    end(jobId, findOllamaModel(findProvider(providerId), modelId) ? Result.ok(true) : Result.err(new Error(t('sharedService.connectionLost'))))
  }

  /** Shows downloads that are neither installed nor running, so that the user can continue them. Call this once the servers have listed their models. */
  function showInterrupted(): void {
    for (const [jobId, request] of Object.entries(begun.requests)) {
      const provider = findProvider(request.providerId)
      const job = jobs.find(jobId)
      // Another workspace has the provider of its server.
      if ((request.providerId && !provider) || (job && !hasEnded(job)))
        continue
      if (findOllamaModel(provider, request.reference))
        begun.forget(jobId)
      else if (begin(request))
        end(jobId, Result.err(new Error(request.problem ?? t('modelHub.localModels.job.interrupted'))))
    }
  }

  return {
    download,
    showInterrupted,
    listen(check: typeof checkLocalModels): void {
      checkLocalModels = check
      const desktop = requireDesktopApi()
      desktop.on(HUB.ON_DOWNLOAD_PROGRESS, (_, progress) => void hear(progress))
      desktop.on('desktopConnectionChanged', (_, { isOpen }) => isOpen && void compare())
      void compare()
    },
  }
})
