/*
 * Installs one Ollama engine, runs it as a child process and keeps its settings in step with what
 * the user asks for. Operations that change the engine's files or process go through one queue, so
 * they do not overlap, while reading the state does not wait for it. The usual path checks whether
 * files have to be installed, then stops the old process, picks a port, starts the new one and
 * saves its address. The outcome of a launch is shared through `running`, which counts only
 * together with the state of the process.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineServiceAction, LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LocalAIModelConfigs, LocalAIServiceConfig, LocalAIServiceInfo, LocalAIServiceVariant } from '#shared/engines/localAI.ts'
import type { LocalAISettings } from './localAISettings.ts'
import type { CommandRunner, Machine } from './localAIVariants.ts'
import { mkdir } from 'node:fs/promises'
import { release } from 'node:os'
import { dirname, join } from 'node:path'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { deviceNetworkIp } from '#main/shell/whoAmI.ts'
import { createInstalledVersion } from '../install/installedVersion.ts'
import { removeEngine, tidyEngine } from '../install/installEngine.ts'
import { takeOverEngine } from '../install/takeOverEngine.ts'
import { createEngineProcess } from '../process/engineProcess.ts'
import { createEngineQueue } from '../process/engineQueue.ts'
import { findFreePort } from '../process/freePorts.ts'
import { incomingFolder, removeForgottenModels } from './incomingModels.ts'
import { installedLocalAIVersion, installLocalAI, localAIProgram } from './installLocalAI.ts'
import { localAIEnvironment } from './localAIEnvironment.ts'
import { chooseVariant } from './localAIVariants.ts'
import { ollamaServer } from './ollamaServer.ts'

/** The engine tries all libraries for graphics cards before it answers. */
const START_PATIENCE_MS = 60_000
/** Older ones make no models of files that have been downloaded. */
const OLDEST_VERSION = '0.5.5'

/**
 * With an empty request the saved variant is used, and files are installed only if the program is
 * missing.
 */
export interface LocalAIStart {
  archType?: LocalAIServiceVariant
  forceInstall?: boolean
  /**
   * Giving archives leads to an installation even if the engine is there already.
   */
  localArchivePaths?: LocalArchivePaths
  onProgress?: (percent: number) => void
}

export interface LocalAIStarted { host: string, port: number, modelsPath: string }

interface LocalAIServiceOptions {
  userDataPath: string
  settings: LocalAISettings
  guard: ProcessGuard
  log: DesktopLogger
  machine?: Machine
  runCommand?: CommandRunner
}

const messageOf = (error: unknown) => (error as Error).message

