/* eslint-disable perfectionist/sort-imports -- the first one has to come before all that read files */
import './threads/fileThreads.ts'
import type { DesktopArea } from './shell/channelRegistry.ts'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createSecureStore } from '#main/shell/secureStore.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { createAgentsArea } from './agents/agentsArea.ts'
import { createCaptureArea } from './capture/captureArea.ts'
import { createArtifactsArea } from './cloud/artifacts/artifactsArea.ts'
import { createPairingArea } from './cloud/pairingArea.ts'
import { createSignInArea } from './cloud/signInArea.ts'
import { createEnginesArea } from './engines/enginesArea.ts'
import { createGitArea } from './git/gitArea.ts'
import { createHost } from './host/createHost.ts'
import { createKnowledgeArea } from './knowledge/knowledgeArea.ts'
import { createReadingArea } from './reading/readingArea.ts'
import { shareCertificates } from './shell/certificates.ts'
import { createChannelRegistry, initAreas } from './shell/channelRegistry.ts'
import { configsStore } from './shell/configStore.ts'
import { createDeepLinks } from './shell/deepLinks.ts'
import { createGlobalShortcutArea } from './shell/globalShortcut.ts'
import { applicationVersion, desktopFlags, isDev, isMac, isServedByDevServer, shellName, userDataPath } from './shell/identity.ts'
import { configureDesktopLogger, createDesktopLogger, createFileLogger } from './shell/log/desktopLogger.ts'
import { createMainWindow } from './shell/mainWindow.ts'
import { createMenuArea } from './shell/menuArea.ts'
import { buildMenuTemplate } from './shell/menuTemplate.ts'
import { createNetworkBridgeArea } from './shell/networkBridge.ts'
import { createLinkOpener } from './shell/outsideLinks.ts'
import { startPageServer, WINDOW_ORIGIN } from './shell/pageServer.ts'
import { createShellArea } from './shell/shellArea.ts'
import { createShutdown } from './shell/shutdown.ts'
import { createSystemArea } from './shell/system/systemArea.ts'
import { createSystemProxy } from './shell/systemProxy.ts'
import { createAppUpdater } from './shell/updates/appUpdater.ts'
import { releaseKey } from './shell/updates/releaseKey.ts'
import { createUpdatesArea, isKeptByOwner } from './shell/updates/updatesArea.ts'
import { createUploads } from './shell/uploads.ts'
import { createSkillsArea } from './skills/skillsArea.ts'
import { createWorkspaceStorageArea } from './storage/workspaceStorageArea.ts'
import { exitProcess } from './threads/thread.ts'
import { createToolsArea } from './tools/toolsArea.ts'
import { createWebdataArea } from './webdata/webdataArea.ts'

/** Any address outside; the system is only asked which proxy leads there. */
const PROXY_PROBE_ADDRESS = 'https://api.openai.com'
/** A laptop changes its network while the program runs. */
const PROXY_CHECK_MS = 10_000
/** The window does not wait longer for a network that answers late. */
const NETWORK_PATIENCE_MS = 3000

// This cache is for our own code alone, not for the programs that we start.
delete process.env.NODE_COMPILE_CACHE
// Makes the programs that we start trust the system's certificates, also when a link has started us.
process.env.NODE_USE_SYSTEM_CA ??= '1'

// The system's temporary folder may be small or in memory, and SQLite needs room for whole tables.
process.env.SQLITE_TMPDIR ??= userDataPath

overrideAddresses(desktopFlags.addresses)
configureDesktopLogger('app.log')
const log = createDesktopLogger()

// The terminal that read our output may be gone; the program goes on.
for (const stream of [process.stdout, process.stderr]) {
  stream.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EPIPE' && error.code !== 'EIO')
      throw error
  })
}

// One forgotten promise must not take the user's running work with it.
process.on('unhandledRejection', reason => log.error('A task failed unnoticed:', reason))
process.on('uncaughtException', (error) => {
  log.error('The program ends after an unexpected error:', error)
  exitProcess('SIGKILL')
})

