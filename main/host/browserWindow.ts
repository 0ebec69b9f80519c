/*
 * Starts a browser for the host's window and steers its first page over a DevTools session.
 * Everything that has to be in force for the first document is set up in `load` before it
 * navigates, and the caller gets the window object only after that has succeeded. The returned
 * methods share the session, the open flag and the lazily found desktop window. Closing the page,
 * losing the browser and calling `close` all end in `onGone`.
 */
import type { Browser, CDPSession, Page } from 'puppeteer-core'
import type { BrowserSurroundings } from './browserProcess.ts'
import type { DesktopWindow } from './desktopWindows.ts'
import type { HostWindow, WindowOptions } from './host.ts'
import type { OwnPageOptions } from './ownPage.ts'
import { readFile, rm } from 'node:fs/promises'
import { extname } from 'node:path'
import { closeBrowser, forgottenPath, startBrowser } from './browserProcess.ts'
import { logInToProxy } from './browserProxy.ts'
import { findDesktopWindow, setAboveOnWindows } from './desktopWindows.ts'
import { refuseNewWindows } from './newWindows.ts'
import { openMacBrowser } from './openOutside.ts'
import { stayOnOwnAddress } from './ownAddress.ts'
import { openOwnPage } from './ownPage.ts'
import { patternsOutside, watchResponseHeaders } from './responseHeaders.ts'
import { watchBounds } from './windowBounds.ts'
import { writeWindowEntry } from './windowEntry.ts'

interface BrowserWindowOptions extends BrowserSurroundings {
  window: WindowOptions
  /** Called when the user wants a window of the browser that shows ours. */
  openBrowser?: (program: string) => void
}

export interface BrowserWindow extends HostWindow {
  browser: Browser
  /** A page of the host's own in the same browser. */
  openPage: (options: OwnPageOptions) => Promise<Page>
  /** Calls the listener each time that the page is loaded anew. */
  onLoad: (listener: () => void) => void
}

/**
 * Without an `openBrowser` from the caller, systems other than macOS get none, and the wish for a
 * browser window is then ignored.
 */
