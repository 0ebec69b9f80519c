import type { ChildProcess } from 'node:child_process'
import type { Browser, Page } from 'playwright-core'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { createInterface } from 'node:readline'
import { launchBrowser } from '../launchBrowser.ts'

const root = join(import.meta.dirname, '..', '..')

export interface RunningProgram {
  /** The program's window, in a headless browser. */
  page: Page
  browser: Browser
  /** What the page wrote to its console as errors, and what nobody caught there. */
  pageErrors: string[]
  /** Milliseconds from the start of the process until it told its address. */
  startTime: number
  /** Ends the program in order and keeps its data. */
  quit: () => Promise<void>
}

export async function makeHome(): Promise<{ home: string, remove: () => Promise<void> }> {
  const home = await mkdtemp(join(tmpdir(), 'zidezarezi-home-'))
  return { home, remove: () => rm(home, { recursive: true, force: true, maxRetries: 5 }) }
}

interface ProcessOptions {
  home: string
  env?: Record<string, string>
  /** What the machine's Node runs. */
  script?: string
  /** For example an address that the system opens with the program. */
  args?: string[]
}

/** Stand-ins for the runtimes, whose versions the program asks for at each start: the real ones take seconds. A test that needs those sets its own `PATH`. */
function layOutCommands(home: string): string {
  const folder = join(home, '.commands')
  const isNew = mkdirSync(folder, { recursive: true }) !== undefined
  // Commands from an earlier start may still be running, and stay as they are.
  for (const name of isNew ? ['npx', 'npm', 'python3', 'docker', 'uv', 'uvx'] : [])
    writeFileSync(join(folder, name), '#!/bin/sh\necho 1.0.0\n', { mode: 0o755 })
  return folder
}

/** Starts the built program as a person does on a machine without a display. */
export function spawnProgram({ home, env, script = 'main/index.ts', args = [] }: ProcessOptions): ChildProcess {
  return spawn(process.execPath, [script, ...args], {
    cwd: root,
    env: {
      ...process.env,
      PATH: layOutCommands(home) + delimiter + process.env.PATH,
      HOME: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      USERPROFILE: home,
      APPDATA: join(home, 'AppData'),
      ZIDEZAREZI_HEADLESS: '1',
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      NODE_ENV: 'production',
      NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node'),
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
}

/** The next address that the program prints. If the program ends without one, the error holds what it printed instead. */
export async function readAddress({ stdout, stderr }: ChildProcess): Promise<string> {
  let output = ''
  stderr!.on('data', text => output += text)
  for await (const line of createInterface({ input: stdout! })) {
    const address = /^ZideZarezi is (?:ready|already running) at (\S+)$/.exec(line)?.[1]
    if (address) {
      stdout!.resume()
      return address
    }
    output += `${line}\n`
  }
  throw new Error(`The program ended without telling its address:\n${output}`)
}

/** The program asks its first questions in every workspace that has neither a provider nor a conversation. Ends with the page. */
async function passOverFirstSteps(page: Page): Promise<never> {
  for (;;) {
    await page.waitForURL('**/welcome-app', { timeout: 0, waitUntil: 'commit' })
    const skipped = page.getByRole('button', { name: 'Skip to app' }).click().catch(() => {})
    // The test may leave the page before the button is pressed.
    await Promise.race([skipped, page.waitForURL(url => url.pathname !== '/welcome-app', { timeout: 0, waitUntil: 'commit' })])
  }
}

interface ProgramOptions extends ProcessOptions {
  viewport?: { width: number, height: number }
  /** The test answers the first questions, which are skipped otherwise. */
  isNewcomer?: boolean
}

/** Starts the program and opens the address that it prints. */
export async function startProgram({ home, viewport = { width: 1440, height: 900 }, env, isNewcomer = false }: ProgramOptions): Promise<RunningProgram> {
  const begin = performance.now()
  const program = spawnProgram({ home, env })
  const address = await readAddress(program)
  const startTime = performance.now() - begin

  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport })
  // Long enough for a busy machine.
  page.setDefaultTimeout(40_000)
  const pageErrors: string[] = []
  page.on('console', message => message.type() === 'error' && pageErrors.push(message.text()))
  page.on('pageerror', error => pageErrors.push(error.stack || error.message))
  if (!isNewcomer)
    void passOverFirstSteps(page).catch(() => {})
  await page.goto(address)

  return {
    page,
    browser,
    pageErrors,
    startTime,
    async quit() {
      await browser.close()
      if (program.exitCode !== null || program.signalCode !== null)
        return
      const ended = once(program, 'exit')
      program.kill('SIGTERM')
      await ended
    },
  }
}
