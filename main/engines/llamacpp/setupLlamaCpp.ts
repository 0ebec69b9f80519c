import type { LlamaCppMessages, LlamaCppSetupRequest } from '#shared/channels/llamaCpp.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { NotifyToWindow } from '../../shell/channelRegistry.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { LlamaCppService, LlamaCppStart, LlamaCppStarted } from './llamaCppService.ts'
import type { LlamaCppSettings } from './llamaCppSettings.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'

interface SetupOptions {
  service: Pick<LlamaCppService, 'installAndStart'>
  settings: LlamaCppSettings
  /** Without data the user has called it off. */
  downloadModel: (request: { modelId: string, projector?: string }) => Promise<IpcStatusResult<{ modelPath: string }>>
  /** Whether it was called off while the engine was being installed. Tells it once. */
  wasCancelledEarly: (modelId: string) => boolean
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

type ForceUpdate = NonNullable<Parameters<LlamaCppMessages[typeof LLAMACPP_IPC_CHANNELS.FORCE_UPDATE]>[0]>

const CANCELLED = { status: 499, message: 'Download cancelled' }

/** Installations that the page begins and then only hears of. Each ends with one event, whatever happens. */
export function createLlamaCppSetup({ service, settings, downloadModel, wasCancelledEarly, notifyToWindow, log }: SetupOptions) {
  /** A page that was loaded anew begins the same once more, and joins it. */
  const running = new Set<string>()

  async function joined(task: () => Promise<void>, ...description: unknown[]): Promise<void> {
    const key = JSON.stringify(description)
    if (running.has(key))
      return
    running.add(key)
    await task().finally(() => running.delete(key))
  }

  async function installAndStart(request: LlamaCppStart): Promise<IpcStatusResult<LlamaCppStarted>> {
    const result = await service.installAndStart({
      ...request,
      onProgress(progress) {
        notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, progress)
        notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, { progress })
      },
    }).catch((error: Error): IpcStatusResult<LlamaCppStarted> => ({ status: 500, message: error.message || 'Failed to install LLaMA.cpp Service' }))
    notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_INSTALL_COMPLETE, { status: result.status, message: result.message ?? '' })
    return result
  }

  async function bringModel(modelId: string, projector: string | undefined): Promise<IpcStatusResult> {
    if (wasCancelledEarly(modelId))
      return CANCELLED
    const { status, message, data } = await downloadModel({ modelId, projector }).catch((error: Error): IpcStatusResult => {
      log.error(`Unexpected error downloading LLaMA.cpp model ${modelId}:`, error)
      return { status: 500 }
    })
    if (status === 200)
      return data ? { status } : CANCELLED
    return { status, message: message || `Failed to download LLaMA.cpp model ${modelId}` }
  }

  async function setUp({ setupType, customModelsPath, modelToPull, modelFile, variant, forceInstall, localArchivePaths, projector }: LlamaCppSetupRequest): Promise<void> {
    const target = modelToPull || modelFile
    const modelsPath = setupType === 'llamacpp' ? settings.read().modelsPath : setupType === 'customModelsPath' ? customModelsPath : undefined

    async function attempt(): Promise<IpcStatusResult<{ host: string }>> {
      if (!modelsPath) {
        log.warn('No models path provided')
        settings.update({ modelsPath: undefined })
        return { status: 400, message: 'No models path provided' }
      }
      settings.update({ modelsPath, ...variant && { variant } })
      const started = await installAndStart({ variant, forceInstall, localArchivePaths })
      if (started.status !== 200)
        return started
      const model: IpcStatusResult = target && setupType === 'llamacpp' ? await bringModel(target, projector) : { status: 200 }
      const message = model.status === 200 ? `LLaMA.cpp Service setup complete${target ? ` with model ${target}` : ''}` : model.message
      return { status: model.status, message, data: started.data }
    }

    // Not even the settings can be written when the disk is full.
    const { status, message, data } = await attempt().catch((error: Error): IpcStatusResult<{ host: string }> => ({ status: 500, message: error.message }))
    notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_SETUP_COMPLETE, {
      status,
      message,
      data: { modelsPath: modelsPath ?? '', setupType, modelFile: target, host: data?.host, ...status === 499 && { cancelled: true } },
    })
  }

  return {
    setUp: (request: LlamaCppSetupRequest) => joined(() => setUp(request), 'setup', request),

    forceUpdate: (request: ForceUpdate = {}) => joined(async () => {
      const { status, message, data } = await installAndStart({ ...request, forceInstall: true })
      notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, status === 200
        ? { status, message: 'LLaMA.cpp Service force update complete', data }
        : { status: 500, message: message ?? 'Failed to start LLaMA.cpp Service during force update' })
    }, 'update', request),
  }
}
