import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { CodingService, ZivuCLIProxyAuthService, ZivuCLIProxyConfig, ZivuCLIProxyDeviceCode, ZivuCLIProxyServiceInfo, ZivuCLIProxySignInEnd } from '#shared/engines/cliProxy.ts'
import type { Machine } from './installCLIProxy.ts'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { deviceNetworkIp } from '#main/shell/whoAmI.ts'
import { CODING_SERVICES, findCodingService } from '#shared/engines/cliProxy.ts'
import { tidyEngine } from '../install/installEngine.ts'
import { removePatiently } from '../install/replaceFolder.ts'
import { takeOverEngine } from '../install/takeOverEngine.ts'
import { answersWell } from '../process/answersWell.ts'
import { createEngineProcess } from '../process/engineProcess.ts'
import { createEngineQueue } from '../process/engineQueue.ts'
import { changeConfig, createCLIProxySettings } from './cliProxySettings.ts'
import { supportedServices } from './codingServices.ts'
import { removeCredentials } from './credentialFiles.ts'
import { cliProxyProgram, installCLIProxy } from './installCLIProxy.ts'
import { describeProgram } from './programFacts.ts'
import { createProxyFiles, proxyEnvironment } from './proxyFiles.ts'
import { createSignedInServices } from './signedInServices.ts'
import { createSignIns } from './signIns.ts'

const HEALTH_TIMEOUT_MS = 1500

export interface CLIProxyInstallRequest {
  /** Taken in place of the newest release. */
  archivePath?: string
  /** Also installs over an existing installation. */
  forceInstall?: boolean
}

interface CLIProxyServiceOptions {
  userDataPath: string
  store: ConfigStore
  guard: ProcessGuard
  log: DesktopLogger
  machine?: Machine
  onDownloadProgress: (percent: number) => void
  onAuthChange: (services: ZivuCLIProxyAuthService[]) => void
  onDeviceCode: (code: ZivuCLIProxyDeviceCode) => void
  onSignInEnd: (end: ZivuCLIProxySignInEnd) => void
}

