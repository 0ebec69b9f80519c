import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { JobControls } from './installJobsStore.ts'
import { computed, ref } from 'vue'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { engineLooks } from '../engineLooks.ts'
import { useInstallJobsStore } from './installJobsStore.ts'

/** An engine may come with its first model. */
export interface SetupWithModel {
  /** A repository, one file of it, or its address. */
  modelToPull?: string
  modelLabel?: string
  projector?: string
  /** For callers that tell of the end themselves. */
  skipSuccessToast?: boolean
}

interface FirstModel { modelId: string, projector?: string, label?: string }

interface EngineSetupOptions<Build> {
  engine: ModelEngine
  /** The engine's store. */
  service: { readonly isInstalled: boolean, readonly info?: { serviceVersion?: string }, problem: string, refresh: () => Promise<unknown> }
  labelOfModel: (modelId: string) => string
  controlsOfModel: (modelId: string) => JobControls
  begun: { requests: Record<string, FirstModel>, remember: (key: string, request: FirstModel, problem?: string) => void, forget: (key: string) => void }
  checkModels: () => Promise<unknown>
  /** Requests to the desktop process, which answers by events. `build` holds what only this engine takes. */
  sendSetup: (request: { modelToPull?: string, projector?: string }, build: Build) => void
  sendUpdate: (build: Build) => void
  /** Shown once the first setup has ended; keys below it name its texts. */
  successMessage: string
}

/** The job of an engine that comes without a model. */
export const engineJobOf = (engine: ModelEngine) => `setup:${engine}`

/** Brings an engine to this machine, and newer ones in its place. */
export function createEngineSetup<Build extends object>(
  { engine, service, labelOfModel, controlsOfModel, begun, checkModels, sendSetup, sendUpdate, successMessage }: EngineSetupOptions<Build>,
) {
  const jobs = useInstallJobsStore()
  const { label, service: serviceKey } = engineLooks[engine]
  const engineJobId = engineJobOf(engine)
  /** The engine's archive is being downloaded; without `percent` nothing has arrived yet. After a reload `isUpdate` is unknown. */
  const coming = ref<{ isUpdate?: boolean, percent?: number }>()
  /** After a reload, a model that waits for the engine shows the installation before its next progress does. */
  const installation = computed(() => {
    const job = jobs.activeJobs.find(job => job.engine === engine && job.installTarget === 'local' && job.phase === 'settingUpService')
    if (!coming.value)
      return job && { isUpdate: false, percent: job.overallPercent }
    const { isUpdate = !service.info || service.isInstalled, percent } = coming.value
    return { isUpdate, percent }
  })
  /** The setup that this page has begun since it was loaded. */
  let run: { jobId: string, isQuiet?: boolean } | undefined

  /** Ends when the setup has begun. */
  async function startSetup({ modelToPull, modelLabel, projector, skipSuccessToast }: SetupWithModel, build: Build): Promise<Result<undefined>> {
    // An engine may also come without a model.
    const jobId = modelToPull ?? engineJobId
    const ofModel = modelToPull ? controlsOfModel(modelToPull) : undefined
    /** Cancels the model alone: the engine is still being installed, but nobody has to wait for it. */
    async function cancel(): Promise<void> {
      await ofModel?.cancel?.()
      if (!coming.value)
        return
      jobs.remove(jobId)
      // The model may be requested again while the engine is still being installed.
      run &&= { ...run, jobId: engineJobId }
    }
    const controls = { ...ofModel && { ...ofModel, cancel }, retry: () => void startSetup({ modelToPull, modelLabel, projector, skipSuccessToast }, build) }
    const displayName = modelToPull ? modelLabel ?? labelOfModel(modelToPull) : label
    if (run || installation.value || !jobs.begin({ jobId, displayName, engine, phase: 'settingUpService' }, controls))
      return Result.err(new Error(t('sharedService.setup.alreadyRunning', { engine: label })))
    run = { jobId, isQuiet: skipSuccessToast }
    if (modelToPull)
      begun.remember(jobId, { modelId: modelToPull, projector, label: displayName })
    coming.value = { isUpdate: false }
    service.problem = ''
    sendSetup({ modelToPull, projector }, build)
    return Result.ok()
  }

  function forceUpdate(build: Build): void {
    if (run || installation.value)
      return
    coming.value = { isUpdate: true }
    service.problem = ''
    sendUpdate(build)
  }

  function onProgress(progress: number): void {
    const percent = Math.round(Math.min(100, Math.max(0, progress)))
    coming.value = { isUpdate: coming.value?.isUpdate, percent }
    if (run)
      jobs.update(run.jobId, { overallPercent: percent })
  }

  async function onInstalled({ status, message }: IpcStatusResult): Promise<void> {
    if (status === 200 && run)
      jobs.update(run.jobId, { phase: 'preparing', overallPercent: 0 })
    await service.refresh()
    coming.value = undefined
    if (status !== 200)
      service.problem = message ?? ''
  }

  async function onSetUp({ status, message = '' }: IpcStatusResult): Promise<void> {
    const ended = run
    run = undefined
    coming.value = undefined
    await checkModels()
    if (!ended)
      return
    const model = begun.requests[ended.jobId]
    // If the program's end has cut the model's download, the next start can go on with it.
    if (status !== 503)
      begun.forget(ended.jobId)
    if (status === 200) {
      jobs.finish(ended.jobId)
      if (!ended.isQuiet)
        deferToast({ severity: 'success', summary: `${successMessage}.summary`, detail: `${successMessage}.detail`, localize: true, life: 8000 })
    }
    else if (status === 499) {
      jobs.remove(ended.jobId)
    }
    else {
      logError(`${label} setup failed`, message)
      jobs.fail(ended.jobId, message)
      // The user may have left the page that shows the job, or wait for other models that need the engine.
      const isAwaited = model !== undefined || jobs.activeJobs.some(job => job.engine === engine && job.installTarget === 'local')
      if (isAwaited && status !== 503)
        tellError(model ? t('modelHub.localModels.installFailed', { model: model.label, reason: message }) : message, 8000)
      // A part of the model may have arrived after the engine.
      if (model && status !== 503 && service.isInstalled)
        begun.remember(ended.jobId, model, message)
    }
  }

  async function onUpdated({ status, message }: IpcStatusResult): Promise<void> {
    coming.value = undefined
    await checkModels()
    if (status === 200)
      return tellDone(t('sharedService.update.done', { service: t(serviceKey), version: service.info?.serviceVersion }), 5000)
    logError(`${label} service force update failed`, message)
    service.problem = message ?? ''
    tellError(t('sharedService.update.failed', { service: t(serviceKey) }), 8000)
  }

  /** The installation may have ended while the connection was lost. If it goes on, its next event shows it again. */
  function onReconnected(): void {
    coming.value = undefined
    if (run)
      jobs.fail(run.jobId, t('sharedService.connectionLost'))
    run = undefined
    void service.refresh()
  }

  return {
    installation,
    startSetup,
    forceUpdate,
    onProgress,
    onInstalled,
    onSetUp,
    onUpdated,
    listenForReconnection: () => requireDesktopApi().on('desktopConnectionChanged', (_, { isOpen }) => isOpen && onReconnected()),
  }
}
