/*
 * Builds the host that the rest of the program uses to reach windows, hidden pages, dialogs, links
 * and the system. It holds at most one current window and, while none is open, one invisible
 * browser that hidden pages share and that ends with the last of them. Launches of a second
 * instance come in through the lock and are split into links and other arguments. `stop` ends the
 * browsers before it gives the lock back.
 */
import type { Browser } from 'puppeteer-core'
import type { BrowserWindow } from './browserWindow.ts'
import type { Host } from './host.ts'
import type { OwnPageOptions } from './ownPage.ts'
import { access, chmod, constants, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createGlobalShortcuts } from './globalShortcuts.ts'
import { createInstanceLock, lockAddress } from './instanceLock.ts'
import { pageTexts } from './pageTexts.ts'
import { commandIn, relaunchAfterExit } from './relaunch.ts'
import { createRunningNote } from './runningNote.ts'
import { createStringEncryption } from './stringEncryption.ts'
import { createWindowsShortcuts } from './windowsShortcuts.ts'

/** Longer than a browser gets to close. Then the lock is released, even if something does not answer: the next start needs it. */
const STOP_LIMIT_MS = 8000

interface HostOptions {
  name: string
  userDataPath: string
  /** The page's storage hangs on its origin, so that one stays while the port behind it changes. */
  uiOrigin: string
  uiPort: number
  log: Record<'debug' | 'info' | 'warn' | 'error', (...args: unknown[]) => void>
}

