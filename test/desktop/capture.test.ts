/*
 * Tests taking screenshots, first with made-up screens and at the end with a real display and
 * browser window. openArea registers the capture area on a fresh registry and calls it through the
 * channels, as a page would. The made-up images carry their origin as their content, so an answer
 * tells which source was taken and where it was cut. The area remembers earlier successes and
 * refusals, so the permission tests depend on the order of their calls, and each opens an area of
 * its own.
 */
import type { CaptureSource, ScreenCapture, ScreenImage } from '#main/host/host.ts'
import type { CaptureAnswer, CaptureRequest } from '#shared/channels/capture.ts'
import { chmod, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createCaptureArea } from '#main/capture/captureArea.ts'
import { captureQuickRegion } from '#main/capture/quickRegion.ts'
import { openBrowserWindow } from '#main/host/browserWindow.ts'
import { showRegionPage } from '#main/host/regionPage.ts'
import { listCaptureSources } from '#main/host/screenCapture.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { startTestDisplay } from '#test/testDisplay.ts'
import { silentPage } from './silentPage.ts'

const log = { warn: vi.fn() }

/**
 * The PNG bytes are just the name, and a crop adds its corner to it: cutting image 8 at 1,2 gives
 * the text "8 1,2".
 */
function imageOf(name: string, width = 20, height = 10): ScreenImage {
  return {
    width,
    height,
    toPng: async () => new TextEncoder().encode(name),
    toJpeg: async () => new Uint8Array(),
    crop: async ({ x, y, width, height }) => imageOf(`${name} ${x},${y}`, width, height),
  }
}
const sourceOf = (id: string, { label = '', isPrimary = false, width = 20 } = {}): CaptureSource => ({ id, label, isPrimary, capture: async () => imageOf(id, width) })

/**
 * Each function can be replaced. sources and access are set on the existing mocks, so a test can
 * still change their results later; the others replace the defaults directly and count calls only
 * if given as mocks.
 */
function openArea({ isMac = false, sources, access, ...given }: Partial<ScreenCapture> & { isMac?: boolean } = {}) {
  const channels = createChannelRegistry()
  const screens = {
    sources: vi.fn<ScreenCapture['sources']>(async kind => kind === 'window' ? [sourceOf('w1', { label: ' Letter ' }), sourceOf('w2')] : [sourceOf('7'), sourceOf('8', { label: 'Wall', isPrimary: true })]),
    access: vi.fn<ScreenCapture['access']>(async () => isMac ? 'granted' : undefined),
    openAccessSettings: vi.fn(async () => {}),
    chooseRegion: vi.fn(async () => ({ x: 1, y: 2, width: 3, height: 4 })),
    ...given,
  }
  if (sources)
    screens.sources.mockImplementation(sources)
  if (access)
    screens.access.mockImplementation(access)
  createCaptureArea({ screens, isMac, log }).register(channels)
  return {
    screens,
    list: (kind: 'Displays' | 'Windows') => channels.answer(silentPage(), `desktop:listCapture${kind}`, []),
    capture: (request?: CaptureRequest) => channels.answer(silentPage(), 'desktop:captureScreenshot', [request]) as Promise<CaptureAnswer>,
  }
}

/**
 * The expected answer for an image with this content; btoa gives the same base64 as the bytes of
 * its name.
 */
const picture = (text: string) => ({ success: true, dataUrl: `data:image/png;base64,${btoa(text)}` })

