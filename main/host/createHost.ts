import type { Browser } from 'puppeteer-core'
import type { BrowserWindow } from './browserWindow.ts'
import type { Host } from './host.ts'
import type { OwnPageOptions } from './ownPage.ts'
import { createGlobalShortcuts } from './globalShortcuts.ts'
import { createInstanceLock } from './instanceLock.ts'
import { relaunchAfterExit } from './relaunch.ts'
import { createStringEncryption } from './stringEncryption.ts'

interface HostOptions {
  name: string
  userDataPath: string
  /** The page's storage hangs on its origin, so that one stays while the port behind it changes. */
  uiOrigin: string
  uiPort: number
  log: Record<'debug' | 'info' | 'warn' | 'error', (...args: unknown[]) => void>
}

/** The heavy parts are loaded when they are first asked for. */
export async function createHost({ log, ...surroundings }: HostOptions): Promise<Host> {
  const { name, userDataPath } = surroundings
  const hasDisplay = canShowWindows(process.platform, process.env)
  const schemes = new Set<string>()
  const secondLaunchListeners = new Set<(args: string[]) => void>()
  const deepLinkListeners = new Set<(address: string) => void>()
  const lock = createInstanceLock({ userDataPath, onSecondLaunch: args => void receiveLaunch(args) })
  const shortcuts = createGlobalShortcuts()
  let window: BrowserWindow | undefined
  let invisibleBrowser: Promise<Browser> | undefined
  let invisiblePages = 0

  async function receiveLaunch(args: string[]) {
    const { splitDeepLinks } = await import('./deepLinks.ts')
    const { addresses, others } = splitDeepLinks(args, schemes)
    secondLaunchListeners.forEach(listener => listener(others))
    for (const address of addresses)
      deepLinkListeners.forEach(listener => listener(address))
  }

  async function openAddress(address: string) {
    const outside = await import('./openOutside.ts')
    await outside.openAddress(address)
  }

  async function openPage(options: OwnPageOptions) {
    if (window?.isOpen())
      return window.openPage(options)
    const { startBrowser } = await import('./browserProcess.ts')
    const { openOwnPage } = await import('./ownPage.ts')
    invisiblePages++
    invisibleBrowser ??= startBrowser(surroundings)
    const page = await openOwnPage(await invisibleBrowser, options)
    page.once('close', () => {
      if (--invisiblePages === 0)
        void closeInvisibleBrowser()
    })
    return page
  }

  async function closeInvisibleBrowser() {
    const closing = invisibleBrowser
    invisibleBrowser = undefined
    await closing?.then(browser => browser.close()).catch(() => {})
  }

  return {
    hasDisplay,
    async openWindow(options) {
      if (!hasDisplay)
        throw new Error('There is no display for a window.')
      const { openBrowserWindow } = await import('./browserWindow.ts')
      return window = await openBrowserWindow({
        ...surroundings,
        window: options,
        openAddress: address => void openAddress(address).catch(error => log.warn('The system\'s browser could not be opened:', error)),
      })
    },
    takeInstanceLock: () => lock.take(process.argv.slice(2)),
    onSecondLaunch: listener => void secondLaunchListeners.add(listener),
    onDeepLink: listener => void deepLinkListeners.add(listener),
    async registerDeepLinks(scheme) {
      schemes.add(scheme)
      const { registerScheme } = await import('./deepLinks.ts')
      return registerScheme(scheme, name, [process.execPath, ...process.argv.slice(1, 2)])
    },
    async displays() {
      if (!hasDisplay)
        return []
      const { listDisplays } = await import('./displays.ts')
      return listDisplays()
    },
    async showOpenDialog(options) {
      if (!hasDisplay)
        throw new Error('There is no display for a dialog.')
      const { showSystemOpenDialog } = await import('./openDialog.ts')
      const answer = await showSystemOpenDialog(options)
      if (answer)
        return answer
      const { showPickerPage } = await import('./pickerPage.ts')
      if (!window?.isOpen())
        throw new Error('There is no window to which a dialog could belong.')
      return showPickerPage(await window.openPage({ isHidden: false, width: 640, height: 560 }), options)
    },
    shortcuts,
    async resolveProxy(address) {
      const { resolveSystemProxy } = await import('./systemProxy.ts')
      return resolveSystemProxy(address)
    },
    encryption: createStringEncryption({ userDataPath, log }),
    openAddress,
    async openPath(path) {
      const outside = await import('./openOutside.ts')
      return outside.openPath(path)
    },
    async revealPath(path) {
      const outside = await import('./openOutside.ts')
      await outside.revealPath(path)
    },
    async openHiddenPage(options) {
      const { createHiddenPage } = await import('./hiddenPage.ts')
      return createHiddenPage(options, { openPage, canShow: () => window?.isOpen() ?? false })
    },
    relaunchAfterExit: () => relaunchAfterExit(),
    async stop() {
      await Promise.all([window?.close(), closeInvisibleBrowser(), shortcuts.unregisterAll()])
      shortcuts.stop()
      lock.stop()
    },
  }
}

export function canShowWindows(platform: string, env: Record<string, string | undefined>): boolean {
  if (env.ZIDEZAREZI_HEADLESS === '1')
    return false
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
