import type { XServer } from './xServer.ts'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { startTestDisplay } from '#test/testDisplay.ts'
import { parseAccelerator } from './accelerator.ts'
import { createGlobalShortcuts } from './globalShortcuts.ts'
import { answer, connectToXServer } from './xServer.ts'

interface FakeInput { FakeInput: (type: number, key: number, time: number, window: number, x: number, y: number) => void }
const KEY_PRESS = 2
const KEY_RELEASE = 3

let display: Awaited<ReturnType<typeof startTestDisplay>>
let keyboard: XServer
beforeAll(async () => {
  display = await startTestDisplay()
  keyboard = (await connectToXServer())!
})
afterAll(async () => {
  keyboard?.client.close()
  await display?.stop()
})

async function press(...symbols: number[]) {
  const { client, min_keycode: first, max_keycode: last } = keyboard
  const rows = await answer<number[][]>(reply => client.GetKeyboardMapping(first, last - first, reply))
  const keys = symbols.map(symbol => rows.findIndex(row => row.includes(symbol)) + first)
  const input = await answer<unknown>(reply => client.require('xtest', reply)) as FakeInput
  keys.forEach(key => input.FakeInput(KEY_PRESS, key, 0, 0, 0, 0))
  keys.reverse().forEach(key => input.FakeInput(KEY_RELEASE, key, 0, 0, 0, 0))
}

describe('global shortcuts', () => {
  it('act on their key, whatever locks are on, until they are released', async () => {
    const shortcuts = createGlobalShortcuts()
    const action = vi.fn()
    expect(await shortcuts.register('CommandOrControl+Shift+k', action)).toBe('registered')
    const [control, shift, numLock, k] = [0xFFE3, 0xFFE1, 0xFF7F, 0x6B] as const
    await press(control, shift, k)
    await vi.waitFor(() => expect(action).toHaveBeenCalledTimes(1))
    await press(numLock)
    await press(control, shift, k)
    await vi.waitFor(() => expect(action).toHaveBeenCalledTimes(2))
    await press(control, k)
    await shortcuts.unregisterAll()
    await press(control, shift, k)
    expect(await shortcuts.register('CommandOrControl+Shift+Space', action)).toBe('registered')
    expect(action).toHaveBeenCalledTimes(2)
    shortcuts.stop()
  })

  it('are refused where the X server is only a guest of the desktop', async () => {
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
    expect(await createGlobalShortcuts().register('CommandOrControl+Shift+k', () => {})).toBe('impossible')
    vi.unstubAllEnvs()
  })

  it('are refused while another program holds the key', async () => {
    const [ours, theirs] = [createGlobalShortcuts(), createGlobalShortcuts()]
    expect(await theirs.register('CommandOrControl+Shift+Up', () => {})).toBe('registered')
    expect(await ours.register('CommandOrControl+Shift+Up', () => {})).toBe('taken')
    await theirs.unregister('CommandOrControl+Shift+Up')
    expect(await ours.register('CommandOrControl+Shift+Up', () => {})).toBe('registered')
    // The window manager's own key for a window's menu.
    expect(await ours.register('Alt+Space', () => {})).toBe('taken')
    expect(await ours.register('Alt+NoSuchKey', () => {})).toBe('impossible')
    ours.stop()
    theirs.stop()
  })

  it.each([
    ['CommandOrControl+k', 'darwin', { meta: true, key: 'k' }],
    ['CommandOrControl+Shift++', 'linux', { control: true, shift: true, key: '+' }],
    ['Hyper+k', 'linux', undefined],
    ['Shift+', 'linux', undefined],
  ])('read %s on %s', (text, platform, expected) => {
    const none = { control: false, alt: false, shift: false, meta: false }
    expect(parseAccelerator(text, platform)).toEqual(expected && { ...none, ...expected })
  })
})
