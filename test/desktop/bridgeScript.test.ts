/*
 * Runs the bridge script in a real browser against a bridge from startBridge. One browser and one
 * bridge serve all tests, while each test gets a fresh browser context, so a key kept by the
 * browser does not reach the next test. Pages come in by two ways: opened with a key in the
 * address, as in any browser, or through openOwnWindow, where the script is injected with origin
 * and key. What the page asks the system to open ends up in the list opened.
 */
import type { Browser, Page } from 'playwright-core'
import type { RequestChannel } from '#shared/channels/channels.ts'
import type { DesktopFlags } from '#shared/desktopApi.ts'
import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { makeBridgeScript } from '#main/shell/bridgeScript.ts'
import { launchBrowser } from '../launchBrowser.ts'
import { key, startBridge } from './bridgeClient.ts'

const flags = { isLin: true, isPackaged: true } as DesktopFlags
const echo = 'test:echo' as RequestChannel

let browser: Browser
let bridge: Awaited<ReturnType<typeof startBridge>>
let page: Page
let origin: string

const opened: string[] = []

beforeAll(async () => {
  const uiFolder = await mkdtemp(join(tmpdir(), 'zidezarezi-ui-'))
  // The page's own code must find the bridge when it begins.
  await writeFile(join(uiFolder, 'index.html'), '<html><head><script src="/early.js"></script></head><body><a target="_blank" href="https://outside.example/a?b=1">out</a></body></html>')
  // Runs in the head, before the body exists, and notes whether the API was there by then.
  await writeFile(join(uiFolder, 'early.js'), 'globalThis.foundEarly = globalThis.desktopApi?.isLin')
  bridge = await startBridge({ uiFolder, bridgeScript: () => makeBridgeScript({ flags, isOwnWindow: false }) })
  bridge.channels.handle(echo, (...args: unknown[]) => args as never)
  bridge.channels.handle('window:openLink', address => void opened.push(address))
  origin = `http://localhost:${bridge.port}`
  browser = await launchBrowser()
})

beforeEach(async () => {
  // Emptied in place, because the handler from beforeAll keeps pushing to this same array.
  opened.length = 0
  const context = await browser.newContext()
  page = await context.newPage()
  // Vitest runs a function returned from this hook after the test.
  return () => context.close()
})

afterAll(async () => {
  // The question marks matter when the setup failed before either was started.
  await browser?.close()
  await bridge?.stop()
})

/** As the program's own window does it. */
async function openOwnWindow() {
  // An init script runs before any script of a page, and again on each navigation and in frames.
  // It must be added before the page is opened.
  await page.addInitScript({ content: await makeBridgeScript({ flags, isOwnWindow: true, origin, key }) })
  await page.goto(origin)
}

it('is there before the page begins, survives a reload and leaves no key behind', async () => {
  await page.goto(`${origin}/c/t/1?key=${key}&view=2`)
  // The key is taken out of the address while other parameters stay.
  expect(page.url()).toBe(`${origin}/c/t/1?view=2`)
  // The second round runs on the reloaded page, whose address no longer holds the key.
  for (const _ of ['opened', 'reloaded']) {
    expect(await page.evaluate('foundEarly')).toBe(true)
    const kinds = await page.evaluate(async (channel) => {
      const [bytes, date, map, record] = await desktopApi!.sendAndReceive(channel, ...[new Uint8Array([1]), new Date(), new Map(), { missing: undefined }] as never) as unknown as object[]
      // The classes are named inside the page, as the result of evaluate is only a copy. The last
      // element shows that a property holding undefined is still there and not dropped.
      return [bytes!.constructor.name, date!.constructor.name, map!.constructor.name, 'missing' in record!]
    }, echo)
    expect(kinds).toEqual(['Uint8Array', 'Date', 'Map', true])
    await page.reload()
  }
})

it('stays away from frames', async () => {
  await openOwnWindow()
  expect(await page.evaluate('typeof desktopApi')).toBe('object')
  await page.evaluate(() => document.body.append(Object.assign(document.createElement('iframe'), { src: location.href, name: 'inner' })))
  // A frame starts with an empty document. One child in the body, the link of the index page,
  // proves that the real page has loaded; without this wait the missing API would prove nothing.
  await vi.waitFor(async () => expect(await page.frame('inner')?.evaluate('document.body?.childElementCount')).toBe(1))
  expect(await page.frame('inner')!.evaluate('typeof desktopApi')).toBe('undefined')
})

