/*
 * Installs, starts, stops and removes the one llama.cpp server, and reports its state. Almost all
 * work that changes the server passes through one queue, while getInfo and listModels only read
 * and stay outside it. Most changes lead to installAndStart or straight to launch, which stops the
 * old server, reads the settings again, writes the preset of models and starts the process.
 * Changed models alone go through renewModels, which tells the running server and tries again
 * later if needed. The closures share `port`, where the running server listens, and `renewal`, the
 * timer of the next attempt.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineServiceAction, LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LlamaCppModelConfigs, LlamaCppServiceConfig, LlamaCppServiceInfo, LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { Machine } from './llamaCppBuilds.ts'
import type { LlamaCppSettings } from './llamaCppSettings.ts'
import type { ServedModel } from './routerPreset.ts'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { cleanupGhostProcesses } from '#main/shell/system/processes.ts'
import { deviceNetworkIp } from '#main/shell/whoAmI.ts'
import { createInstalledVersion } from '../install/installedVersion.ts'
import { removeEngine, tidyEngine } from '../install/installEngine.ts'
import { removePatiently } from '../install/replaceFolder.ts'
import { createEngineProcess, PortTakenError } from '../process/engineProcess.ts'
import { createEngineQueue } from '../process/engineQueue.ts'
import { createGGUFMetadataReader } from './ggufMetadata.ts'
import { describeInstalledModel, findModelFiles } from './installedModels.ts'
import { installedLlamaCppVersion, installLlamaCpp, llamaCppProgram } from './installLlamaCpp.ts'
import { chooseVariant } from './llamaCppBuilds.ts'
import { llamaCppCommand } from './llamaCppCommand.ts'
import { llamaServer } from './llamaServer.ts'
import { createServedModels } from './servedModels.ts'

/** How soon the server is told again of a changed model that was answering. */
const RENEWAL_INTERVAL_MS = 2000

/**
 * With an empty request, as init and the restarts pass it, a build is installed only if the
 * program is absent or the chosen variant differs from the noted one.
 */
export interface LlamaCppStart {
  variant?: LlamaCppVariant
  forceInstall?: boolean
  localArchivePaths?: LocalArchivePaths
  onProgress?: (percent: number) => void
}

export interface LlamaCppStarted { host: string, port: number, modelsPath: string, modelCount: number }

interface LlamaCppServiceOptions {
  userDataPath: string
  settings: LlamaCppSettings
  guard: ProcessGuard
  log: DesktopLogger
  machine?: Machine
}

const messageOf = (error: unknown) => (error as Error).message

