/*
 * Runs the shell area behind a started bridge and asks it through a page about folders, the
 * window's switches and links that open outside. Store, bridge and page are new for each test, so
 * settings and events start empty, while the folder and the mocks serve the whole file. The area
 * gets the window through a function, so a test can set or remove it between two requests.
 */
import type { HostWindow } from '#main/host/host.ts'
import type { MainWindow } from '#main/shell/mainWindow.ts'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createLinkOpener } from '#main/shell/outsideLinks.ts'
import { createShellArea } from '#main/shell/shellArea.ts'
import { openPage, startBridge } from './bridgeClient.ts'

/**
 * Made while the file loads, because the table of paths below is built before any beforeEach runs.
 */
const folder = mkdtempSync(join(tmpdir(), 'zidezarezi-shell-'))
writeFileSync(join(folder, 'file.txt'), '')

const log = { error: vi.fn(), warn: vi.fn() }
const openAddress = vi.fn()
const seenAtReset = vi.fn()
let store: ReturnType<typeof createConfigStore>
let bridge: Awaited<ReturnType<typeof startBridge>>
let page: Awaited<ReturnType<typeof openPage>>
let window: Partial<HostWindow> | undefined

beforeEach(async () => {
  window = undefined
  store = createConfigStore({ path: join(mkdtempSync(join(tmpdir(), 'zidezarezi-config-')), 'Gifnoc.nosj'), log })
  bridge = await startBridge()
  createShellArea({
    store,
    log,
    window: { current: () => window } as unknown as MainWindow,
    notifyToWindow: bridge.notify,
    openLink: createLinkOpener({ openAddress, notifyToWindow: bridge.notify, log }),
    restart: () => {},
    // The first area refuses its reset; the second must be asked all the same, and notes what the
    // store holds at that moment.
    areas: () => [{ resetSettings: async () => Promise.reject(new Error('busy')) }, { resetSettings: async () => void seenAtReset(store.get('spellcheckDisabled')) }],
  }).register(bridge.channels)
  page = await openPage(bridge)
})

afterEach(() => bridge.stop())

it.each([
  ['a missing path', join(folder, 'missing'), false],
  ['a file', join(folder, 'file.txt'), false],
  ['a folder', folder, true],
  ['what is no path', 42, false],
])('isDirectory answers for %s', async (_, path, expected) => {
  expect(await page.request('isDirectory', path)).toBe(expected)
})

describe('the switches of the window', () => {
  // Only the value true switches it on: 'true' and 1 count as off.
  it.each([[true, true], ['true', false], [1, false]])('always on top, asked with %j, becomes %s', async (enabled, expected) => {
    const setAlwaysOnTop = vi.fn()
    window = { setAlwaysOnTop, isAlwaysOnTop: () => expected }
    expect(await page.request('window:setAlwaysOnTop', { enabled })).toEqual({ success: true, enabled: expected })
    expect(setAlwaysOnTop).toHaveBeenCalledWith(expected)
    // Without a window the answer can no longer come from isAlwaysOnTop, so the last state must
    // have been kept elsewhere.
    window = undefined
    expect(await page.request('window:getAlwaysOnTop')).toBe(expected)
  })

  it('spell checking changes in the open page and for the next window', async () => {
    expect(await page.request('updateSpellcheckSetting', { enabled: false })).toEqual({ success: true })
    expect(page.events).toEqual([['spellcheckSettingChanged', { enabled: false }]])
    // The switch is the reverse of what is stored: spellcheckDisabled is true, so
    // isSpellcheckEnabled is false.
    expect(await page.request('window:getSwitches')).toEqual({ isWebSecurityDisabled: false, isSpellcheckEnabled: false })
    await page.request('clearConfigStore')
    // The areas are reset first and the store is emptied after them, so the old setting is still
    // visible during the reset and gone on the next line.
    expect(seenAtReset).toHaveBeenCalledWith(true)
    expect(store.get('spellcheckDisabled')).toBeUndefined()
  })
})

it('opens web addresses outside and nothing else', async () => {
  for (const address of ['https://outside.example/', 'file:///etc/passwd', 'javascript:alert(1)', 'not an address'])
    await page.request('window:openLink', address)
  expect(openAddress.mock.calls).toEqual([['https://outside.example/']])
  // An address that is refused is dropped without a word to the page; only a failed attempt to
  // open an accepted one is reported, as below.
  expect(page.events).toEqual([])
  openAddress.mockRejectedValueOnce(new Error('no browser'))
  await page.request('window:openLink', 'https://outside.example/')
  expect(page.events).toEqual([['linkNotOpened', { address: 'https://outside.example/' }]])
})
