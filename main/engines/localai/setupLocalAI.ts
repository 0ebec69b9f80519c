import type { LocalAIInstallRequest, LocalAISetupRequest } from '#shared/channels/localAI.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { NotifyToWindow } from '../../shell/channelRegistry.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { LocalAIService, LocalAIStart, LocalAIStarted } from './localAIService.ts'
import type { LocalAISettings } from './localAISettings.ts'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { createJoinedTasks } from '../process/joinedTasks.ts'
import { ollamaServer } from './ollamaServer.ts'

interface SetupOptions {
  service: Pick<LocalAIService, 'installAndStart' | 'ensureRunning'>
  settings: Pick<LocalAISettings, 'read'>
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

/** Installations that the page begins and then only hears of. Each ends with one event, whatever happens. */
export function createLocalAISetup({ service, settings, notifyToWindow, log }: SetupOptions) {
  const joined = createJoinedTasks()
  const pulls = new Set<AbortController>()
  /** Called off while no model was on its way yet: the next one does not come. */
  let isCancelledEarly = false

  const installAndStart = (request: LocalAIStart): Promise<IpcStatusResult<LocalAIStarted>> => service.installAndStart({
    ...request,
    onProgress: percent => notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, percent),
  }).catch((error: Error) => ({ status: 500, message: error.message || 'Failed to install Local AI Service' }))

  async function pull(model: string, port: number): Promise<IpcStatusResult> {
    notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, 100)
    notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, { status: 'preparing', phase: 'preparing', completed: 0, total: 1 })
    if (isCancelledEarly) {
      isCancelledEarly = false
      return { status: 499, message: 'Download cancelled' }
    }
    const controller = new AbortController()
    pulls.add(controller)
    try {
      await ollamaServer({ baseURL: `http://127.0.0.1:${port}` }).pull(model, {
        signal: controller.signal,
        onProgress(progress) {
          if (progress.status.includes('pulling') && progress.digest)
            notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, progress)
          else if (progress.status === 'success')
            notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_MODEL_DOWNLOAD_COMPLETE, progress)
        },
      })
      return { status: 200, message: `Local AI Service setup complete, model ${model} pulled successfully` }
    }
    catch (error) {
      log.warn(controller.signal.aborted ? `The download of ${model} was cancelled` : `Failed to pull model ${model}:`, error)
      return { status: 500, message: `Failed to download model ${model}` }
    }
    finally {
      pulls.delete(controller)
    }
  }

  async function setUp({ setupType, customModelsPath, modelToPull, archType, forceInstall, localArchivePaths }: LocalAISetupRequest): Promise<void> {
    const isFromArchive = setupType === 'localArchive'
    const modelsPath = isFromArchive || setupType === 'localAI' ? settings.read().modelsPath : setupType === 'customModelsPath' ? customModelsPath : undefined
    const finish = ({ status, message }: IpcStatusResult, host?: string) => notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_SETUP_COMPLETE, {
      status,
      message,
      data: { modelsPath, setupType, ...host && { modelToPull, host }, ...status === 499 && { cancelled: true } },
    })
    if (!modelsPath)
      return finish({ status: 400, message: 'No models path provided or could not start Local AI Service' })
    if (isFromArchive && !localArchivePaths?.primary)
      return finish({ status: 400, message: 'Local archive installation requires archive files to be selected' })

    const started = await installAndStart({ modelsPath, archType, forceInstall, localArchivePaths: isFromArchive ? localArchivePaths : undefined })
    if (!started.data)
      return finish(started)
    const { host, port } = started.data
    if (!modelToPull)
      return finish({ status: 200, message: 'Local AI Service setup complete, no model to pull specified' }, host)
    if (setupType === 'customModelsPath')
      return finish({ status: 200, message: 'Local AI Service setup complete, no model pulled as custom models path was provided' }, host)
    finish(await pull(modelToPull, port), host)
  }

  return {
    setUp: (request: LocalAISetupRequest) => joined(() => setUp(request), 'setup', request),

    install: (request: LocalAIInstallRequest = {}) => joined(async () => {
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALL_COMPLETE, await installAndStart(request))
    }, 'install', request),

    forceUpdate: (request: LocalAIInstallRequest = {}) => joined(async () => {
      const { message, data } = await installAndStart({ ...request, forceInstall: true })
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, data
        ? { status: 200, message: 'Local AI Service force update complete', data: { host: data.host } }
        : { status: 500, message: message ?? 'Failed to start Local AI Service during force update' })
    }, 'update', request),

    /** For a model that is on its way to it. Answers its address. */
    async ensureRunning(onProgress: (percent: number) => void): Promise<string> {
      const { status, message, data } = await service.ensureRunning({
        onProgress(percent) {
          notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, percent)
          onProgress(percent)
        },
      })
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALL_COMPLETE, { status, message, data })
      if (!data)
        throw new Error(message)
      return `http://127.0.0.1:${data.port}`
    },

    cancelPull(): IpcStatusResult {
      if (pulls.size === 0) {
        isCancelledEarly = true
        return { status: 200, message: 'Cancel registered' }
      }
      pulls.forEach(controller => controller.abort())
      return { status: 200, message: 'Model pull cancelled' }
    },
  }
}