/** An outside program through which chats use the subscriptions of coding services, and who is signed in to them. */
export function createCLIProxyService(
  { userDataPath, store, guard, log, machine = process, onDownloadProgress, onAuthChange, onDeviceCode, onSignInEnd }: CLIProxyServiceOptions,
) {
  const folder = join(userDataPath, 'zivu-cli-proxy')
  /** Apart from the credentials, since it is replaced as a whole. */
  const programFolder = join(folder, 'program')
  const program = cliProxyProgram(programFolder)
  const settings = createCLIProxySettings({ store, folder })
  const files = createProxyFiles(folder)
  const queue = createEngineQueue()
  const engine = createEngineProcess({ name: 'Zivu CLI Proxy', hasPortSetting: true, startsWithProgram: settings.startsWithProgram(), guard, log })
  const signedIn = createSignedInServices({ folder: () => settings.read().authDir, onChange: onAuthChange, log })
  const signIns = createSignIns({
    program,
    configPath: files.configPath,
    onCode: onDeviceCode,
    async onEnd(end) {
      await signedIn.announce()
      onSignInEnd(end)
    },
    log,
  })
  const beginning = new Map<CodingService, Promise<void>>()
  /** Asked for once, until there is another program. */
  let facts: ReturnType<typeof describeProgram> | undefined

  const isInstalled = () => pathExists(program)

  async function readFacts(): ReturnType<typeof describeProgram> {
    if (!await isInstalled())
      return { version: null, services: supportedServices() }
    facts ??= describeProgram(program)
    const found = await facts
    if (found.version === null)
      facts = undefined
    return found
  }

  async function requireProgram(): Promise<void> {
    if (!await isInstalled())
      throw new Error('Zivu CLI Proxy is not installed')
  }

  /** Earlier versions kept the program beside the credentials. */
  async function takeOverEarlierProgram(signal: AbortSignal): Promise<void> {
    const earlier = cliProxyProgram(folder)
    await takeOverEngine({
      program,
      earlier: { program: earlier, option: '-h', env: proxyEnvironment() },
      readVersion: async path => (await describeProgram(path)).version,
      async move() {
        await mkdir(programFolder, { recursive: true })
        await renamePatiently(earlier, program)
      },
      signal,
      log,
    })
  }

  /** Settings are stored once the proxy runs with them. */
  async function launch(config: ZivuCLIProxyConfig, signal: AbortSignal): Promise<void> {
    await engine.whileStarting(async () => {
      await engine.stop()
      await files.prepare(config)
      await engine.start({
        program,
        args: ['--config', files.configPath],
        env: proxyEnvironment(),
        port: config.port,
        isHealthy: () => answersWell(`http://127.0.0.1:${config.port}/healthz`, HEALTH_TIMEOUT_MS),
        captureLogs: config.captureServiceLogs,
        signal,
      })
      settings.update({ ...config, autoRun: true })
    })
    await signedIn.watch()
  }

  async function stopAll(stopEngine = engine.stop): Promise<void> {
    await Promise.all([signIns.endAll(), stopEngine(), signedIn.stop()])
  }

  async function getInfo(): Promise<ZivuCLIProxyServiceInfo> {
    const [isHere, { version, services }] = await Promise.all([isInstalled(), readFacts()])
    const { port, authDir, enableNetworkAccess, enableRemoteManagement } = settings.read()
    const deviceNetworkHost = enableNetworkAccess ? deviceNetworkIp() : undefined
    return {
      isInstalled: isHere,
      isRunning: engine.isRunning && !engine.isStarting,
      ...engine.isStarting && { isStarting: true },
      serviceVersion: version,
      supportedAuthServices: services,
      port,
      authDir,
      endpoint: `http://127.0.0.1:${port}`,
      managementEndpoint: enableRemoteManagement ? `${deviceNetworkHost ?? '127.0.0.1'}:${port}` : null,
      deviceNetworkHost,
    }
  }

  /** Do not restart an engine that runs: that would cut off replies. */
  async function start(signal: AbortSignal): Promise<ZivuCLIProxyServiceInfo> {
    if (!engine.isRunning)
      await launch(settings.read(), signal)
    return getInfo()
  }

  async function beginSignIn(name: string, service: CodingService): Promise<void> {
    const { begun } = await queue.run(async (signal) => {
      await requireProgram()
      if (!(await readFacts()).services.includes(service))
        throw new Error(`This version of Zivu CLI Proxy cannot sign in to ${CODING_SERVICES[service]}`)
      const config = settings.read()
      await files.prepare(config)
      return signIns.start({ service, name, authDir: config.authDir }, signal)
    })
    await begun
  }

  return {
    getInfo,
    readConfig: settings.read,
    readKey: files.readKey,
    listSignedIn: signedIn.list,

    init: () => queue.run(signal => engine.atProgramStart(async () => {
      await tidyEngine(programFolder, log)
      await takeOverEarlierProgram(signal)
      if (settings.startsWithProgram() && await isInstalled())
        await start(signal)
    })),

    installAndStart: ({ archivePath, forceInstall }: CLIProxyInstallRequest = {}) => queue.run(async (signal) => {
      if (forceInstall || archivePath || !await isInstalled()) {
        const install = () =>
          installCLIProxy({
            folder: programFolder,
            archivePath,
            machine,
            beforeReplace: () => stopAll(engine.makeWay),
            onProgress: onDownloadProgress,
            signal,
            log,
          })
        await engine.whileInstalling(install, () => start(signal))
        facts = undefined
      }
      return start(signal)
    }),

    start: () => queue.run(async (signal) => {
      await requireProgram()
      return start(signal)
    }),

    stopByUser: () => queue.run(async () => {
      await stopAll()
      settings.update({ autoRun: false })
    }),

    updateConfig: (changes: Partial<ZivuCLIProxyConfig>) => queue.run(async (signal) => {
      const earlier = settings.read()
      const next = changeConfig(earlier, changes)
      // Open sign-ins would store their credentials in the old folder.
      if (next.authDir !== earlier.authDir)
        await signIns.endAll()
      if (!engine.isRunning) {
        await files.prepare(next)
        settings.update(next)
        return next
      }
      try {
        await launch(next, signal)
      }
      catch (error) {
        await launch(earlier, signal).catch(problem => log.error('Zivu CLI Proxy does not start with its earlier settings either:', problem))
        throw error
      }
      return next
    }),

    remove: () => queue.run(async () => {
      await stopAll()
      await tidyEngine(programFolder, log)
      if (!await removePatiently(folder, log))
        throw new Error(`Failed to remove Zivu CLI Proxy service files at ${folder}`)
      settings.remove()
      facts = undefined
    }),

    /** A second request joins the sign-in that is beginning. */
    async signIn(name: string): Promise<void> {
      const service = findCodingService(name)
      if (!service)
        throw new Error(`Zivu CLI Proxy knows no service "${name}"`)
      const begun = beginning.get(service) ?? beginSignIn(name, service).finally(() => beginning.delete(service))
      beginning.set(service, begun)
      await begun
    },

    async signOut(name: string): Promise<void> {
      const service = findCodingService(name)
      if (service && await removeCredentials(settings.read().authDir, service))
        await signedIn.announce()
    },

    /** The user's data are being cleared. A folder that the user has chosen may serve other programs, too. */
    async forgetSignIns() {
      await signIns.endAll()
      if (await removeCredentials(settings.ownAuthDir))
        await signedIn.announce()
    },

    /** Called before the settings are emptied. The proxy may be started again afterwards. */
    rest: () => queue.runInstead(stopAll),

    /** Called when the program ends. Whether the proxy starts with the next run of the program stays as it is. */
    async stop() {
      queue.close()
      await stopAll()
    },
  }
}