it('connects no page without the key, until another page of the browser brings it', async () => {
  await page.goto(`${origin}/?key=of-an-earlier-start`)
  // Gives the name of the error instead of rejecting, so one comparison covers both outcomes.
  const ask = () => page.evaluate(channel => desktopApi!.get(channel).then(() => 'answered', (error: Error) => error.name), echo)
  expect(await ask()).toBe('NotAllowedError')
  // The same context means shared storage. The first page is not reloaded and still has to come by
  // the key, which takes a moment, so its answer is polled.
  const other = await page.context().newPage()
  await other.goto(`${origin}/?key=${key}`)
  await other.evaluate(channel => desktopApi!.get(channel), echo)
  await vi.waitFor(async () => expect(await ask()).toBe('answered'))
  // The browser keeps the key for one origin alone, so that no other server on this machine gets it.
  await page.goto(`http://127.0.0.1:${bridge.port}/`)
  expect(await ask()).toBe('NotAllowedError')
})

// A link within SVG has its address in xlink:href, and its href property is an object and not a
// string, so it needs a case of its own.
it.each([
  ['<a href="https://outside.example/a">a</a>', 'https://outside.example/a'],
  ['<svg xmlns:xlink="http://www.w3.org/1999/xlink"><a xlink:href="https://outside.example/b"><text y="20">b</text></a></svg>', 'https://outside.example/b'],
])('never lets a link without a target take the place of the program: %s', async (html, address) => {
  await openOwnWindow()
  await page.evaluate((html) => { document.body.innerHTML = html }, html)
  await page.click('a')
  await vi.waitFor(() => expect(opened).toEqual([address]))
  expect(page.url()).toBe(`${origin}/`)
})

it('sends links that want a window of their own to the system\'s browser', async () => {
  await openOwnWindow()
  await page.click('a')
  // Of the three calls only the http address may be passed on. The file address and the program's
  // own path must neither be handed to the system nor open a second page.
  await page.evaluate(() => [window.open('http://outside.example/b'), window.open('file:///etc/passwd'), window.open('/c/t/1')])
  await vi.waitFor(() => expect(opened).toEqual(['https://outside.example/a?b=1', 'http://outside.example/b']))
  expect(page.context().pages()).toHaveLength(1)
})

it('leaves no key of the browser that would close or reload the program', async () => {
  await openOwnWindow()
  await page.evaluate(() => {
    // Collects the keys that the bridge did not claim by preventing their default.
    const free: string[] = (globalThis as any).free = []
    // Runs after the bridge's own listener.
    window.addEventListener('keydown', event => event.defaultPrevented || free.push(event.key))
  })
  for (const key of ['Control+w', 'F5', 'Control+Shift+R', 'F1', 'a', 'Control+Shift+W'])
    await page.keyboard.press(key)
  // Pressing a combination also reports its modifiers, which are filtered out. With Shift held the
  // key reads W, so the last press is left to the page while Control+w is not.
  expect(await page.evaluate('free.filter(key => !["Control", "Shift"].includes(key))')).toEqual(['a', 'W'])
})

it('calls a listener once, in the order of the last subscription', async () => {
  await openOwnWindow()
  await page.evaluate(async (channel) => {
    const api = desktopApi!
    const calls: string[] = (globalThis as any).calls = []
    const first = () => void calls.push('first')
    const second = () => void calls.push('second')
    const gone = () => void calls.push('gone')
    // Subscribing first again moves it to the end: first, second, gone becomes second, gone,
    // first. Taking gone away leaves second, first.
    for (const listener of [first, second, gone, first])
      api.on('onRequestModeChange', listener)
    api.off('onRequestModeChange', gone)
    // The bridge sends events only to pages that have made a request, so this call must come
    // before notify.
    await api.get(channel)
  }, echo)
  bridge.notify('onRequestModeChange', { mode: 'zen' })
  await vi.waitFor(async () => expect(await page.evaluate('calls')).toEqual(['second', 'first']))
})

it('rejects what was pending when the connection drops, and connects again', async () => {
  bridge.channels.handle('test:never' as RequestChannel, () => new Promise(() => {}) as never)
  await openOwnWindow()
  await page.evaluate(async (channel) => {
    // The awaited answer proves that the connection stands before the request that never ends is
    // made.
    await desktopApi!.get(channel)
    const pending = desktopApi!.get('test:never' as RequestChannel);
    (globalThis as any).lost = pending.catch((error: Error) => error.message)
  }, echo)
  // Sockets of earlier pages could still be counted, so this repeats until exactly one connection
  // was cut.
  await vi.waitFor(() => expect(bridge.dropPages()).toBe(1))
  expect(await page.evaluate('lost')).toBe('The connection to the desktop process was lost')
  // Without a reload in between, this request must get through on a new connection.
  expect(await page.evaluate(channel => desktopApi!.sendAndReceive(channel, ...[1] as never), echo)).toEqual([1])
})