async function start() {
  const store = configsStore
  const channels = createChannelRegistry()
  const uploads = createUploads()
  const pages = await startPageServer({ channels, uploads, log })
  const { notifyToWindow, addressWithKey } = pages
  const host = await createHost({ name: shellName, userDataPath, uiOrigin: WINDOW_ORIGIN, uiPort: pages.port, log })

  // Each development server has a data folder of its own, and its program starts anew with each change.
  const greeting = isServedByDevServer ? undefined : await host.takeInstanceLock(addressWithKey)
  if (greeting !== undefined) {
    log.info('Another instance is already running. Exiting this instance.')
    // The running instance may have no window here. Without a terminal the key would only end up in a log.
    if (greeting && (!host.hasDisplay || process.stdout.isTTY))
      console.log(`ZideZarezi is already running at ${greeting}`)
    process.exit()
  }

  const openLink = createLinkOpener({ openAddress: host.openAddress, notifyToWindow, log })
  const window = createMainWindow({ host, store, log, address: `${WINDOW_ORIGIN}/`, openLink, bridgeScript: pages.windowScript, onClosed: quit })
  const deepLinks = createDeepLinks()

  // One for all areas: it keeps a copy of the file, and a second one would write over its changes.
  const secrets = createSecureStore({ secretsFile: join(userDataPath, 'secrets.json'), encryption: host.encryption, log })

  const updater = createAppUpdater({ version: applicationVersion, userDataPath, publicKey: releaseKey, notifyToWindow, log })
  // The start script chooses the newest version itself. The system, which starts the program for a link, may know only an old one.
  const successor = process.send || isKeptByOwner ? undefined : await updater.findSuccessor()
  if (successor)
    host.handOver(successor)

  const storage = createWorkspaceStorageArea({ userDataPath, uploads, log, notifyToWindow, areas: () => areas })
  // Every area plugs in here.
  const areas: DesktopArea[] = [
    createShellArea({ store, log, window, notifyToWindow, openLink, restart, areas: () => areas }),
    createMenuArea({ template: buildMenuTemplate({ isMac, isDev, name: shellName }), window, notifyToWindow, openLink, quit }),
    createUpdatesArea({ updater, store, restart, notifyToWindow, log }),
    createNetworkBridgeArea({ uploads, log }),
    createSystemArea({ host, log, notifyToWindow }),
    storage,
    createCaptureArea({ screens: host.screens, isMac, log }),
    createReadingArea({ log }),
    createToolsArea({
      userDataPath,
      store,
      secrets,
      encryption: host.encryption,
      openLink,
      answer: channels.answer,
      createLog: createFileLogger,
    }),
    createPairingArea({ secrets, createLog: createFileLogger }),
    createSignInArea({ secrets, deepLinks, registerDeepLinks: host.registerDeepLinks, openLink, notifyToWindow, createLog: createFileLogger }),
    createArtifactsArea({ userDataPath, channels, notifyToWindow, createLog: createFileLogger }),
    createWebdataArea({ openHiddenPage: host.openHiddenPage, log }),
    createKnowledgeArea({ userDataPath, listDatabases: storage.listDatabases, host, createLog: createFileLogger, notifyToWindow }),
    createEnginesArea({ userDataPath, store, createLog: createFileLogger, notifyToWindow }),
    createGitArea({ log: createFileLogger('git') }),
    createAgentsArea({ userDataPath, log: createFileLogger('acp'), notifyToWindow }),
    createSkillsArea({ userDataPath, log: createFileLogger('acp') }),
    createGlobalShortcutArea({ shortcuts: host.shortcuts, store, log, toggleWindow: () => void window.toggle() }),
  ]
  for (const area of areas)
    area.register(channels)

  const shutdown = createShutdown({
    log,
    restPage: async () => isDev ? undefined : pages.restPage(),
    releaseShortcuts: host.shortcuts.unregisterAll,
    removeChannels: channels.close,
    stops: [host.encryption.stop, ...areas.map(area => () => area.stop?.())],
    async exit() {
      pages.stop()
      await host.stop().catch(error => log.warn('The window system did not end properly:', error))
      // A drive that does not answer may keep even a killed process alive. Once disconnected, the start script no longer waits.
      if (hasStartScript()) {
        process.disconnect!()
        await once(process, 'disconnect')
      }
      exitProcess()
    },
  })

  const hasStartScript = () => process.connected && !isServedByDevServer
  let isEnding = false
  /** `again` is how the script starts the program anew, in the same terminal. */
  function end(again: { key: string, port: number } | false) {
    // This message tells the start script that the end is no crash. A script of an earlier version starts
    // again for anything but `false`. The script may have been killed just now: without the callback, that
    // error would end us like a crash.
    if (hasStartScript() && !isEnding)
      process.send!(again, () => {})
    // Quitting closes the window, which calls this function once more.
    isEnding = true
    void shutdown.quit()
  }
  function quit() {
    end(false)
  }
  function restart() {
    if (!hasStartScript())
      host.relaunchAfterExit(updater.nextFolder())
    end({ key: pages.key, port: pages.port })
  }

  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'])
    process.on(signal, quit)
  host.onDeepLink(deepLinks.open)
  deepLinks.openFromArguments(process.argv)
  host.onSecondLaunch((args) => {
    void window.show()
    deepLinks.openFromArguments(args)
  })

  log.info('app ready')
  // Until here the start script can still go back to the version before, since only the page opens databases.
  if (!isServedByDevServer)
    await host.noteStart()
  const applySystemProxy = createSystemProxy({ resolveProxy: host.resolveProxy, probeAddress: PROXY_PROBE_ADDRESS, env: process.env, log })
  await Promise.all([
    Promise.race([applySystemProxy(), wait(NETWORK_PATIENCE_MS)]),
    shareCertificates(userDataPath, process.env).catch(error => log.warn('Programs may not know the system\'s certificates:', error)),
  ])
  setInterval(applySystemProxy, PROXY_CHECK_MS).unref()
  const isShown = host.hasDisplay && await window.open().then(() => true, (error: Error) => void log.error(error.message))
  if (!isShown)
    console.log(`ZideZarezi is ready at ${addressWithKey}`)
  // Browsers keep unsent texts by the page's address, port included.
  if (!isShown && pages.missedPort)
    console.log(`Another program uses port ${pages.missedPort}. What you had written but not sent shows again when ZideZarezi gets that port back.`)
  await initAreas(areas, log)
}

start().catch((error: Error) => {
  log.error(`The program could not start: ${error.message}`)
  log.debug(error)
  process.exit(1)
})
