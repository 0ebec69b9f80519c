/*
 * Controls the one MLX server from installation to removal. Actions that change it run through a
 * queue and receive a signal that is passed down to the installation and the start. Most paths
 * meet in one launch step, which stops the old server, reads the settings afresh and starts the
 * program with them. The stored autoRun follows what happens: a successful start turns it on, a
 * requested stop turns it off, and the next run of the program acts on it. Information is read
 * outside the queue, so it is available while an installation runs.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineServiceAction, LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { MLXServiceConfig, MLXServiceInfo } from '#shared/engines/mlx.ts'
import type { MLXSettings } from './mlxSettings.ts'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { deviceNetworkIp } from '#main/shell/whoAmI.ts'
import { isMLXOffered } from '#shared/engines/mlx.ts'
import { createInstalledVersion } from '../install/installedVersion.ts'
import { removeEngine, tidyEngine } from '../install/installEngine.ts'
import { answersWell } from '../process/answersWell.ts'
import { createEngineProcess, PortTakenError } from '../process/engineProcess.ts'
import { createEngineQueue } from '../process/engineQueue.ts'
import { installedMLXVersion, installMLX, mlxProgram } from './installMLX.ts'
import { mlxCommand } from './mlxCommand.ts'
import { findHubFolder } from './mlxModels.ts'

/** At the first start the system examines all libraries of the server. */
const START_PATIENCE_MS = 60_000
/**
 * Limits a single health question; the patience above limits the whole start.
 */
const HEALTH_TIMEOUT_MS = 500

export interface MLXStart {
  forceInstall?: boolean
  localArchivePaths?: LocalArchivePaths
  onProgress?: (percent: number) => void
}

export interface MLXStarted { host: string, port: number, modelsPath: string }

interface MLXServiceOptions {
  userDataPath: string
  settings: MLXSettings
  guard: ProcessGuard
  log: DesktopLogger
  machine?: { platform: string, arch: string }
}

const messageOf = (error: unknown) => (error as Error).message

