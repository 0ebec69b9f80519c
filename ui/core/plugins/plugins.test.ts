// @vitest-environment happy-dom
import type { MenuTemplate } from '#shared/channels/menu.ts'
import { describe, expect, it, vi } from 'vitest'
import { onAltTap } from './altTap.ts'
import { findMenuAction, toApplicationMenu } from './applicationMenu.ts'
import { resizeDialog } from './dialogResize.ts'

it.each([
  ['a pull to the right and down', 40, 10, false, [440, 310]],
  ['a pull with Shift grows both sides by the larger way', 40, 10, true, [440, 340]],
  ['a pull up with Shift shrinks both', 10, -40, true, [360, 260]],
  ['a dialog stays usable', -900, -900, false, [320, 220]],
  ['a dialog stays in the window', 900, 900, false, [976, 676]],
])('%s', (_, dx, dy, isProportional, [width, height]) => {
  expect(resizeDialog({ width: 400, height: 300 }, { dx, dy, isProportional }, { width: 1000, height: 700 })).toEqual({ width, height })
})

it.each([
  ['Alt alone', ['keydown Alt', 'keyup Alt'], 1],
  ['Alt with a letter', ['keydown Alt', 'keydown f', 'keyup f', 'keyup Alt'], 0],
  ['Alt+Tab to another window', ['keydown Alt', 'blur', 'keyup Alt'], 0],
])('%s opens the menu %s: %i', (_, events, times) => {
  const run = vi.fn()
  const stop = onAltTap(run)
  for (const [type, key] of events.map(event => event.split(' ')))
    window.dispatchEvent(key ? new KeyboardEvent(type!, { key }) : new Event(type!))
  stop()
  expect(run).toHaveBeenCalledTimes(times)
})

describe('application menu', () => {
  const template: MenuTemplate = [{ label: 'View', items: [
    { kind: 'role', role: 'zoomIn' },
    { kind: 'separator' },
    { kind: 'command', id: 'larger', label: 'Larger', accelerator: 'Ctrl+Shift+.' },
  ] }]

  it('leaves out what nobody can carry out', () => {
    expect(toApplicationMenu(template, () => {})[0]!.items!.map(({ label }) => label)).toEqual(['Larger'])
  })

  it('offers what happens to the window only in the program\'s own', () => {
    const windowMenu: MenuTemplate = [{ label: 'File', items: [{ kind: 'role', role: 'quit' }] }, { label: 'Window', items: [{ kind: 'role', role: 'minimize' }] }]
    const labels = () => toApplicationMenu(windowMenu, () => {}).map(({ label }) => label)
    expect(labels()).toEqual(['File'])
    vi.stubGlobal('desktopApi', { isOwnWindow: true })
    expect(labels()).toEqual(['File', 'Window'])
    vi.unstubAllGlobals()
  })

  it('knows a key by its place, whatever Shift makes of it', () => {
    const press = { key: '>', code: 'Period', ctrlKey: true, shiftKey: true }
    expect(findMenuAction(template, new KeyboardEvent('keydown', press))).toMatchObject({ id: 'larger' })
    expect(findMenuAction(template, new KeyboardEvent('keydown', { ...press, altKey: true }))).toBeUndefined()
  })
})
