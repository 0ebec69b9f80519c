import type { Browser } from 'puppeteer-core'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { browserFlags } from './browserFlags.ts'
import { findBrowser } from './browserLookup.ts'

/** A browser that hangs must not keep the program from ending. */
const CLOSE_LIMIT_MS = 5000

export interface BrowserSurroundings {
  name: string
  userDataPath: string
  uiOrigin: string
  uiPort: number
}

interface StartOptions extends BrowserSurroundings {
  /** Without a window the browser stays invisible, with a profile of its own. */
  window?: { x?: number, y?: number, width: number, height: number, hasWebSecurity: boolean, hasSpellCheck: boolean }
}

export async function startBrowser({ window, userDataPath, ...surroundings }: StartOptions): Promise<Browser> {
  const executablePath = findBrowser()
  const profilePath = join(userDataPath, window ? 'browser' : 'browser-hidden')
  await setPreferences(profilePath, window?.hasSpellCheck ?? false)
  const { default: puppeteer } = await import('puppeteer-core')
  return puppeteer.launch({
    executablePath,
    args: browserFlags({
      ...surroundings,
      profilePath,
      hasWebSecurity: window?.hasWebSecurity ?? true,
      isRoot: process.getuid?.() === 0,
      isHeadless: !window,
      bounds: window,
    }),
    ignoreDefaultArgs: true,
    pipe: true,
    defaultViewport: null,
    networkEnabled: false,
    issuesEnabled: false,
    protocolTimeout: 0,
    // The program ends by its own shutdown, which ends the browser.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  })
}

export async function closeBrowser(browser: Browser): Promise<void> {
  const hasEnded = browser.close().then(() => true, () => false)
  if (!await Promise.race([hasEnded, wait(CLOSE_LIMIT_MS, false, { ref: false })]))
    browser.process()?.kill('SIGKILL')
}

/** Some of the browser's habits can only be set in its profile. */
async function setPreferences(profilePath: string, hasSpellCheck: boolean) {
  const folder = join(profilePath, 'Default')
  const file = join(folder, 'Preferences')
  await mkdir(folder, { recursive: true })
  const preferences = await readFile(file, 'utf8').then(JSON.parse).catch(() => ({}))
  await writeFile(file, JSON.stringify({
    ...preferences,
    browser: { ...preferences.browser, enable_spellchecking: hasSpellCheck },
    credentials_enable_service: false,
  }))
}