/** The one server of Ollama that this program has installed: its files, its settings, and what it does at the moment. */
export function createLocalAIService(
  { userDataPath, settings, guard, log, machine = { platform: process.platform, arch: process.arch, release: release() }, runCommand }: LocalAIServiceOptions,
) {
  const folder = join(userDataPath, 'localai')
  const program = localAIProgram(folder)
  const queue = createEngineQueue()
  // `autoRun` has three states: true starts the engine with the program, false means it was
  // stopped on request, and undefined means it is not installed or was removed.
  const engine = createEngineProcess({ name: 'Ollama', startsWithProgram: settings.read().autoRun === true, guard, log })
  // Set before the process has come up and not cleared when it stops, so readers must check the
  // engine's state as well.
  let running: LocalAIStarted | undefined

  const isInstalled = () => pathExists(program)
  // The version has to be forgotten whenever the files change, as after an installation or a
  // removal.
  const version = createInstalledVersion(async () => await isInstalled() ? installedLocalAIVersion(program) : undefined)
  const isRunning = () => engine.isRunning && !engine.isStarting

  // Serves as start and restart alike, since it stops an existing process first. Settings are read
  // after that, so changes saved just before are taken up.
  const launch = (signal: AbortSignal): Promise<LocalAIStarted> => engine.whileStarting(async () => {
    await engine.stop()
    const config = settings.read()
    const { modelsPath } = config
    await mkdir(modelsPath, { recursive: true })
    // Chosen last, when the old process no longer holds the port.
    const port = await findFreePort(config.port)
    running = { host: `${config.makeServiceAvailableOnNetwork ? '0.0.0.0' : '127.0.0.1'}:${port}`, port, modelsPath }
    log.info(`Starting Local AI on ${running.host} with the models in ${modelsPath}`)
    await engine.start({
      program,
      args: ['serve'],
      env: localAIEnvironment(config, { port, modelsPath, isShared: modelsPath !== settings.defaultModelsPath }),
      port,
      isHealthy: ollamaServer({ baseURL: `http://127.0.0.1:${port}` }).isHealthy,
      patienceMs: START_PATIENCE_MS,
      captureLogs: config.captureServiceLogs,
      signal,
    })
    // Reached only after a successful start. The port itself is not saved: if 5000 is configured
    // but 5001 was free, `host` ends in 5001 and the next launch tries 5000 again.
    settings.update({ host: running.host, modelsPath })
    return running
  })

  async function installIfNeeded({ archType, forceInstall, localArchivePaths, onProgress }: LocalAIStart, signal: AbortSignal): Promise<void> {
    const installed = settings.read().variant
    // Undefined on macOS, in which case the saved variant is left untouched below. A saved variant
    // passes as the wish, so the graphics card is not looked for again.
    const variant = await chooseVariant(archType ?? installed, { machine, runCommand, log })
    // All others have the same files.
    const needsOtherFiles = archType !== undefined && (variant === 'rocm') !== (installed === 'rocm')
    if (forceInstall || localArchivePaths || needsOtherFiles || !await isInstalled()) {
      await installLocalAI({ folder, variant, machine, localArchivePaths, onProgress, beforeReplace: engine.makeWay, signal, log })
      version.forget()
    }
    // Saved even if the engine cannot start now: the next start of the program tries again.
    settings.update({ ...variant && { variant }, autoRun: true })
  }

  // Failures come back as status 500 instead of being thrown, and a failed installation never
  // reaches `start`.
  async function installAndStart(request: LocalAIStart, signal: AbortSignal): Promise<IpcStatusResult<LocalAIStarted>> {
    try {
      await engine.whileInstalling(() => installIfNeeded(request, signal), () => launch(signal))
    }
    catch (error) {
      log.error('Failed to install Local AI:', error)
      return { status: 500, message: `Failed to install Ollama: ${messageOf(error)}` }
    }
    // Outside the `try`, because `start` reports its own failures with a different message.
    return start(signal)
  }

  async function start(signal: AbortSignal): Promise<IpcStatusResult<LocalAIStarted>> {
    try {
      return { status: 200, message: 'Local AI Service started successfully', data: await launch(signal) }
    }
    catch (error) {
      log.error('Failed to start Local AI:', error)
      return { status: 500, message: `Failed to start Ollama: ${messageOf(error)}` }
    }
  }

  // Not queued, so the state can be shown while an installation or a start is still going on.
  async function getInfo(): Promise<IpcStatusResult<LocalAIServiceInfo>> {
    const [isHere, serviceVersion] = await Promise.all([isInstalled(), version.read()])
    const { variant, ...config } = settings.read()
    const { host, port } = engine.isRunning && running ? running : { host: config.host ?? `127.0.0.1:${config.port}`, port: config.port }
    return {
      status: 200,
      data: {
        ...config,
        ...machine.platform !== 'darwin' && { variant },
        host,
        port,
        isInstalled: isHere,
        serviceVersion,
        serviceStatus: isRunning() ? 'running' : 'stopped',
        ...engine.isStarting && { isStarting: true },
        deviceNetworkHost: config.enableNetworkAccess ? deviceNetworkIp() : undefined,
      },
    }
  }
  const withInfo = async (message: string) => ({ ...await getInfo(), message })

  async function tidyUp(): Promise<void> {
    await tidyEngine(folder, log)
    await removeForgottenModels(incomingFolder(settings))
  }

  /** Earlier versions unpacked the engine among the program's own data. Elsewhere than on Linux its files cannot be told from others there. */
  async function takeOverEarlierEngine(signal: AbortSignal): Promise<void> {
    // Without this setting the user has removed the engine, and does not want the earlier one either.
    if (machine.platform !== 'linux' || settings.read().autoRun === undefined)
      return
    const earlier = localAIProgram(userDataPath)
    const [earlierLibraries, libraries] = [userDataPath, folder].map(place => join(place, 'lib/ollama')) as [string, string]
    await takeOverEngine({
      program,
      earlier: { program: earlier, option: '-v' },
      async readVersion(path) {
        const found = await installedLocalAIVersion(path)
        // The numeric comparison matters: `0.5.10` counts as newer than `0.5.5`, though plain text
        // order would put it first. `0.5.4` is refused.
        if (found && found.localeCompare(OLDEST_VERSION, 'en', { numeric: true }) < 0)
          throw new Error(`Version ${found} is too old`)
        return found
      },
      async move() {
        // A rename does not create missing parent folders, so both are made beforehand.
        await Promise.all([program, libraries].map(path => mkdir(dirname(path), { recursive: true })))
        // A start that was cut here may have moved them already.
        if (await pathExists(earlierLibraries) || !await pathExists(libraries))
          await renamePatiently(earlierLibraries, libraries)
        // The program moves last because `isInstalled` looks only for it. If the move is cut off
        // before this, the engine does not yet count as installed and the earlier program is still
        // in its old place.
        await renamePatiently(earlier, program)
      },
      signal,
      log,
    })
  }

  return {
    installAndStart: (request: LocalAIStart = {}) => queue.run(signal => installAndStart(request, signal)),
    /** Never restarts a running engine, which would cut replies and downloads. */
    ensureRunning: (request: LocalAIStart = {}): Promise<IpcStatusResult<LocalAIStarted>> =>
      queue.run(async signal => isRunning() && running ? { status: 200, data: running } : installAndStart(request, signal)),
    getInfo,
    /** For this program's own requests; absent while the engine does not run. */
    address: () => isRunning() && running ? `http://127.0.0.1:${running.port}` : undefined,

    // The order matters: an earlier engine must be taken over before `installAndStart` checks for
    // the program, or a new one would be installed instead.
    init: () => queue.run(signal => engine.atProgramStart(async () => {
      await tidyUp()
      await takeOverEarlierEngine(signal)
      if (settings.read().autoRun === true)
        await installAndStart({}, signal)
    })),

    // The path is saved first because `launch` reads it from the settings, and it stays saved if
    // the start fails. An installed engine is started here even if it was stopped before.
    updateModelsPath: ({ path }: { path: string }): Promise<IpcStatusResult & { modelsPath?: string }> => queue.run(async (signal) => {
      settings.update({ modelsPath: path })
      const { status, message } = await isInstalled() ? await installAndStart({}, signal) : { status: 200 }
      return status === 200 ? { status, modelsPath: path } : { status, message }
    }),

    performAction: ({ action }: EngineServiceAction): Promise<IpcStatusResult<LocalAIServiceInfo>> => queue.run(async (signal) => {
      if (action === 'stop') {
        await engine.stop()
        settings.update({ autoRun: false })
        return { status: 200, message: 'Service stopped' }
      }
      // Unlike a failed start, an unknown action rejects the promise.
      if (action !== 'start' && action !== 'restart')
        throw new Error(`Unknown action: ${action}`)
      // Do not restart an engine that runs: that would cut off replies.
      if (action === 'restart' || !isRunning()) {
        const { status, message } = await installAndStart({}, signal)
        if (status !== 200)
          return { status, message }
      }
      // Also needed when the engine was already running, since the installation step that
      // otherwise sets this was skipped.
      settings.update({ autoRun: true })
      return withInfo(action === 'start' ? 'Service started' : 'Service restarted')
    }),

    // The process gets its environment only at launch, so changes need a restart. `start` is used
    // directly, which installs nothing and leaves `autoRun` as it was.
    updateServiceConfigs: (changes: LocalAIServiceConfig): Promise<IpcStatusResult<LocalAIServiceInfo>> => queue.run(async (signal) => {
      settings.update(changes)
      if (!await isInstalled())
        return withInfo('Service configs saved')
      const { status, message } = await start(signal)
      return status === 200 ? withInfo('Service configs updated successfully') : { status, message }
    }),

    // Replaces the stored `modelConfigs` as a whole, because the settings merge only their top
    // level. Nothing is restarted, so a new keep-alive time reaches the engine's environment at
    // the next launch.
    async updateModelConfigs(modelConfigs: LocalAIModelConfigs) {
      settings.update({ modelConfigs })
      return withInfo('Model configs updated successfully')
    },

    // The process stops before its files go. The settings are reduced last, so a failure on the
    // way keeps them; afterwards `autoRun` is undefined, and `init` neither takes over nor starts
    // an engine.
    remove: (): Promise<IpcStatusResult> => queue.run(async () => {
      try {
        await engine.stop()
        await tidyUp()
        await removeEngine(folder, log)
        settings.remove()
        version.forget()
        return { status: 200, message: 'Local AI Service removed successfully' }
      }
      catch (error) {
        log.error('Failed to remove Local AI:', error)
        return { status: 500, message: `Failed to remove Local AI Service: ${messageOf(error)}` }
      }
    }),

    /** Called before the settings are emptied. The engine may be started again afterwards. */
    rest: () => queue.runInstead(engine.stop),

    /** Called when the program ends. Whether the engine starts with the next run of the program stays as it is. */
    async stop() {
      // Closed first, so that no waiting operation starts the engine again after it has been
      // stopped.
      queue.close()
      await engine.stop()
    },
  }
}

export type LocalAIService = ReturnType<typeof createLocalAIService>
