import type { Browser, Page } from 'playwright-core'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium } from 'playwright-core'
import { findBrowser } from '#main/host/browserLookup.ts'

const root = join(import.meta.dirname, '..', '..')

export interface RunningProgram {
  /** The program's window, in a headless browser. */
  page: Page
  browser: Browser
  /** Messages that the page wrote to its console as errors. */
  pageErrors: string[]
  /** Milliseconds from the start of the process until it told its address. */
  startTime: number
  /** Ends it in order and keeps its data. */
  quit: () => Promise<void>
}

export async function makeHome(): Promise<{ home: string, remove: () => Promise<void> }> {
  const home = await mkdtemp(join(tmpdir(), 'zidezarezi-home-'))
  return { home, remove: () => rm(home, { recursive: true, force: true, maxRetries: 5 }) }
}

/** Starts the built program as a person does on a machine without a display, and opens the address that it prints. */
export async function startProgram({ home, viewport = { width: 1440, height: 900 }, env = {} }: { home: string, viewport?: { width: number, height: number }, env?: Record<string, string> }): Promise<RunningProgram> {
  const begin = performance.now()
  const program = spawn(process.execPath, ['main/index.ts'], {
    cwd: root,
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: join(home, '.config'), DISPLAY: '', WAYLAND_DISPLAY: '', NODE_ENV: 'production', ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let address: string | undefined
  for await (const line of createInterface({ input: program.stdout })) {
    address = /^ZideZarezi is ready at (\S+)$/.exec(line)?.[1]
    if (address)
      break
  }
  if (!address)
    throw new Error('The program ended without telling its address')
  program.stdout.resume()
  const startTime = performance.now() - begin

  const browser = await chromium.launch({ executablePath: findBrowser() })
  const page = await browser.newPage({ viewport })
  const pageErrors: string[] = []
  page.on('console', message => message.type() === 'error' && pageErrors.push(message.text()))
  page.on('pageerror', error => pageErrors.push(error.message))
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
