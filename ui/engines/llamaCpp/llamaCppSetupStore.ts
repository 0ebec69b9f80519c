import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineSetupResult, LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { EngineSetup } from '#ui/models/discovery/localEngines.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { deferToast } from '#ui/core/deferredToast.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { useBegunInstallsStore } from './begunInstallsStore.ts'
import { downloadControls, useLlamaCppModelsStore } from './llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { modelLabelOf } from './modelOrigin.ts'

interface Build { variant?: LlamaCppVariant, localArchivePaths?: LocalArchivePaths }

/** `modelToPull` is a repository, one file of it, or its address. */
export interface LlamaCppSetup extends EngineSetup, Build { projector?: string }

/** The job of an engine that comes without a model. */
const ENGINE_JOB = 'setup:llamacpp'

/** Brings the llama.cpp server to this machine, and newer ones in its place. */
export const useLlamaCppSetupStore = defineStore('llamaCppSetup', () => {
  const server = useLlamaCppServiceStore()
  const models = useLlamaCppModelsStore()
  const jobs = useInstallJobsStore()
  const begun = useBegunInstallsStore()
  /** The server's archive is on its way; without `percent` it has not begun to come. */
  const installation = ref<{ isUpdate: boolean, percent?: number }>()
  /** The setup that this page has begun; it began others before it was loaded anew. */
  let run: { jobId: string, isQuiet?: boolean } | undefined

  /** Ends when the setup has begun. */
  async function startLlamaCppSetup(setup: LlamaCppSetup = {}): Promise<Result<undefined>> {
    const { modelToPull, modelLabel, projector, variant, localArchivePaths, skipSuccessToast } = setup
    const jobId = modelToPull ?? ENGINE_JOB
    const controls = { ...modelToPull && downloadControls(modelToPull), retry: () => void startLlamaCppSetup(setup) }
    const displayName = modelToPull ? modelLabel ?? modelLabelOf(modelToPull) : 'LLaMA.cpp'
    if (run || installation.value || !jobs.begin({ jobId, displayName, engine: 'llamacpp', phase: 'settingUpService' }, controls))
      return Result.err(new Error(t('sharedService.setup.alreadyRunning', { engine: 'LLaMA.cpp' })))
    run = { jobId, isQuiet: skipSuccessToast }
    if (modelToPull)
      begun.remember(jobId, { modelId: modelToPull, projector, label: displayName })
    installation.value = { isUpdate: false }
    server.problem = ''
    requireDesktopApi().send(LLAMACPP_IPC_CHANNELS.START_SETUP, { setupType: 'llamacpp', forceInstall: false, modelToPull, projector, variant, localArchivePaths })
    return Result.ok()
  }

  function forceUpdateLlamaCppService(build: Build = {}): void {
    if (run || installation.value)
      return
    installation.value = { isUpdate: true }
    server.problem = ''
    requireDesktopApi().send(LLAMACPP_IPC_CHANNELS.FORCE_UPDATE, build)
  }

  function onProgress(progress: number): void {
    const percent = Math.round(Math.min(100, Math.max(0, progress)))
    installation.value = { isUpdate: installation.value?.isUpdate ?? server.isInstalled, percent }
    if (run)
      jobs.update(run.jobId, { overallPercent: percent })
  }

  async function onInstalled({ status, message }: IpcStatusResult): Promise<void> {
    if (status === 200 && run)
      jobs.update(run.jobId, { phase: 'preparing', overallPercent: 0 })
    await server.refresh()
    installation.value = undefined
    if (status !== 200)
      server.problem = message ?? ''
  }

  async function onSetUp({ status, message = '' }: EngineSetupResult): Promise<void> {
    const ended = run
    run = undefined
    installation.value = undefined
    await models.checkModels()
    if (!ended)
      return
    begun.forget(ended.jobId)
    if (status === 200) {
      jobs.finish(ended.jobId)
      if (!ended.isQuiet)
        deferToast({ severity: 'success', summary: 'onboard.desktop.setupLlamaCpp.successMessage.summary', detail: 'onboard.desktop.setupLlamaCpp.successMessage.detail', localize: true, life: 8000 })
    }
    else if (status === 499) {
      jobs.remove(ended.jobId)
    }
    else {
      logError('LLaMA.cpp setup failed', message)
      jobs.fail(ended.jobId, message)
    }
  }

  async function onUpdated({ status, message }: IpcStatusResult): Promise<void> {
    installation.value = undefined
    await models.checkModels()
    if (status === 200)
      return tellDone(t('sharedService.update.done', { service: t('llamacppService'), version: server.info?.serviceVersion }), 5000)
    logError('LLaMA.cpp service force update failed', message)
    server.problem = message ?? ''
    tellError(t('sharedService.update.failed', { service: t('llamacppService') }), 8000)
  }

  /** What was begun may have ended unheard. If it goes on, its next message says so. */
  function onReconnected(): void {
    installation.value = undefined
    if (run)
      jobs.fail(run.jobId, t('sharedService.connectionLost'))
    run = undefined
    void server.refresh()
  }

  function listen(): void {
    const desktop = requireDesktopApi()
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, (_, { progress }) => onProgress(progress))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_INSTALL_COMPLETE, (_, result) => void onInstalled(result))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_SETUP_COMPLETE, (_, result) => void onSetUp(result))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, (_, result) => void onUpdated(result))
    desktop.on('desktopConnectionChanged', (_, { isOpen }) => isOpen && onReconnected())
  }

  return { installation, startLlamaCppSetup, forceUpdateLlamaCppService, listen }
})
