import type { DesktopArea } from './shell/channelRegistry.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { APP_LIFECYCLE_IPC_CHANNELS } from '#shared/channels/shell.ts'
import { createHost } from './host/createHost.ts'
import { createChannelRegistry } from './shell/channelRegistry.ts'
import { configsStore } from './shell/configStore.ts'
import { createDeepLinks } from './shell/deepLinks.ts'
import { createGlobalShortcutArea } from './shell/globalShortcut.ts'
import { desktopFlags, isDev, isMac, shellName, userDataPath } from './shell/identity.ts'
import { configureDesktopLogger, createDesktopLogger } from './shell/log/desktopLogger.ts'
import { createMainWindow } from './shell/mainWindow.ts'
import { createMenuArea } from './shell/menuArea.ts'
import { buildMenuTemplate } from './shell/menuTemplate.ts'
import { createNetworkBridgeArea } from './shell/networkBridge.ts'
import { startPageServer, WINDOW_ORIGIN } from './shell/pageServer.ts'
import { createShellArea } from './shell/shellArea.ts'
import { createShutdown } from './shell/shutdown.ts'
import { createSystemArea } from './shell/system/systemArea.ts'
import { applySystemProxy } from './shell/systemProxy.ts'
import { createWorkspaceStorageArea } from './storage/workspaceStorageArea.ts'

/** Any address outside; the system is only asked which proxy leads there. */
const PROXY_PROBE_ADDRESS = 'https://api.openai.com'

overrideAddresses(desktopFlags.addresses)
configureDesktopLogger('app.log')
const log = createDesktopLogger()

// The terminal that read our output may be gone; the program goes on.
for (const stream of [process.stdout, process.stderr]) {
  stream.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EPIPE')
      throw error
  })
}

// One forgotten promise must not take the user's running work with it.
process.on('unhandledRejection', reason => log.error('A task failed unnoticed:', reason))
process.on('uncaughtExceptionMonitor', error => log.error('The program ends after an unexpected error:', error))

async function start() {
  const store = configsStore
  const channels = createChannelRegistry()
  const pages = await startPageServer({ channels, store, log })
  const { notifyToWindow } = pages
  const host = await createHost({ name: shellName, userDataPath, uiOrigin: WINDOW_ORIGIN, uiPort: pages.port, log })

  if (!isDev && !await host.takeInstanceLock()) {
    log.info('Another instance is already running. Exiting this instance.')
    process.exit()
  }

  const window = createMainWindow({ host, store, log, address: `${WINDOW_ORIGIN}/`, bridgeScript: pages.windowScript, onClosed: () => isMac || quit() })
  const globalShortcut = createGlobalShortcutArea({ shortcuts: host.shortcuts, store, log, toggleWindow: () => void window.toggle() })
  const deepLinks = createDeepLinks()

  // Every subsystem plugs in here.
  const areas: DesktopArea[] = [
    createShellArea({ host, store, log, window, notifyToWindow, confirmQuit, restart }),
    createMenuArea({ template: buildMenuTemplate({ isMac, isDev, name: shellName }), window, notifyToWindow, openAddress: host.openAddress, quit }),
    createNetworkBridgeArea({ log }),
    createSystemArea({ host, log }),
    createWorkspaceStorageArea({ userDataPath, log }),
    globalShortcut,
  ]
  for (const area of areas)
    area.register(channels)

  const shutdown = createShutdown({
    log,
    askPage() {
      const isWindowGone = host.hasDisplay && !window.current()
      const asks = !isDev && !isWindowGone && pages.hasPage()
      if (asks)
        notifyToWindow(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT, undefined)
      return asks
    },
    releaseShortcuts: host.shortcuts.unregisterAll,
    removeChannels: () => areas.forEach(area => area.unregister(channels)),
    stops: areas.map(area => () => area.stop?.()),
    async exit() {
      pages.stop()
      await host.stop().catch(error => log.warn('The window system did not end properly:', error))
      process.exit()
    },
  })

  function quit() {
    void shutdown.quit()
  }
  function confirmQuit() {
    shutdown.confirmPage()
  }
  function restart() {
    host.relaunchAfterExit()
    quit()
  }

  process.on('SIGTERM', quit)
  process.on('SIGINT', quit)
  host.onDeepLink(deepLinks.open)
  deepLinks.openFromArguments(process.argv)
  host.onSecondLaunch((args) => {
    // On macOS the program outlives its window, and starting it again is how the window comes back.
    void (isMac ? window.open().then(window.show) : window.show())
    deepLinks.openFromArguments(args)
  })

  log.info('app ready')
  await applySystemProxy({ resolveProxy: host.resolveProxy, probeAddress: PROXY_PROBE_ADDRESS, env: process.env, log })
  if (host.hasDisplay)
    await window.open()
  else
    console.log(`ZideZarezi is ready at ${pages.addressWithKey}`)
  await globalShortcut.registerStored()
  await Promise.all(areas.map(area => area.init?.()))
}

start().catch((error: Error) => {
  log.error(`The program could not start: ${error.message}`)
  log.debug(error)
  process.exit(1)
})