export async function openBrowserWindow(
  { window: options, openBrowser = process.platform === 'darwin' ? openMacBrowser : undefined, ...surroundings }: BrowserWindowOptions,
): Promise<BrowserWindow> {
  const browser = await startBrowser({ ...surroundings, window: options })
  const program = browser.process()?.spawnfile ?? ''
  const processId = browser.process()?.pid ?? 0
  if (process.env.WAYLAND_DISPLAY && options.icon) {
    void writeWindowEntry({ name: surroundings.name, icon: options.icon, browser: program })
      .catch(error => surroundings.log.warn('The desktop will not know the icon:', error))
  }
  const [page] = await browser.pages()
  if (!page)
    throw new Error('The browser started without a window.')
  const session = await page.createCDPSession()
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const closedListeners = new Set<() => void>()
  let isOpen = true
  let isAlwaysOnTop = false
  // Holds the promise rather than its result, so that calls at the same time share one search.
  let desktopWindow: Promise<DesktopWindow | undefined> | undefined

  const bounds = watchBounds(session, windowId)
  const ownAddresses = new Set<string>()

  // Several events can report the same end, such as the page's "close" followed by the browser's
  // "disconnected". The flag lets the first one through, so listeners run once.
  function onGone() {
    if (!isOpen)
      return
    isOpen = false
    bounds.stop()
    void desktopWindow?.then(found => found?.close())
    // Hidden pages would keep the browser running.
    void closeBrowser(browser)
    for (const listener of closedListeners)
      listener()
  }
  // Both events are needed: the page can close while the browser runs on, and a browser that
  // crashes ends the connection.
  page.once('close', onGone)
  browser.once('disconnected', onGone)

  async function findWindow() {
    const found = await (desktopWindow ??= findDesktopWindow(processId))
    // The window manager may not know the window yet: the next call looks again.
    if (!found)
      desktopWindow = undefined
    return found
  }

  async function setAlwaysOnTop(enabled: boolean) {
    // Gives false when the window is closed or the desktop does not find it. The remembered state
    // changes only after a success.
    const done = isOpen && await (process.platform === 'win32' ? setAboveOnWindows(processId, enabled) : (await findWindow())?.setAbove(enabled))
    if (done)
      isAlwaysOnTop = enabled
    return done ?? false
  }

  /** The browser's own zoom cannot be set from outside; this does the same and lasts until the window closes. */
  async function setZoom(factor: number) {
    // Zeros leave the page's size and pixel ratio as they are, so that only the scale changes:
    // 1.25 shows everything a quarter larger. A factor of 1 removes the override altogether.
    if (factor === 1)
      await session.send('Emulation.clearDeviceMetricsOverride')
    else
      await session.send('Emulation.setDeviceMetricsOverride', { width: 0, height: 0, deviceScaleFactor: 0, scale: factor, mobile: false })
  }

  // The order matters: scripts, header rules, proxy login and permission have to be there before
  // `Page.navigate`, or the first document would load without them.
  async function load(page: Page) {
    await session.send('Page.enable')
    refuseNewWindows({ page, pageSession: session, ownAddresses, openAddress: options.openLink, openBrowser: () => openBrowser?.(program) })
    const script = options.script + (options.icon ? await iconScript(options.icon) : '')
    // The origin comes from the address that is opened. An address that cannot be parsed throws
    // here, which ends the browser.
    const runFirst = (script: string) => session.send('Page.addScriptToEvaluateOnNewDocument', { source: guardScript(script, new URL(options.address).origin) })
    await runFirst(script)
    const forgotten = forgottenPath(surroundings.userDataPath, true)
    // Without the file there is nothing to restore, and the steps that depend on `filling` are
    // skipped.
    const storage = await readFile(forgotten, 'utf8').catch(() => undefined)
    // The file's JSON is put into the script as an object literal: {"theme":"dark"} sets the key
    // "theme" before the page's own scripts read it.
    const filling = storage && await runFirst(`Object.assign(localStorage, ${storage})`)
    if (options.rewriteResponseHeaders)
      await watchResponseHeaders(session, surroundings.uiOrigin, options.rewriteResponseHeaders)
    await logInToProxy(page, process.env, patternsOutside(surroundings.uiOrigin))
    await stayOnOwnAddress({ page, origin: surroundings.uiOrigin, openLink: options.openLink })
    // The menu's "Paste" reads the clipboard, for which the browser would first ask the user.
    await session.send('Browser.setPermission', { origin: surroundings.uiOrigin, permission: { name: 'clipboard-read' }, setting: 'granted' })
    await bounds.read()
    if (options.isMaximized)
      await bounds.setState('maximized')
    if (options.zoom)
      await setZoom(options.zoom)
    // Listens before navigating, because the event may come before the answer to `Page.navigate`.
    const hasArrived = new Promise(resolve => session.once('Page.frameNavigated', resolve))
    // A failed connection does not reject the command but comes back as `errorText`.
    const { errorText } = await session.send('Page.navigate', { url: options.address })
    if (errorText)
      throw new Error(`The window cannot load ${options.address}: ${errorText}`)
    // The history is cleared only after the page has arrived: else "back" would lead to the browser's empty first page.
    await hasArrived
    // If the script stayed, each reload would overwrite newer values with the old ones. The file
    // goes only now, so that a failed load keeps it for the next start.
    if (filling) {
      await session.send('Page.removeScriptToEvaluateOnNewDocument', filling)
      await rm(forgotten, { force: true })
    }
    // The page gets a new process a moment later. Waits until that one answers.
    await session.send('Runtime.evaluate', { expression: '0' })
    await session.send('Page.resetNavigationHistory')
    if (options.isAlwaysOnTop)
      await setAlwaysOnTop(true)
    if (options.leastWidth && options.leastHeight)
      await (await findWindow())?.setLeastSize(options.leastWidth, options.leastHeight)
  }

  try {
    await load(page)
  }
  catch (error) {
    // The caller gets no window object after a failure and so could not end the browser itself.
    await closeBrowser(browser)
    throw error
  }

  return {
    browser,
    openPage: options => openOwnPage(browser, options, ownAddresses),
    // Frames inside the page have a parent and are passed over; only the top frame's navigation
    // calls the listener.
    onLoad: listener => void session.on('Page.frameNavigated', ({ frame }) => frame.parentId ?? listener()),
    isOpen: () => isOpen,
    isAlwaysOnTop: () => isAlwaysOnTop,
    setAlwaysOnTop,
    isFocused: async () => isOpen && await page.evaluate(() => document.hasFocus()),
    // A closed window can no longer be asked, so the last known state answers.
    state: async () => isOpen ? bounds.read() : bounds.latest(),
    minimize: () => bounds.setState('minimized'),
    maximize: () => bounds.setState('maximized'),
    restore: () => bounds.setState('normal'),
    async focus() {
      // This selects the page within its browser; `activate` then brings the window forward on the
      // desktop.
      await page.bringToFront()
      await (await findWindow())?.activate()
    },
    toggleFullScreen: () => bounds.toggleFullScreen(),
    setZoom,
    openDeveloperTools: async () => void await page.openDevTools(),
    reload: async () => void await session.send('Page.reload'),
    pathOfFile: reference => readFilePath(session, reference),
    onStateChange: bounds.onChange,
    onClosed: listener => void closedListeners.add(listener),
    async close() {
      await closeBrowser(browser)
      // Runs the closed listeners before `close` resolves, in case no event has done so yet.
      onGone()
    },
  }
}

/** The browser gives its window the icon of the page. */
async function iconScript(path: string): Promise<string> {
  const address = `data:image/${extname(path) === '.ico' ? 'x-icon' : 'png'};base64,${await readFile(path, 'base64')}`
  // The script runs before the document has a head, so it waits for the parsed page. An icon that
  // the page names itself is kept.
  return `
    document.addEventListener('DOMContentLoaded', () => {
      if (!document.querySelector('link[rel~=icon]'))
        document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: '${address}' }))
    })`
}

/** The window may wander to other sites, and frames may hold anything: neither gets the script. */
function guardScript(script: string, origin: string): string {
  // The line break before the last brace keeps a script that ends in a line comment from
  // swallowing it.
  return `if (window.top === window && location.origin === ${JSON.stringify(origin)}) {\n${script}\n}`
}

/**
 * The page keeps its files in `hostFiles` under a reference. The browser hands out a handle to the
 * file, from which it can tell the path. An unknown reference gives an empty string.
 */
async function readFilePath(session: CDPSession, reference: string): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', { expression: `globalThis.hostFiles?.get(${JSON.stringify(reference)})` })
  if (!result.objectId)
    return ''
  try {
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId })
    return path
  }
  finally {
    // An unreleased handle would keep the file object alive in the page, also when its path could
    // not be read.
    await session.send('Runtime.releaseObject', { objectId: result.objectId })
  }
}