describe('taking pictures of the screen', () => {
  it('lists displays and windows, and names those without a name', async () => {
    const { list } = openArea()
    // A missing label is replaced by the kind and the place in the list, counted from 1: the first
    // display becomes Display 1, the second window Window 2.
    expect(await list('Displays')).toEqual({ success: true, displays: [{ id: '7', label: 'Display 1', width: 20, height: 10, isPrimary: false }, { id: '8', label: 'Wall', width: 20, height: 10, isPrimary: true }] })
    expect(await list('Windows')).toEqual({ success: true, windows: [{ id: 'w1', label: 'Letter' }, { id: 'w2', label: 'Window 2' }] })
  })

  // A display that is gone falls back to the primary one, but a window that is gone is an error,
  // as no other window can stand for it. A region is cut from the primary display, here 8, at the
  // corner that chooseRegion gives.
  it.each<[string, CaptureRequest | undefined, object]>([
    ['the primary display', undefined, picture('8')],
    ['a display', { displayId: '7' }, picture('7')],
    ['the primary display when the other is gone', { mode: 'display', displayId: '999' }, picture('8')],
    ['a window', { mode: 'window', windowId: 'w2' }, picture('w2')],
    ['no window that is gone', { mode: 'window', windowId: 'w9' }, { success: false, canceled: false, errorCode: 'capture-failed', error: 'Selected window is no longer available' }],
    ['a region', { mode: 'interactive' }, picture('8 1,2')],
    ['no quick region away from macOS', { mode: 'quickRegion' }, { success: false, canceled: false, errorCode: 'capture-failed', error: 'Quick region capture is only available on macOS' }],
  ])('takes %s', async (_, request, expected) => {
    expect(await openArea().capture(request)).toEqual(expected)
  })

  it('says what is missing', async () => {
    expect(await openArea({ sources: async () => [] }).list('Displays')).toEqual({ success: false, displays: [], errorCode: 'no-screen-source', error: 'No screen source available' })
    // An image without width counts as a failure of its own kind and not as a picture.
    expect(await openArea({ sources: async () => [sourceOf('1', { width: 0 })] }).capture()).toMatchObject({ errorCode: 'empty-thumbnail' })
  })

  it('lets one region be drawn at a time, cancelled by the user, and gives nothing when that fails', async () => {
    const cancelled = openArea({ chooseRegion: vi.fn(async () => undefined) })
    // Both requests are made before either is settled. The second shares the first one's drawing,
    // so both are cancelled though the user was asked once.
    const answers = await Promise.all([cancelled.capture({ mode: 'interactive' }), cancelled.capture({ mode: 'interactive' })])
    // Cancelling is told apart from failing by canceled being true and by the absence of an error
    // code.
    expect(answers).toEqual(Array.from({ length: 2 }).fill({ success: false, canceled: true, error: 'Screenshot capture canceled' }))
    expect(cancelled.screens.chooseRegion).toHaveBeenCalledOnce()
    expect(await openArea({ chooseRegion: () => Promise.reject(new Error('no window')) }).capture({ mode: 'interactive' })).toEqual({ success: false, canceled: false, errorCode: 'capture-failed', error: 'no window' })
  })
})

describe('the permission of macOS', () => {
  it('refuses everything after the right was withdrawn, and leads to the settings', async () => {
    const { capture, list, screens } = openArea({ isMac: true })
    expect(await capture()).toMatchObject({ success: true })
    screens.access.mockResolvedValue('denied')
    expect(await capture()).toMatchObject({ errorCode: 'permission-denied', error: 'Screen capture permission is denied' })
    // Granting the right again is not enough: once refused, the area keeps refusing and asks for a
    // restart.
    screens.access.mockResolvedValue('granted')
    expect(await list('Windows')).toMatchObject({ errorCode: 'permission-denied', error: 'Screen capture permission change requires an app restart' })
    // Only the first capture reached the sources; both refusals came before that. Each of the two
    // also opened the settings.
    expect(screens.sources).toHaveBeenCalledOnce()
    expect(screens.openAccessSettings).toHaveBeenCalledTimes(2)
  })

  it('takes a failure without the right for a refusal', async () => {
    // The right is undecided here, so a failing source is reported as a missing permission instead
    // of capture-failed, and the settings stay closed.
    const { capture, screens } = openArea({ isMac: true, access: async () => 'not-determined', sources: () => Promise.reject(new Error('failed')) })
    expect(await capture()).toMatchObject({ errorCode: 'permission-denied', error: 'Screen capture permission is required' })
    expect(screens.openAccessSettings).not.toHaveBeenCalled()
  })

  it('takes a system that hangs after a success for a changed right', async () => {
    const { capture, screens } = openArea({ isMac: true })
    // This success must come first, since it is what makes the later silence count as a withdrawn
    // right.
    await capture()
    // Timers are faked only after the real capture, and given back even when the test fails.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    screens.sources.mockReturnValue(new Promise(() => {}))
    const answer = capture()
    // Stands in for the five seconds of waiting. The async form also lets promise callbacks run,
    // which the answer needs.
    await vi.advanceTimersByTimeAsync(5000)
    expect(await answer).toMatchObject({ errorCode: 'permission-denied' })
    expect(screens.openAccessSettings).toHaveBeenCalledOnce()
  })

  it('reads what the tool of macOS has drawn, and leaves no file', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'tool-'))
    // Writes a shell script that plays the system's tool. All calls share one path, so each must
    // be awaited before the next rewrites it.
    const tool = async (script: string) => {
      await writeFile(join(folder, 'tool'), `#!/bin/sh\n${script}\n`)
      await chmod(join(folder, 'tool'), 0o755)
      return captureQuickRegion({ isMac: true, command: join(folder, 'tool') })
    }
    // The script prints its first two arguments into the file named by the third, so the result
    // shows both the options passed and that the file was read back.
    expect(new TextDecoder().decode(await tool('printf %s "$1$2" > "$3"'))).toBe('-i-x')
    // Exit code 1 means that the user cancelled; another code is a failure and is named in the
    // message.
    await expect(tool('exit 1')).rejects.toThrow('Screenshot capture canceled')
    await expect(tool('exit 3')).rejects.toThrow('exit code 3')
    expect((await readdir(tmpdir())).filter(name => name.startsWith('vorn-screenshot-'))).toEqual([])
    await rm(folder, { recursive: true })
  })
})

