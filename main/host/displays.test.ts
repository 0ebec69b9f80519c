import { expect, it } from 'vitest'
import { listDisplays, toDisplays } from './displays.ts'
import { startTestDisplay } from './testDisplay.ts'

it('lists the screens of the machine', async () => {
  const display = await startTestDisplay({ width: 1200, height: 900 })
  const displays = await listDisplays()
  await display.stop()
  expect(displays).toEqual([expect.objectContaining({ size: { width: 1200, height: 900 }, workArea: { x: 0, y: 0, width: 1200, height: 900 }, isPrimary: true })])
})

it('takes the panels off each screen that they touch', () => {
  const monitor = (x: number, isPrimary: boolean) => ({ name: 'Monitor', area: { x, y: 0, width: 1000, height: 800 }, isPrimary })
  const displays = toDisplays([monitor(0, false), monitor(1000, true)], { x: 50, y: 30, width: 1950, height: 770 })
  expect(displays.map(({ workArea, isPrimary }) => ({ ...workArea, isPrimary }))).toEqual([
    { x: 50, y: 30, width: 950, height: 770, isPrimary: false },
    { x: 1000, y: 30, width: 1000, height: 770, isPrimary: true },
  ])
})
