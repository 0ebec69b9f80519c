import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startTestDisplay } from '#test/testDisplay.ts'
import { listDisplays, toDisplays } from './displays.ts'

it('lists the screens of the machine', async () => {
  const display = await startTestDisplay({ width: 1200, height: 900 })
  const displays = await listDisplays()
  await display.stop()
  expect(displays).toEqual([{ workArea: { x: 0, y: 0, width: 1200, height: 900 }, isPrimary: true }])
})

it('takes the panels off each screen that they touch', () => {
  const monitor = (x: number, isPrimary: boolean) => ({ area: { x, y: 0, width: 1000, height: 800 }, isPrimary })
  const displays = toDisplays([monitor(0, false), monitor(1000, true)], { x: 50, y: 30, width: 1950, height: 770 })
  expect(displays.map(({ workArea, isPrimary }) => ({ ...workArea, isPrimary }))).toEqual([
    { x: 50, y: 30, width: 950, height: 770, isPrimary: false },
    { x: 1000, y: 30, width: 1000, height: 770, isPrimary: true },
  ])
})

it.each([['darwin', 'osascript'], ['win32', 'powershell']])('leaves free what %s keeps for its own bars, and needs no answer', async (platform, tool) => {
  const folder = await mkdtemp(join(tmpdir(), 'displays-'))
  vi.stubEnv('PATH', folder)
  expect(await listDisplays(platform)).toEqual([])
  const workArea = { x: 0, y: 25, width: 1440, height: 800 }
  const screen = { area: { x: 0, y: 0, width: 1440, height: 900 }, workArea, isPrimary: true }
  await writeFile(join(folder, tool), `#!/bin/sh\necho '${JSON.stringify([screen])}'\n`, { mode: 0o755 })
  expect(await listDisplays(platform)).toEqual([{ workArea, isPrimary: true }])
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})
