import type { Browser } from 'puppeteer-core'
import { rmSync } from 'node:fs'
import { access, mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { homedir, hostname } from 'node:os'
import { basename, join, relative, sep } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { browserFlags } from './browserFlags.ts'
import { findBrowsers, snapOf } from './browserLookup.ts'
import { proxyFlags } from './browserProxy.ts'

/** A browser whose owner forbids remote control shows an empty window and never answers. */
const START_LIMIT_MS = 30_000
/** A browser that hangs must not keep the program from ending. */
const CLOSE_LIMIT_MS = 5000

const profileName = (hasWindow: boolean) => hasWindow ? 'browser' : 'browser-hidden'

/** While this file is there, the next browser of its kind begins with a new profile. It holds what the window's page finds in its storage then. */
export const forgottenPath = (userDataPath: string, hasWindow: boolean): string => join(userDataPath, `${profileName(hasWindow)}-forgotten.json`)

/** Titles, addresses and what stood in the fields of pages. */
const HISTORY = ['Sessions', 'Sessions_Encrypted', 'History', 'History-journal']

export interface BrowserSurroundings {
  name: string
  userDataPath: string
  uiOrigin: string
  uiPort: number
  log: { warn: (...args: unknown[]) => void }
}

interface StartOptions extends BrowserSurroundings {
  /** Without a window the browser stays invisible, with a profile of its own. */
  window?: { x?: number, y?: number, width: number, height: number, hasWebSecurity: boolean, hasSpellCheck: boolean }
}

/** Starts the first browser that can be steered: a company may forbid it in one and not in another. */
export async function startBrowser(options: StartOptions): Promise<Browser> {
  const browsers = findBrowsers()
  let cause: unknown
  for (const path of browsers) {
    try {
      return await launch(path, options)
    }
    catch (error) {
      cause = error
      options.log.warn(`${path} cannot be used:`, (error as Error).message)
    }
  }
  const advice = 'Name another browser in ZIDEZAREZI_BROWSER, or set ZIDEZAREZI_HEADLESS=1 to open the program in a browser yourself.'
  throw new Error(`No browser could be steered (${browsers.join(', ')}). Rules of your organisation may forbid it. ${advice}`, { cause })
}

async function launch(executablePath: string, { window, userDataPath, log, ...surroundings }: StartOptions): Promise<Browser> {
  const profilePath = join(profilesFolder(executablePath, userDataPath), profileName(window !== undefined))
  const forgotten = forgottenPath(userDataPath, window !== undefined)
  if (await access(forgotten).then(() => true, () => false)) {
    await Promise.all([profilePath, ...cacheFoldersOf(profilePath)].map(folder => rm(folder, { recursive: true, force: true })))
      .catch(error => log.warn('The browser keeps something of before:', (error as Error).message))
  }
  // The file of the visible window stays until its page has read it.
  if (!window)
    await rm(forgotten, { force: true })
  const forgetHistory = () => HISTORY.forEach((name) => {
    try {
      rmSync(join(profilePath, 'Default', name), { recursive: true, force: true })
    }
    catch (error) {
      log.warn('The browser keeps its history:', (error as Error).message)
    }
  })
  forgetHistory()
  await removeForeignLock(profilePath)
  await setPreferences(profilePath, window?.hasSpellCheck ?? false)
  const { default: puppeteer } = await import('puppeteer-core')
  const proxy = await proxyFlags(process.env)
  // Not `AbortSignal.timeout`, which would also end a browser that has long been running.
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), START_LIMIT_MS)
  const browser = await puppeteer.launch({
    executablePath,
    args: [...proxy, ...browserFlags({
      ...surroundings,
      profilePath,
      hasWebSecurity: window?.hasWebSecurity ?? true,
      isRoot: process.getuid?.() === 0,
      isHeadless: !window,
      bounds: window,
    })],
    ignoreDefaultArgs: true,
    pipe: true,
    defaultViewport: null,
    networkEnabled: false,
    issuesEnabled: false,
    protocolTimeout: 0,
    signal: limit.signal,
    // The program ends by its own shutdown, which ends the browser.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  }).finally(() => clearTimeout(timer))
  browser.process()?.once('exit', forgetHistory)
  return browser
}

/** A snap may write into no hidden folder of the user, but into one of its own. */
function profilesFolder(browser: string, userDataPath: string): string {
  const snap = snapOf(browser)
  return snap ? join(homedir(), 'snap', snap, 'common', basename(userDataPath)) : userDataPath
}

/** A profile among the user's settings has its cache, with pages and searches, among the user's caches. */
function cacheFoldersOf(profilePath: string): string[] {
  const [{ XDG_CONFIG_HOME, XDG_CACHE_HOME }, home] = [process.env, homedir()]
  const places: Partial<Record<NodeJS.Platform, [settings: string, caches: string]>> = {
    linux: [XDG_CONFIG_HOME || join(home, '.config'), XDG_CACHE_HOME || join(home, '.cache')],
    darwin: [join(home, 'Library', 'Application Support'), join(home, 'Library', 'Caches')],
  }
  const [settings, caches] = places[process.platform] ?? []
  return settings && caches && profilePath.startsWith(settings + sep) ? [join(caches, relative(settings, profilePath))] : []
}

export async function closeBrowser(browser: Browser): Promise<void> {
  const hasEnded = browser.close().then(() => true, () => false)
  if (!await Promise.race([hasEnded, wait(CLOSE_LIMIT_MS, false, { ref: false })]))
    browser.process()?.kill('SIGKILL')
}

/** After a power cut the browser's lock may hold an older name of this computer: the browser would leave the profile to that "other" one. */
async function removeForeignLock(profilePath: string) {
  const lock = join(profilePath, 'SingletonLock')
  const owner = await readlink(lock).catch(() => '')
  if (owner && !owner.startsWith(`${hostname()}-`))
    await rm(lock, { force: true })
}

/** Some of the browser's habits can only be set in its profile. */
async function setPreferences(profilePath: string, hasSpellCheck: boolean) {
  const folder = join(profilePath, 'Default')
  const file = join(folder, 'Preferences')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const preferences = await readFile(file, 'utf8').then(JSON.parse).catch(() => ({}))
  await writeFile(file, JSON.stringify({
    ...preferences,
    browser: { ...preferences.browser, enable_spellchecking: hasSpellCheck },
    history: { saving_disabled: true },
    credentials_enable_service: false,
    // This check would ask the browser's maker about each key that the user saves.
    profile: { ...preferences.profile, password_manager_leak_detection: false },
  }))
}
