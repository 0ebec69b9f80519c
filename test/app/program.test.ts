/*
 * Runs the program as a real child process and looks at it through a browser: how it starts, who
 * may use it, how it restarts and how it ends. The browser is shared by all tests, while the home
 * is new for each. Processes are recorded as they start, so that the cleanup can end them before
 * it removes the home they work in.
 */
import type { ChildProcess } from 'node:child_process'
import type { Browser, Page } from 'playwright-core'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { launchBrowser } from '../launchBrowser.ts'
import { makeHome, readAddress, spawnProgram } from './startProgram.ts'

/** Not a port that other tests use: they might take it during a restart. */
const OWN_PORT = '48100'

const root = join(import.meta.dirname, '..', '..')
const programs: ChildProcess[] = []
let home: Awaited<ReturnType<typeof makeHome>>
let browser: Browser

beforeAll(async () => {
  // Builds the interface just when there is none. An existing build is used as it is, whatever has
  // changed in the sources since.
  if (!existsSync(join(root, 'dist', 'ui', 'index.html')))
    await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'error' })
  browser = await launchBrowser()
})
beforeEach(async () => {
  home = await makeHome()
})
afterEach(async () => {
  // Taking all entries out at once leaves the list empty for the next test.
  for (const program of programs.splice(0)) {
    // A process that a signal has ended also has the exit code null, as in the first test. For
    // such a process kill() returns false, so nothing waits for an exit event that has already
    // passed.
    if (program.exitCode === null && program.kill('SIGTERM'))
      await once(program, 'exit')
  }
  await home.remove()
})
// The browser is undefined if the build or the launch failed.
afterAll(() => browser?.close())

function start(script?: string, env?: Record<string, string>) {
  const program = spawnProgram({ home: home.home, script, env })
  programs.push(program)
  return program
}

const firstQuestion = (page: Page) => page.getByText('What brings you to Vorn Studio?')

it('serves its window to a browser, keeps settings and ends in order', async () => {
  const program = start()
  const page = await browser.newPage()
  const errors: string[] = []
  page.on('console', message => message.type() === 'error' && errors.push(message.text()))
  const address = await readAddress(program)
  await page.goto(address)
  await firstQuestion(page).waitFor()
  const { name, appData } = await page.evaluate(() => desktopApi!.get('getWhoAmI'))
  expect(name).toBe('ZideZarezi')
  // True only if the server sends the headers that isolate the page from other origins.
  expect(await page.evaluate('crossOriginIsolated')).toBe(true)
  await page.evaluate(() => desktopApi!.sendAndReceive('window:setAlwaysOnTop', { enabled: true }))
  await page.evaluate(() => desktopApi!.sendAndReceive('updateSpellcheckSetting', { enabled: false }))
  await page.reload()
  await firstQuestion(page).waitFor()
  expect(await page.evaluate(() => document.documentElement.spellcheck)).toBe(false)

  // A second launch prints the running program's address, ends at once and leaves that program running.
  const second = start()
  expect(await readAddress(second)).toBe(address)
  // The event carries exit code and signal: the second launch ended by itself, with code 0.
  expect(await once(second, 'exit')).toEqual([0, null])
  expect(await page.evaluate(() => desktopApi!.get('window:getAlwaysOnTop'))).toBe(true)
  expect(errors).toEqual([])

  program.kill('SIGHUP')
  // An unhandled SIGHUP would give [null, 'SIGHUP']. SIGTERM shows that the program caught the
  // signal and went through its own ending. The settings are read after that, when nothing writes
  // them any more.
  expect(await once(program, 'exit')).toEqual([null, 'SIGTERM'])
  expect(JSON.parse(await readFile(join(appData.dataPath!, 'Gifnoc.nosj'), 'utf8'))).toEqual({ windowAlwaysOnTop: true, spellcheckDisabled: true })
  expect(await readFile(appData.logsPath!, 'utf8')).toContain('Another instance is already running. Exiting this instance.')
})

it('is used in one page at a time, and in none without its key', async () => {
  const context = await browser.newContext()
  const address = await readAddress(start())
  const stranger = await context.newPage()
  // The origin leaves out the rest of the address, and the key with it.
  await stranger.goto(new URL(address).origin)
  await stranger.getByText('This page has no key to the program').waitFor()
  // A page without the key must not have created any files in the browser's private storage for
  // this origin.
  expect(await stranger.evaluate(async () => Array.fromAsync((await navigator.storage.getDirectory()).keys()))).toEqual([])

  const first = await context.newPage()
  await first.goto(address)
  await firstQuestion(first).waitFor()
  // The first page has brought the key into this browser.
  await stranger.getByText('The program is open in another window').waitFor()
  await stranger.getByRole('button', { name: 'Use It Here' }).click()
  await firstQuestion(stranger).waitFor()
  await first.getByRole('button', { name: 'Use It Here' }).waitFor()
  await context.close()
})

it('comes back to its open page after a restart', async () => {
  const context = await browser.newContext()
  const page = await context.newPage()
  await page.goto(await readAddress(start('scripts/start.mjs', { PORT: OWN_PORT })))
  await firstQuestion(page).waitFor()
  await page.evaluate(() => {
    // The mark is lost only with the document, so a body without it proves that the page has
    // loaded again.
    document.body.dataset.age = 'old'
    void desktopApi!.get('restartApp')
  })
  await page.locator('body:not([data-age])').waitFor()
  await firstQuestion(page).waitFor()
  await context.close()
})

it('ends for good also when the script that started it is older than the program', async () => {
  // Stands in for a starter that knows a restart by any message from the program: it then exits
  // with 3, otherwise with 0. It hands SIGTERM on, so the program must end without sending a
  // message.
  const script = `
    import { spawn } from 'node:child_process'
    let restart
    const program = spawn(process.execPath, ['main/index.ts'], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
    program.on('message', message => restart = message).on('exit', () => process.exit(restart ? 3 : 0))
    process.on('SIGTERM', () => program.kill('SIGTERM'))`
  const start = spawnProgram({ home: home.home, script: '--input-type=module', args: ['--eval', script] })
  programs.push(start)
  await readAddress(start)
  start.kill('SIGTERM')
  expect(await once(start, 'exit')).toEqual([0, null])
})