it('lets the user draw a region on a real screen', async () => {
  // Must come first, as the window and the capture below use this display. Its size returns in the
  // checks of the image and the page.
  const display = await startTestDisplay({ width: 1000, height: 600 })
  const userDataPath = await mkdtemp(join(tmpdir(), 'region-'))
  const site = await import('../world/resultPages.ts').then(({ startResultPages }) => startResultPages('google'))
  const window = await openBrowserWindow({
    name: 'Test',
    log: { warn: () => {} },
    userDataPath,
    uiOrigin: 'http://localhost:47100',
    uiPort: Number(new URL(site.address).port),
    window: { address: 'http://localhost:47100/', script: '', width: 500, height: 400, hasWebSecurity: true, hasSpellCheck: false, openLink: () => {} },
  })
  const [screen] = await listCaptureSources('screen')
  // The window takes over its page's title once that is there.
  await expect.poll(async () => (await listCaptureSources('window')).map(({ label }) => label).join()).toContain('Search')
  const image = await screen!.capture()
  expect([screen!.isPrimary, image.width, image.height]).toEqual([true, 1000, 600])

  // Opened small on purpose: showRegionPage has to bring it to the full 1000 by 600.
  const page = await window.openPage({ isHidden: false, width: 300, height: 300 })
  const region = showRegionPage(page, image)
  // Mouse positions match points of the image only once the picture has loaded and the page covers
  // the whole screen.
  await page.waitForFunction('document.querySelector("#screen")?.naturalWidth === 1000 && innerWidth === 1000 && innerHeight === 600')
  // Drawn from the lower right to the upper left, so the result must be turned round: 300,250 to
  // 100,50 gives the corner 100,50 and a size of 200 by 200.
  await page.mouse.move(300, 250)
  await page.mouse.down()
  await page.mouse.move(100, 50)
  await page.mouse.up()
  await page.click('#attach')
  expect(await region).toEqual({ x: 100, y: 50, width: 200, height: 200 })
  const part = await image.crop((await region)!)
  // Bytes 1 to 3 of a PNG file spell its name, which shows that the crop was really encoded.
  expect([part.width, Buffer.from(await part.toPng()).toString('latin1', 1, 4)]).toEqual([200, 'PNG'])

  const other = await window.openPage({ isHidden: false, width: 300, height: 300 })
  // Closing the page without a choice must settle the promise with undefined and not leave it
  // waiting.
  const closed = showRegionPage(other, image)
  await other.waitForSelector('#cancel')
  await other.close()
  expect(await closed).toBeUndefined()

  // The window closes before the display it is shown on, and its data folder goes last, with
  // retries for files that are still in use.
  await window.close()
  await site.stop()
  await display.stop()
  await rm(userDataPath, { recursive: true, force: true, maxRetries: 5 })
})