/** The one server of llama.cpp: its program, its settings, and what it does at the moment. */
export function createLlamaCppService({ userDataPath, settings, guard, log, machine = process }: LlamaCppServiceOptions) {
  const folder = join(userDataPath, 'llama-cpp')
  /** Earlier versions had another program in front of the server. */
  const retiredFolder = join(userDataPath, 'llama-swap')
  const program = llamaCppProgram(folder)
  // Names the build that lies in the folder. The note outlives emptied settings; the stored
  // variant stands in for it only when it can't be read.
  const variantNote = join(folder, 'variant.txt')
  const queue = createEngineQueue()
  // `autoRun` is read once here, so what the engine process gets is its value at creation, not a
  // later change.
  const engine = createEngineProcess({ name: 'LLaMA.cpp', startsWithProgram: settings.read().autoRun === true, guard, log })
  const version = createInstalledVersion(() => installedLlamaCppVersion(folder))
  const served = createServedModels({ engineFolder: folder, log })
  const readMetadata = createGGUFMetadataReader({ log })
  /** Where the server listens, also after another port was stored. */
  let port = settings.read().port
  // The pending retry of renewModels, if there is one. Stopping the server clears it, and so does
  // the next renewal, which does its work.
  let renewal: NodeJS.Timeout | undefined

  const isInstalled = () => pathExists(program)
  // Only a live process is asked over HTTP. A timeout counts as running, since a server busy with
  // a prompt may not answer within its two seconds.
  const isRunning = async () => engine.isRunning && await llamaServer(port).isThere()

  async function findServedModels(): Promise<ServedModel[]> {
    const { modelsPath, embeddingModelIds, modelCtxSizes } = settings.read()
    const models: ServedModel[] = []
    // One after the other: reading a model's header takes a megabyte of memory.
    for (const model of (await findModelFiles(modelsPath, log)).models) {
      const { isEmbedding, architecture, poolingType } = await readMetadata(model.path)
      // A model embeds texts if its header says so or if its id is in the stored list. Otherwise
      // the `embedding` key is left out, and listModels judges by that. Without a stored size,
      // `contextSize` is undefined.
      models.push({
        ...model,
        ...(isEmbedding || embeddingModelIds.includes(model.id)) && { embedding: { architecture, poolingType } },
        contextSize: modelCtxSizes[model.id],
      })
    }
    return models
  }

  // Throws when the start fails, so each caller decides what becomes of the error: installAndStart
  // turns it into a status, while the config updates let it reject.
  const launch = (signal: AbortSignal): Promise<LlamaCppStarted> => engine.whileStarting(async () => {
    // The old server must end first, as the new one often listens on the same port. Only then may
    // `port` change, because getInfo reports it for as long as a server runs.
    await stopServer()
    const config = settings.read()
    port = config.port
    const cacheFolder = join(folder, 'cache')
    // Never creates a folder that the user has chosen: while its disk is away, all models would look deleted.
    const own = [cacheFolder, settings.defaultModelsPath]
    await Promise.all(own.map(path => mkdir(path, { recursive: true })))
    const models = await findServedModels()
    log.info(`Starting LLaMA.cpp with ${models.length} model(s) on port ${port}`)
    // The command names only the path of the preset, so the file has to be written before the
    // process starts.
    await served.write(models, config)
    await engine.start({
      program,
      ...llamaCppCommand(config, { presetPath: served.path, cacheFolder, log }),
      port,
      isHealthy: llamaServer(port).isHealthy,
      captureLogs: config.captureServiceLogs,
      signal,
    })
    // Reached only after a successful start, so a failed one leaves `autoRun` as it was. The port
    // is stored too: if the stored one was missing or invalid, the default that read() gave is now
    // written down.
    settings.update({ port, host: config.host, autoRun: true })
    return { host: config.host, port, modelsPath: config.modelsPath, modelCount: models.length }
  })

  // Leaves `autoRun` alone, since the callers differ: the user's stop turns it off, the end of the
  // program does not. The waiting renewal can go, because the next launch writes the whole preset
  // anyway.
  async function stopServer(): Promise<void> {
    clearTimeout(renewal)
    await engine.stop()
  }

  // Brings the program to the wanted build. Example: if the note names the same variant that is
  // chosen and nothing is forced, nothing is installed and only the setting is updated. Without a
  // program `installed` is undefined, so every variant differs from it and is installed.
  async function installIfNeeded({ variant: wish, forceInstall, localArchivePaths, onProgress }: LlamaCppStart, signal: AbortSignal): Promise<void> {
    const stored = settings.read().variant
    const isThere = await isInstalled()
    const installed = isThere ? await readFile(variantNote, 'utf8').catch(() => stored) : undefined
    const variant = chooseVariant([wish, installed, stored], machine, log)
    // Decides whether a failed installation is an error for the user. If the program is there and
    // only the choice of build has changed, nobody asked for it, and the present program can go on
    // serving.
    const isAskedFor = !isThere || forceInstall || localArchivePaths !== undefined || wish !== undefined
    if (forceInstall || localArchivePaths || variant !== installed) {
      try {
        await installLlamaCpp({ folder, variant, machine, localArchivePaths, onProgress, beforeReplace: engine.makeWay, signal, log })
      }
      catch (error) {
        // An abort has to be thrown even if nobody asked for the installation, or installAndStart
        // would go on to launch the server.
        if (isAskedFor || signal.aborted)
          throw error
        // Leaves before the note and the setting are written, so both still describe the program
        // that is there, and the next start compares again.
        return log.warn(`LLaMA.cpp stays as it is, though its build "${installed}" is no longer offered:`, error)
      }
      // The version read before belonged to the replaced program.
      version.forget()
      // Written only after the installation has succeeded, so that the note never names a build
      // that did not arrive.
      await writeFile(variantNote, variant)
    }
    settings.update({ variant })
  }

  // Reports failures of both steps as a status instead of throwing, so callers must look at the
  // status. A failed installation ends here, before the second step.
  async function installAndStart(request: LlamaCppStart, signal: AbortSignal): Promise<IpcStatusResult<LlamaCppStarted>> {
    try {
      await engine.whileInstalling(() => installIfNeeded(request, signal), () => launch(signal))
    }
    catch (error) {
      log.error('Failed to install LLaMA.cpp:', error)
      return { status: 500, message: `Failed to install LLaMA.cpp binary: ${messageOf(error)}` }
    }
    try {
      const data = await launch(signal)
      return { status: 200, message: `LLaMA.cpp Service started with ${data.modelCount} models available on port ${data.port}`, data }
    }
    catch (error) {
      log.error('Failed to start LLaMA.cpp:', error)
      // A taken port gets 409, which sets it apart from all other failures with 500.
      return { status: error instanceof PortTakenError ? 409 : 500, message: `Failed to start LLaMA.cpp Service: ${messageOf(error)}` }
    }
  }

  async function getInfo(): Promise<IpcStatusResult<LlamaCppServiceInfo>> {
    // Noted before the awaits, because a start can end while the health is being asked for. If the
    // check failed just before the server answered and `engine.isStarting` is false by now, the
    // page would see a stopped server; with this it still sees one that starts.
    const wasStarting = engine.isStarting
    const [isHealthy, serviceVersion] = await Promise.all([isRunning(), version.read()])
    const { variant, ...config } = settings.read()
    // The port is that of the running server, which can differ from the stored one until the next
    // launch. On macOS the variant is left out of the answer.
    return {
      status: 200,
      data: {
        ...config,
        ...machine.platform !== 'darwin' && { variant },
        serviceVersion,
        serviceStatus: isHealthy ? 'running' : 'stopped',
        // The server may have started since its health was checked.
        ...(engine.isStarting || (wasStarting && !isHealthy)) && { isStarting: true },
        port: engine.isRunning ? port : config.port,
        deviceNetworkHost: config.enableNetworkAccess ? deviceNetworkIp() : undefined,
        modelConfigs: { keepAliveTimeout: config.keepAliveTimeoutMinutes },
      },
    }
  }
  const withInfo = async (message: string) => ({ ...await getInfo(), message })

  /** The running server learns of changed models without a restart. */
  async function renewModels(): Promise<void> {
    clearTimeout(renewal)
    const models = await findServedModels()
    // read() skips undefined values, so this takes the remembered model file out of the settings.
    if (models.length === 0)
      settings.update({ modelFile: undefined })
    // Without a running server there is nobody to tell: the next launch writes the preset anew. A
    // false result from renew means that the server must be told again.
    if (!engine.isRunning || await served.renew(models, port))
      return
    // The retry goes through refreshModels and so takes its place in the queue. It looks through
    // the folder again and thus also picks up what changed in the meantime.
    renewal = setTimeout(() => refreshModels().catch(error => log.warn('LLaMA.cpp does not know of all changes yet:', error)), RENEWAL_INTERVAL_MS)
  }
  const refreshModels = () => queue.run(renewModels)

  async function tidyUp(): Promise<void> {
    await tidyEngine(folder, log)
    if (await pathExists(retiredFolder)) {
      // Processes end before their folder is deleted, since Windows does not delete the file of a
      // running program.
      await cleanupGhostProcesses(retiredFolder, log)
      await removePatiently(retiredFolder, log)
    }
  }

  return {
    installAndStart: (request: LlamaCppStart = {}) => queue.run(signal => installAndStart(request, signal)),
    getInfo,
    refreshModels,
    readMetadata,

    init: () => queue.run(signal => engine.atProgramStart(async () => {
      await tidyUp()
      // A missing program is not installed at the start of the app, even if `autoRun` is set. One
      // that is there may still get another build through installAndStart.
      if (settings.read().autoRun === true && await isInstalled())
        await installAndStart({}, signal)
    })),

    async listModels() {
      const models = await findServedModels()
      return models.map(model => describeInstalledModel(model, model.embedding !== undefined))
    },

    async updateModelsPath({ path }: { path: string }) {
      return queue.run(async (signal) => {
        // Stored before the start, because launch takes the folder from the settings. Without an
        // installed program, storing it is all there is to do.
        settings.update({ modelsPath: path })
        const isFine = !await isInstalled() || (await installAndStart({}, signal)).status === 200
        return isFine ? { status: 200, modelsPath: path } : { status: 400, modelsPath: '' }
      })
    },

    performAction: ({ action }: EngineServiceAction): Promise<IpcStatusResult<LlamaCppServiceInfo>> => queue.run(async (signal) => {
      if (action === 'stop') {
        await stopServer()
        settings.update({ autoRun: false })
        return { status: 200, message: 'LLaMA.cpp Service stopped' }
      }
      // An unknown action rejects instead of answering with a status.
      if (action !== 'start' && action !== 'restart')
        throw new Error(`Unknown action: ${action}`)
      // Do not restart an engine that runs: that would cut off replies.
      if (action === 'restart' || !await isRunning()) {
        const { status, message } = await installAndStart({}, signal)
        if (status !== 200)
          return { status, message }
      }
      // A launch has set this already. The line matters for a start while the server runs, where
      // nothing is launched.
      settings.update({ autoRun: true })
      return withInfo(action === 'start' ? 'LLaMA.cpp Service started' : 'Service restarted')
    }),

    updateServiceConfigs: (changes: LlamaCppServiceConfig) => queue.run(async (signal) => {
      settings.update(changes)
      if (!await isInstalled())
        return withInfo('LLaMA.cpp Service configs saved')
      // These settings become arguments of the command, so a running server is launched again even
      // without models. A stopped one is launched only if there are models to serve.
      if (engine.isRunning || (await findModelFiles(settings.read().modelsPath, log)).models.length > 0)
        await launch(signal)
      return withInfo('LLaMA.cpp Service configs updated successfully')
    }),

    updateModelConfigs: ({ embeddingModelIds, keepAliveTimeout, modelCtxSizes, modelFile }: LlamaCppModelConfigs) => queue.run(async (signal) => {
      // Read before the update, to be compared with the new value. A change from 10 to 5 minutes
      // launches the server with 300 idle seconds; changed context sizes alone go to renewModels,
      // without a new start.
      const earlier = settings.read().keepAliveTimeoutMinutes
      settings.update({
        ...keepAliveTimeout !== undefined && { keepAliveTimeoutMinutes: keepAliveTimeout },
        ...modelCtxSizes && { modelCtxSizes },
        ...modelFile && { modelFile },
      })
      // `modelCtxSizes` names all models that the page knows: those that are not in `embeddingModelIds` are for chats.
      if (embeddingModelIds)
        settings.setEmbeddingModels(embeddingModelIds, Object.keys(modelCtxSizes ?? {}))
      if (!await isInstalled())
        return withInfo('LLaMA.cpp model configs saved')
      // The server reads this setting only when it starts.
      if (engine.isRunning && settings.read().keepAliveTimeoutMinutes !== earlier)
        await launch(signal)
      else
        await renewModels()
      return withInfo('Model configs updated successfully')
    }),

    remove: (): Promise<IpcStatusResult> => queue.run(async () => {
      try {
        await stopServer()
        await tidyUp()
        // The message is what the user gets to see, so it names the folder; the cause goes along
        // into the log.
        await removeEngine(folder, log).catch((error) => {
          throw new Error(`Failed to remove LLaMA.cpp service files at ${folder}`, { cause: error })
        })
        // Comes after the files are gone, so a failed removal keeps all settings.
        settings.remove()
        version.forget()
        return { status: 200, message: 'LLaMA.cpp Service removed successfully' }
      }
      catch (error) {
        log.error('Failed to remove LLaMA.cpp:', error)
        return { status: 500, message: `Failed to remove LLaMA.cpp Service: ${messageOf(error)}` }
      }
    }),

    /** Starts it if it is installed and does not run. */
    startIfStopped: () => queue.run(async (signal) => {
      // The status is dropped here, so a failed start shows only in the log.
      if (await isInstalled() && !engine.isRunning)
        await installAndStart({}, signal)
    }),

    /** Called before the settings are emptied. The server may be started again afterwards. */
    rest: () => queue.runInstead(stopServer),

    /** Called when the program ends. Whether the server starts with the next run of the program stays as it is. */
    async stop() {
      // Closed before the server stops, so that no waiting action starts it again.
      queue.close()
      await stopServer()
    },
  }
}

export type LlamaCppService = ReturnType<typeof createLlamaCppService>
