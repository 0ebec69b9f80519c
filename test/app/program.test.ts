import type { ChildProcess } from 'node:child_process'
import type { Browser } from 'playwright-core'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'

const root = join(import.meta.dirname, '..', '..')
let home: string
let browser: Browser
const programs: ChildProcess[] = []

beforeAll(async () => {
  if (!existsSync(join(root, 'dist', 'ui', 'index.html')))
    await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'error' })
  home = await mkdtemp(join(tmpdir(), 'zidezarezi-home-'))
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] })
})

afterAll(async () => {
  programs.forEach(program => program.kill('SIGKILL'))
  await browser?.close()
  await rm(home, { recursive: true, force: true })
})

/** As a person starts it on a machine without a display. */
function start() {
  const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: '', DISPLAY: '', WAYLAND_DISPLAY: '', NODE_ENV: 'production' }
  const program = spawn(process.execPath, ['main/index.ts'], { cwd: root, env, stdio: ['ignore', 'pipe', 'inherit'] })
  programs.push(program)
  return program
}

async function readAddress(program: ChildProcess): Promise<string> {
  for await (const line of createInterface({ input: program.stdout! })) {
    const [, address] = /^ZideZarezi is ready at (http:\/\/localhost:\d+\/\?key=\S+)$/.exec(line) ?? []
    if (address)
      return address
  }
  throw new Error('The program ended without telling its address')
}

it('serves its window to a browser, keeps settings and ends in order', async () => {
  const program = start()
  const page = await browser.newPage()
  const errors: string[] = []
  page.on('console', message => message.type() === 'error' && errors.push(message.text()))
  await page.goto(await readAddress(program))
  const { name, appData } = await page.evaluate(() => desktopApi!.get('getWhoAmI'))
  expect(name).toBe('ZideZarezi')
  expect(await page.evaluate('crossOriginIsolated')).toBe(true)
  await page.evaluate(() => desktopApi!.sendAndReceive('window:setAlwaysOnTop', { enabled: true }))

  // The second launch leaves at once and lets the first one live.
  const [code] = await once(start(), 'exit')
  expect(code).toBe(0)
  expect(await page.evaluate(() => desktopApi!.get('window:getAlwaysOnTop'))).toBe(true)
  expect(errors).toEqual([])

  program.kill('SIGTERM')
  expect(await once(program, 'exit')).toEqual([0, null])
  expect(JSON.parse(await readFile(join(appData.dataPath!, 'Gifnoc.nosj'), 'utf8'))).toEqual({ windowAlwaysOnTop: true })
  expect(await readFile(appData.logsPath!, 'utf8')).toContain('Another instance is already running. Exiting this instance.')
})