/** The one MLX server: its program, its settings, and what it does at the moment. */
export function createMLXService({ userDataPath, settings, guard, log, machine = process }: MLXServiceOptions) {
  const folder = join(userDataPath, 'vorn-mlx-studio')
  const isOffered = isMLXOffered(machine)
  const queue = createEngineQueue()
  // Read once, when the service is created. Only a stored true counts, so a setting that is
  // missing means no start.
  const engine = createEngineProcess({ name: 'MLX', startsWithProgram: isOffered && settings.read().autoRun === true, guard, log })
  /** Where the server listens, also after another port was stored. */
  let port = settings.read().port

  const isInstalled = () => pathExists(mlxProgram(folder))
  // A program that is not there is not asked, and the version is undefined.
  const version = createInstalledVersion(async () => await isInstalled() ? installedMLXVersion(folder) : undefined)

  // Used for first starts and restarts alike. The settings are read after the old server has
  // stopped, and the new one gets everything from that one reading.
  const launch = (signal: AbortSignal): Promise<MLXStarted> => engine.whileStarting(async () => {
    await engine.stop()
    const config = settings.read()
    const { host, modelsPath } = config
    // Set only here, so changing the stored port does not alter what is known of a server that
    // still runs on the old one.
    port = config.port
    const hubFolder = await findHubFolder(modelsPath)
    // The cache may not exist before the first model; the server is given a folder that is there.
    await mkdir(hubFolder, { recursive: true })
    log.info(`Starting MLX on port ${port} with the models in ${modelsPath}`)
    await engine.start({
      program: mlxProgram(folder),
      ...mlxCommand(config, { folder, hubFolder }),
      port,
      // Asked on the local address even when network access is on, since the server then listens
      // on all addresses, this one included.
      isHealthy: () => answersWell(`http://127.0.0.1:${port}/health`, HEALTH_TIMEOUT_MS),
      patienceMs: START_PATIENCE_MS,
      captureLogs: config.captureServiceLogs,
      signal,
    })
    // Reached only when the start succeeded. A failed start leaves autoRun as it was.
    settings.update({ host, autoRun: true })
    return { host, port, modelsPath }
  })

  // Installs if needed and then starts. Failures come back as results and not as errors, with
  // different messages for the two steps. Callers inside the queue use this function directly, as
  // their work already has its turn and its signal.
  async function installAndStart({ forceInstall, localArchivePaths, onProgress }: MLXStart, signal: AbortSignal): Promise<IpcStatusResult<MLXStarted>> {
    if (!isOffered)
      return { status: 500, message: 'MLX Service is only supported on Apple Silicon Macs (M1, M2, M3, etc.)' }
    try {
      // A chosen archive is a wish to install, even if a program is already there.
      if (forceInstall || localArchivePaths || !await isInstalled()) {
        await engine.whileInstalling(
          () => installMLX({ folder, localArchivePaths, onProgress, beforeReplace: engine.makeWay, signal, log }),
          () => launch(signal),
        )
        // The remembered version belongs to the replaced program and has to be read again.
        version.forget()
      }
    }
    catch (error) {
      log.error('Failed to install MLX Service:', error)
      return { status: 500, message: `Failed to install MLX Service: ${messageOf(error)}` }
    }
    // Also runs when nothing had to be installed. As launching stops the server first, a running
    // one is restarted here.
    return start(signal)
  }

  async function start(signal: AbortSignal): Promise<IpcStatusResult<MLXStarted>> {
    try {
      const data = await launch(signal)
      return { status: 200, message: `MLX Service started successfully on port ${data.port}`, data }
    }
    catch (error) {
      log.error('Failed to start MLX Service:', error)
      // A taken port has its own status, so it can be told apart from other failures.
      return { status: error instanceof PortTakenError ? 409 : 500, message: `Failed to start MLX Service: ${messageOf(error)}` }
    }
  }

  async function getInfo(): Promise<IpcStatusResult<MLXServiceInfo>> {
    // The two checks do not depend on each other and run side by side.
    const [isHere, serviceVersion] = await Promise.all([isInstalled(), version.read()])
    const config = settings.read()
    return {
      status: 200,
      data: {
        ...config,
        port: engine.isRunning ? port : config.port,
        isInstalled: isHere,
        serviceVersion,
        // Known from the process: a server that reads a long prompt may not answer.
        serviceStatus: engine.isRunning && !engine.isStarting ? 'running' : 'stopped',
        ...engine.isStarting && { isStarting: true },
        deviceNetworkHost: config.enableNetworkAccess ? deviceNetworkIp() : undefined,
      },
    }
  }
  const withInfo = async (message: string) => ({ ...await getInfo(), message })

  return {
    // Waits for its turn in the queue, unlike the inner function of the same name.
    installAndStart: (request: MLXStart = {}) => queue.run(signal => installAndStart(request, signal)),
    getInfo,

    async init() {
      if (!isOffered)
        return
      await queue.run(signal => engine.atProgramStart(async () => {
        // Comes before the start, so the folder is put in order while no server of this run uses
        // it.
        await tidyEngine(folder, log)
        // Read again at this point, because work that was queued earlier may have changed it.
        if (settings.read().autoRun === true)
          await installAndStart({}, signal)
      }))
    },

    updateModelsPath: ({ path }: { path: string }): Promise<IpcStatusResult & { modelsPath?: string }> => queue.run(async (signal) => {
      // Stored before the start and kept even if that fails. Without an installed program there is
      // nothing to start, and storing the path already counts as success.
      settings.update({ modelsPath: path })
      const { status, message } = await isInstalled() ? await start(signal) : { status: 200 }
      return status === 200 ? { status, modelsPath: path } : { status, message }
    }),

    performAction: ({ action }: EngineServiceAction): Promise<IpcStatusResult<MLXServiceInfo>> => queue.run(async (signal) => {
      if (action === 'stop') {
        await engine.stop()
        // Without this the server would come back at the next run of the program.
        settings.update({ autoRun: false })
        return { status: 200, message: 'MLX Service stopped' }
      }
      if (action !== 'start' && action !== 'restart')
        throw new Error(`Unknown action: ${action}`)
      // Do not restart an engine that runs: that would cut off replies.
      if (action === 'restart' || !engine.isRunning) {
        // "start" also installs a program that is missing. On failure the result is passed on
        // without the server's information.
        const { status, message } = await installAndStart({}, signal)
        if (status !== 200)
          return { status, message }
      }
      return withInfo(action === 'start' ? 'MLX Service started' : 'Service restarted')
    }),

    updateServiceConfigs: (changes: MLXServiceConfig): Promise<IpcStatusResult<MLXServiceInfo>> => queue.run(async (signal) => {
      settings.update(changes)
      // The changes are already stored here and are used by a later start. With an installed
      // program the server is started anew at once, even if it was stopped before.
      if (!await isInstalled())
        return withInfo('MLX Service configs saved')
      const { status, message } = await start(signal)
      return status === 200 ? withInfo('MLX Service configs updated successfully') : { status, message }
    }),

    remove: (): Promise<IpcStatusResult> => queue.run(async () => {
      try {
        // The order matters: the server must not run while its files are deleted, and the settings
        // go only after the files. If an earlier step fails, the settings are still there and the
        // removal can be tried again.
        await engine.stop()
        await tidyEngine(folder, log)
        await removeEngine(folder, log)
        settings.remove()
        version.forget()
        return { status: 200, message: 'MLX Service removed successfully' }
      }
      catch (error) {
        log.error('Failed to remove MLX Service:', error)
        return { status: 500, message: `Failed to remove MLX Service: ${messageOf(error)}` }
      }
    }),

    /** Starts it if it is installed and does not run. */
    startIfStopped: () => queue.run(async (signal) => {
      if (await isInstalled() && !engine.isRunning)
        await start(signal)
    }),

    /** Called before the settings are emptied. The server may be started again afterwards. */
    rest: () => queue.runInstead(engine.stop),

    /** Called when the program ends. Whether the server starts with the next run of the program stays as it is. */
    async stop() {
      // Closed before the engine stops; the other way round, waiting work could start the server
      // again after the stop.
      queue.close()
      await engine.stop()
    },
  }
}
