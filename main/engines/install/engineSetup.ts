/*
 * Installs and starts an engine, optionally fetches a model afterwards, and reports the outcome
 * through the `tell` callbacks instead of return values. Both entry points share `install`, which
 * tells its own result first; the closing event of a setup or a forced update follows it.
 * Rejections of the installer and of the download become status objects, so later steps only
 * compare `status` with 200.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineSetupRequest, EngineSetupResult } from '#shared/engines/engineSetup.ts'
import type { EngineDownloads } from '../modelhub/engineDownloads.ts'
import { createJoinedTasks } from '../process/joinedTasks.ts'

interface EngineStarted { host: string, port: number }

interface SetupOptions<Build> {
  /** As users know the engine. */
  name: string
  installAndStart: (request: Build & { forceInstall?: boolean, onProgress: (percent: number) => void }) => Promise<IpcStatusResult<EngineStarted>>
  settings: { read: () => { modelsPath: string }, update: (changes: { modelsPath?: string }) => void }
  downloads: Pick<EngineDownloads, 'download' | 'want'>
  tell: {
    progress: (percent: number) => void
    installed: (result: IpcStatusResult) => void
    setUp: (result: EngineSetupResult) => void
    updated: (result: IpcStatusResult) => void
  }
  log: DesktopLogger
}

export interface SetupRequest extends EngineSetupRequest {
  /** The file that lets the model see pictures, by its path in the repository. */
  projector?: string
}

/**
 * Stands for a download that ended with status 200 but brought no data. The 499 travels through
 * `attempt` to the final event, where it adds `cancelled: true`.
 */
const CANCELLED = { status: 499, message: 'Download cancelled' }

/** Installations that the page begins without waiting for an answer. Each ends with one event, whatever happens. `Build` is what only this engine takes. */
export function createEngineSetup<Build extends object>({ name, installAndStart, settings, downloads, tell, log }: SetupOptions<Build>) {
  const joined = createJoinedTasks()

  async function install(build: Build, forceInstall?: boolean): Promise<IpcStatusResult<EngineStarted>> {
    // The spread comes first, so a `forceInstall` or `onProgress` inside `build` cannot override
    // the ones given here.
    const result = await installAndStart({ ...build, forceInstall, onProgress: tell.progress })
      .catch((error: Error): IpcStatusResult<EngineStarted> => ({ status: 500, message: error.message || `Failed to install ${name} Service` }))
    tell.installed({ status: result.status, message: result.message ?? '' })
    return result
  }

  async function bringModel(modelId: string, projector: string | undefined, signal: AbortSignal): Promise<IpcStatusResult> {
    const { status, message, data } = await downloads.download({ modelId, projector, signal }).catch((error: Error): IpcStatusResult => {
      // The error's own text goes to the log only; without a message here, the general one below
      // is used.
      log.error(`Unexpected error downloading ${name} model ${modelId}:`, error)
      return { status: 500 }
    })
    if (status === 200)
      return data ? { status } : CANCELLED
    return { status, message: message || `Failed to download ${name} model ${modelId}` }
  }

  async function setUp({ modelToPull, forceInstall, projector }: SetupRequest, build: Build): Promise<void> {
    const { modelsPath } = settings.read()
    // Taken before the installation starts, because its result is the signal that `bringModel`
    // hands to the download once the engine runs.
    const wish = modelToPull && downloads.want(modelToPull)

    async function attempt(): Promise<IpcStatusResult<EngineStarted>> {
      // Inside `attempt`, so that a failed write ends in the `catch` below and still leads to the
      // final event.
      settings.update({ modelsPath })
      const started = await install(build, forceInstall)
      if (started.status !== 200)
        return started
      const model: IpcStatusResult = wish ? await bringModel(modelToPull, projector, wish) : { status: 200 }
      const message = model.status === 200 ? `${name} Service setup complete${modelToPull ? ` with model ${modelToPull}` : ''}` : model.message
      // The engine runs even if the model failed: with an install of 200 and a download of 500,
      // the event carries 500 together with host and port.
      return { status: model.status, message, data: started.data }
    }

    // Not even the settings can be written when the disk is full.
    const { status, message, data } = await attempt().catch((error: Error): IpcStatusResult<EngineStarted> => ({ status: 500, message: error.message }))
    tell.setUp({
      status,
      message,
      data: { modelsPath, modelToPull, host: data?.host, port: data?.port, ...status === 499 && { cancelled: true } },
    })
  }

  return {
    setUp: (request: SetupRequest, build: Build) => joined(() => setUp(request, build), 'setup', request, build),

    forceUpdate: (build: Build) => joined(async () => {
      const { status, message, data } = await install(build, true)
      // Unlike a setup, which passes the installer's status on, every failure is told as 500 here.
      tell.updated(status === 200
        ? { status, message: `${name} Service force update complete`, data }
        : { status: 500, message: message ?? `Failed to start ${name} Service during force update` })
    }, 'update', build),
  }
}