/** The heavy parts are loaded when they are first asked for. */
export async function createHost(surroundings: HostOptions): Promise<Host> {
  const { name, userDataPath, log } = surroundings
  // Comes first, because the lock and the encryption are given this folder.
  await prepareDataFolder(userDataPath, log)
  const hasDisplay = canShowWindows(process.platform, process.env)
  // Read anew at each launch, so a scheme counts from the moment it is registered. Links of other
  // schemes stay among the ordinary arguments.
  const schemes = new Set<string>()
  const secondLaunchListeners = new Set<(args: string[]) => void>()
  const deepLinkListeners = new Set<(address: string) => void>()
  const lock = createInstanceLock({ userDataPath, onSecondLaunch: args => void receiveLaunch(args) })
  const note = createRunningNote()
  const shortcuts = process.platform === 'win32' ? createWindowsShortcuts() : createGlobalShortcuts()
  let window: BrowserWindow | undefined
  // Holds the promise, so that pages opened at the same time wait for one browser instead of
  // starting two.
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

  // An open window lends its browser. Otherwise the page goes into the invisible one, which is
  // started when needed.
  async function openPage(options: OwnPageOptions) {
    if (window?.isOpen())
      return window.openPage(options)
    const { startBrowser } = await import('./browserProcess.ts')
    const { openOwnPage } = await import('./ownPage.ts')
    // Counts before the first wait on the browser. If one page is open and a second is on its way,
    // closing the first leaves 1, and the browser stays for the second.
    invisiblePages++
    try {
      const page = await openOwnPage(await (invisibleBrowser ??= startBrowser(surroundings)), options)
      page.once('close', releaseInvisibleBrowser)
      return page
    }
    catch (error) {
      // A failed page gives its count back. After a failed start this also drops the rejected
      // promise, so the next call starts afresh.
      releaseInvisibleBrowser()
      throw error
    }
  }

  function releaseInvisibleBrowser() {
    if (--invisiblePages === 0)
      void closeInvisibleBrowser()
  }

  async function closeInvisibleBrowser() {
    const closing = invisibleBrowser
    // Forgotten before the closing begins: a page opened meanwhile must start a new browser, not
    // join the one that ends.
    invisibleBrowser = undefined
    // Imports nothing without need: after a change of the sources the file may no longer fit the running program.
    if (!closing)
      return
    const { closeBrowser } = await import('./browserProcess.ts')
    // The start itself may have failed, and then there is nothing to close.
    await closing.then(closeBrowser).catch(() => {})
  }

  return {
    hasDisplay,
    async openWindow(options) {
      if (!hasDisplay)
        throw new Error('There is no display for a window.')
      const { openBrowserWindow } = await import('./browserWindow.ts')
      // The old browser has to end first, or it would take the new window with it.
      await window?.close()
      try {
        // Assigned only after the window has loaded. After a failure the old, closed window stays
        // here, which `isOpen` tells.
        return window = await openBrowserWindow({ ...surroundings, window: options })
      }
      catch (error) {
        // A dead display makes the browser fail with an error of its own, so the cause is looked
        // up afterwards and named instead.
        throw await isDisplayDead()
          ? new Error(
              `The display "${process.env.DISPLAY}" does not answer. Name another one in DISPLAY, or set ZIDEZAREZI_HEADLESS=1 to use the program in a browser.`,
            )
          : error
      }
    },
    takeInstanceLock: greeting => lock.take(process.argv.slice(2), greeting),
    // A missing note does not hinder the start; it is only logged.
    noteStart: () => note.leave(lockAddress(userDataPath, process.platform)).catch(error => log.warn('An update will not know that the program runs:', error)),
    onSecondLaunch: listener => void secondLaunchListeners.add(listener),
    onDeepLink: listener => void deepLinkListeners.add(listener),
    // The command holds the runtime, its flag and the script, but none of the present arguments.
    // The system adds the link itself.
    async registerDeepLinks(scheme) {
      schemes.add(scheme)
      const { registerScheme } = await import('./deepLinks.ts')
      // A link starts the program without the start script, which otherwise sets its environment.
      return registerScheme(scheme, name, [process.execPath, '--use-system-ca', ...process.argv.slice(1, 2)])
    },
    async displays() {
      if (!hasDisplay)
        return []
      const { listDisplays } = await import('./displays.ts')
      return listDisplays()
    },
    // The system's dialog comes first. Without an answer from it, a page in the window's browser
    // takes its place, which needs an open window.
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
      const page = await window.openPage({ isHidden: false, width: 640, height: 560 })
      const { saveAs } = options
      if (!saveAs)
        return showPickerPage(page, options)
      // The page can only choose a folder here, to which the name is added: "/home/a" and
      // "notes.txt" give "/home/a/notes.txt". A list without folders stays empty.
      const { canceled, filePaths } = await showPickerPage(page, { title: options.title, properties: ['openDirectory'] })
      return { canceled, filePaths: filePaths.map(folder => join(folder, saveAs)) }
    },
    // Changes the shared object in place, so texts that are not given keep their values.
    setPageTexts: texts => void Object.assign(pageTexts, texts),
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
    // Leaves two files. The one with the storage is read by the next window, which puts the values
    // back before its page runs. It may be read by its owner only, and it is written only while a
    // window is open.
    async forgetPages(storage) {
      const { forgottenPath } = await import('./browserProcess.ts')
      await writeFile(forgottenPath(userDataPath, false), '{}')
      if (!window?.isOpen())
        return
      const path = forgottenPath(userDataPath, true)
      await writeFile(path, JSON.stringify(storage), { mode: 0o600 })
      // When the page loads again without a restart, its storage is in use again and must not be deleted.
      window.onLoad(() => void rm(path, { force: true }))
    },
    async openHiddenPage(options) {
      const { createHiddenPage } = await import('./hiddenPage.ts')
      // Asks at the time of use, since the window may open or close during the hidden page's life.
      return createHiddenPage(options, { openPage, canShow: () => window?.isOpen() ?? false })
    },
    screens: {
      sources: async kind => hasDisplay ? (await import('./screenCapture.ts')).listCaptureSources(kind) : [],
      access: async () => (await import('./screenCapture.ts')).readScreenAccess(),
      openAccessSettings: async () => (await import('./screenCapture.ts')).openScreenAccessSettings(),
      async chooseRegion(image) {
        if (!window?.isOpen())
          throw new Error('There is no window from which a region could be chosen.')
        const { showRegionPage } = await import('./regionPage.ts')
        return showRegionPage(await window.openPage({ isHidden: false, width: 800, height: 600 }), image)
      },
    },
    relaunchAfterExit: folder => relaunchAfterExit(commandIn(folder)),
    // Unlike the restart above, this passes on the present arguments and ends the process at once,
    // without `stop`.
    handOver(folder) {
      relaunchAfterExit(commandIn(folder, process.argv.slice(1)))
      process.exit()
    },
    async stop() {
      // All of these run side by side, so the limit counts for them together and not for each.
      const haveEnded = Promise.all([window?.close(), closeInvisibleBrowser(), shortcuts.unregisterAll(), note.remove().catch(() => {})])
      // The timer does not keep the process alive, so a quick stop need not wait out the limit.
      await Promise.race([haveEnded, wait(STOP_LIMIT_MS, undefined, { ref: false })])
      shortcuts.stop()
      // Comes after the browsers, or a new instance could start while they still use the same
      // data.
      lock.stop()
    },
  }
}

/** The program can keep nothing without this folder, and no other user may read what it holds. */
async function prepareDataFolder(path: string, log: HostOptions['log']) {
  try {
    // An existing folder is no error, but it keeps its old mode, which is why the mode is set
    // again below.
    await mkdir(path, { recursive: true, mode: 0o700 })
    // Finds a folder that exists but is read-only, which `mkdir` would let pass.
    await access(path, constants.W_OK)
  }
  catch (error) {
    throw new Error(`The folder for your data cannot be written: ${path} (${(error as Error).message})`)
  }
  // Some file systems know no owners.
  await chmod(path, 0o700).catch(error => log.warn(`Other users of this machine may be able to read ${path}:`, error))
}

/**
 * Only X11 on Linux can be asked. An answer is all that counts, so the connection is closed again
 * at once.
 */
async function isDisplayDead(): Promise<boolean> {
  if (process.platform !== 'linux' || !process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
    return false
  const { connectToXServer } = await import('./xServer.ts')
  const server = await connectToXServer()
  server?.client.close()
  return !server
}

/**
 * The setting wins over any display, but only with the exact value "1". On Linux an empty DISPLAY
 * counts as none; other systems are taken to have a display.
 */
function canShowWindows(platform: string, env: Record<string, string | undefined>): boolean {
  if (env.ZIDEZAREZI_HEADLESS === '1')
    return false
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
