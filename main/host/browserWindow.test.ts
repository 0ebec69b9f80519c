import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { BrowserWindow } from './browserWindow.ts'
import { spawn, spawnSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { startTestDisplay } from '#test/testDisplay.ts'
import { startBrowser } from './browserProcess.ts'
import { openBrowserWindow } from './browserWindow.ts'
import { createHost } from './createHost.ts'
import { createHiddenPage } from './hiddenPage.ts'
import { pageTexts } from './pageTexts.ts'
import { showPickerPage } from './pickerPage.ts'
import { showRegionPage } from './regionPage.ts'

const UI_ORIGIN = 'http://localhost:47100'
const opened: string[] = []
let display: Awaited<ReturnType<typeof startTestDisplay>>
let folder: string
const openBrowser = vi.fn()
let window: BrowserWindow
let port: number

const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
  response.setHeader('content-type', 'text/html')
  if (request.url === '/slow') {
    response.write('first')
    setTimeout(() => response.end('last'), 1500)
    return
  }
  response.end(`<!doctype html><title>page</title>
    <script>hadScriptFirst = typeof bridge</script>
    ${request.url === '/' ? `<iframe src="/frame"></iframe><iframe src="http://127.0.0.1:${port}/frame"></iframe>` : ''}
    <a id="outside" target="_blank" href="http://127.0.0.1:${port}/outside">outside</a>
    <a id="plain" href="http://127.0.0.1:${port}/middle">plain</a>
    <a id="other" target="_blank" href="about:blank">other</a>
    <input id="file" type="file">`)
})

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'host-window-'))
  display = await startTestDisplay()
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  port = (server.address() as AddressInfo).port
  window = await openBrowserWindow({
    openBrowser,
    name: 'Test',
    userDataPath: folder,
    uiOrigin: UI_ORIGIN,
    uiPort: port,
    log: console,
    window: {
      address: `${UI_ORIGIN}/`,
      script: 'globalThis.bridge = true',
      x: 120,
      y: 90,
      width: 800,
      height: 650,
      hasWebSecurity: true,
      hasSpellCheck: true,
      isAlwaysOnTop: true,
      leastWidth: 600,
      leastHeight: 600,
      openLink: address => opened.push(address),
      rewriteResponseHeaders: (_, headers) => [...headers, { name: 'access-control-allow-origin', value: '*' }],
    },
  })
})

afterAll(async () => {
  await window?.close()
  server.closeAllConnections()
  server.close()
  await display?.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function mainPage() {
  const page = (await window.browser.pages())[0]!
  await page.waitForSelector('#file')
  return page
}

describe('the browser window', () => {
  it('opens where it is told to and remembers its normal bounds while maximised', async () => {
    const bounds = { x: 120, y: 90, width: 800, height: 650 }
    expect(await window.state()).toEqual({ normalBounds: bounds, isMaximized: false, isMinimized: false, isFullScreen: false })
    const onChange = vi.fn()
    window.onStateChange(onChange)
    await window.maximize()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isMaximized: true, normalBounds: bounds }))
    expect(onChange).toHaveBeenCalled()
    await window.minimize()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isMinimized: true, normalBounds: bounds }))
    await window.restore()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isMinimized: false }))
    await window.restore()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isMinimized: false, isMaximized: false, normalBounds: bounds }))
    await window.toggleFullScreen()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isFullScreen: true, normalBounds: bounds }))
    await window.toggleFullScreen()
    await vi.waitFor(async () => expect(await window.state()).toMatchObject({ isFullScreen: false, normalBounds: bounds }))
  })

  it('stays above other windows where the window manager can do that', async () => {
    expect(window.isAlwaysOnTop()).toBe(true)
    expect(await window.setAlwaysOnTop(false)).toBe(true)
    expect(window.isAlwaysOnTop()).toBe(false)
  })

  it('keeps its zoom in a new page, and fills the window with it', async () => {
    const page = await mainPage()
    await window.setZoom(1.25)
    await page.reload()
    await vi.waitFor(async () => expect(await page.evaluate('innerWidth')).toBe(640))
    await window.setZoom(1)
    await vi.waitFor(async () => expect(await page.evaluate('innerWidth')).toBe(800))
  })

  it('cannot be made smaller than it may be', async () => {
    const session = await (await mainPage()).createCDPSession()
    const { windowId } = await session.send('Browser.getWindowForTarget')
    const resize = (width: number, height: number) => session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } })
    await resize(510, 520)
    await wait(300)
    expect(await window.state()).toMatchObject({ normalBounds: { width: 600, height: 600 } })
    await resize(800, 650)
  })

  it('gives the script to its own page alone, before the page\'s scripts', async () => {
    const page = await mainPage()
    const read = 'hadScriptFirst + " " + typeof bridge'
    await vi.waitFor(async () => expect(await Promise.all(page.frames().map(frame => frame.evaluate(read)))).toEqual(['boolean boolean', 'undefined undefined', 'undefined undefined']))
  })

  it('never leaves its own address, neither forwards nor back', async () => {
    const page = await mainPage()
    await page.evaluate(address => void (location.href = address), `http://127.0.0.1:${port}/elsewhere`)
    await vi.waitFor(() => expect(opened.splice(0)).toEqual([`http://127.0.0.1:${port}/elsewhere`]))
    await page.evaluate('history.back()')
    await wait(300)
    expect(await page.evaluate('location.href')).toBe(`${UI_ORIGIN}/`)
  })

  it('may read the clipboard without asking', async () => {
    const page = await mainPage()
    expect(await page.evaluate('navigator.permissions.query({ name: "clipboard-read" }).then(({ state }) => state)')).toBe('granted')
  })

  it('changes the headers of other servers\' responses, in workers too, and lets bodies stream', async () => {
    const page = await mainPage()
    const firstPart = (address: string) => `fetch('${address}/slow').then(async response => { const begin = performance.now(); const { value } = await response.body.getReader().read(); return new TextDecoder().decode(value) + (performance.now() - begin < 1000) }).catch(() => 'refused')`
    expect(await page.evaluate(firstPart(`http://127.0.0.1:${port}`))).toBe('firsttrue')
    expect(await page.evaluate(firstPart(`http://localhost:${port}`))).toBe('firsttrue')
    const inWorker = `new Promise(resolve => { new Worker(URL.createObjectURL(new Blob([${JSON.stringify(`${firstPart(`http://127.0.0.1:${port}`)}.then(postMessage)`)}]))).onmessage = event => resolve(event.data) })`
    expect(await page.evaluate(inWorker)).toBe('firsttrue')
  })

  it('keeps answering while a sandboxed frame is busy', async () => {
    const page = await mainPage()
    await page.evaluate(() => {
      const frame = document.createElement('iframe')
      frame.sandbox.add('allow-scripts')
      frame.srcdoc = '<script>parent.postMessage("ready", "*"); setTimeout(() => { const end = Date.now() + 1500; while (Date.now() < end); }, 50)</script>'
      const isReady = new Promise<void>(resolve => addEventListener('message', () => resolve(), { once: true }))
      document.body.append(frame)
      return isReady
    })
    await wait(300)
    const asked = Date.now()
    await page.evaluate('1 + 1')
    expect(Date.now() - asked).toBeLessThan(700)
    await page.reload()
  })

  it('sends web addresses that want a window to the system, and drops all others', async () => {
    const page = await mainPage()
    await page.click('#outside')
    await vi.waitFor(() => expect(opened).toHaveLength(1))
    await page.click('#plain', { button: 'middle' })
    await vi.waitFor(() => expect(opened).toHaveLength(2))
    await page.click('#other')
    await page.evaluate(address => void open(`${address}/script`), `http://127.0.0.1:${port}`)
    await vi.waitFor(() => expect(opened).toEqual(['outside', 'middle', 'script'].map(name => `http://127.0.0.1:${port}/${name}`)))
    await vi.waitFor(async () => expect(await window.browser.pages()).toHaveLength(1))
  })

  it('tells when the user wants the browser itself, whose window is not ours to show', async () => {
    const { spawnfile, spawnargs } = window.browser.process()!
    spawn(spawnfile, spawnargs.filter(arg => /^--(?:user-data-dir|no-sandbox)/.test(arg)), { stdio: 'ignore' })
    await vi.waitFor(() => expect(openBrowser).toHaveBeenCalledExactlyOnceWith(spawnfile))
    await vi.waitFor(async () => expect(await window.browser.pages()).toHaveLength(1))
  })

  it('knows the path of a picked file, and none of one made in memory', async () => {
    const page = await mainPage()
    const path = join(folder, 'a b.txt')
    await writeFile(path, 'text')
    const input = await page.$('#file') as import('puppeteer-core').ElementHandle<HTMLInputElement>
    await input.uploadFile(path)
    await page.evaluate('hostFiles = new Map([["picked", document.querySelector("#file").files[0]], ["made", new File(["x"], "x")]]); undefined')
    expect(await Promise.all(['picked', 'made', 'unknown'].map(window.pathOfFile))).toEqual([path, '', ''])
  })

  it('loads outside pages unseen and without the script', async () => {
    const hidden = await createHiddenPage({ userAgent: 'Reader/1' }, { openPage: window.openPage, canShow: () => true })
    await hidden.load(`http://127.0.0.1:${port}/elsewhere`)
    const read = 'typeof bridge + " " + navigator.userAgent + " " + innerWidth'
    expect(await hidden.run(read)).toBe('undefined Reader/1 800')
    await hidden.show()
    expect(await hidden.run('document.title')).toBe('page')
    await hidden.close()
  })

  it('lets the user pick files on a page of its own when the system has no dialog', async () => {
    const page = await window.openPage({ isHidden: false, width: 640, height: 560 })
    const answer = showPickerPage(page, { properties: ['openFile'], filters: [{ name: 'Text', extensions: ['txt'] }] })
    await page.waitForSelector('#path')
    await page.waitForFunction('document.querySelector("#path").value')
    await page.$eval('#path', (input, value) => (input as HTMLInputElement).value = value, folder)
    await page.focus('#path')
    await page.keyboard.press('Enter')
    await page.waitForSelector('option[value="a b.txt"]')
    await page.select('#entries', 'a b.txt')
    // The click closes the page, sometimes before the browser has confirmed the click.
    void page.click('#open').catch(() => {})
    expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, 'a b.txt')] })
  })

  it('lets the user draw a region, in the words of the program\'s page', async () => {
    const before = { ...pageTexts }
    Object.assign(pageTexts, { language: 'de-DE', regionHint: 'Ziehe <b>einen</b> Bereich auf.' })
    const page = await window.openPage({ isHidden: false, width: 800, height: 600 })
    const answer = showRegionPage(page, { width: 1000, height: 1000, toJpeg: async () => new Uint8Array() } as never)
    await page.waitForFunction('document.documentElement.lang === "de-DE"')
    expect(await page.$eval('#hint', hint => hint.textContent)).toBe('Ziehe <b>einen</b> Bereich auf.')
    await page.waitForFunction('matchMedia("(display-mode: fullscreen)").matches')
    const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
    await page.mouse.move(0, 0)
    await page.mouse.down()
    await page.mouse.move(width / 2, height / 4)
    await page.mouse.up()
    void page.click('#attach').catch(() => {})
    expect(await answer).toEqual({ x: 0, y: 0, width: 500, height: 250 })
    Object.assign(pageTexts, before)
  })

  it('comes to the front when it is told to', async () => {
    const other = await window.openPage({ isHidden: false, width: 300, height: 300 })
    await other.bringToFront()
    await vi.waitFor(async () => expect(await window.isFocused()).toBe(false))
    await window.focus()
    await vi.waitFor(async () => expect(await window.isFocused()).toBe(true))
    await other.close()
  })

  it('reports that the user closed it, and ends the browser', async () => {
    const onClosed = vi.fn()
    window.onClosed(onClosed)
    await (await mainPage()).close()
    await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce())
    expect(window.isOpen()).toBe(false)
    expect(await window.state()).toMatchObject({ normalBounds: { width: 800 } })
    await vi.waitFor(() => expect(window.browser.connected).toBe(false))
  })
})

it('has what the page kept two seconds before the browser was killed', async () => {
  const open = async () => {
    const browser = await startBrowser({ name: 'Test', userDataPath: folder, uiOrigin: UI_ORIGIN, uiPort: port, log: console })
    const page = await browser.newPage()
    await page.goto(UI_ORIGIN)
    return { browser, page }
  }
  const killed = await open()
  await killed.page.evaluate('localStorage.draft = "Half a thought"')
  await wait(2000)
  killed.browser.process()!.kill('SIGKILL')
  await vi.waitFor(() => expect(killed.browser.connected).toBe(false))
  const { browser, page } = await open()
  expect(await page.evaluate('localStorage.draft')).toBe('Half a thought')
  await browser.close()
})

it('leaves nothing of its pages on the disk but their storage, and after a wish only what the next one is to find there', async () => {
  const userDataPath = await mkdtemp(join(tmpdir(), 'host-forgetful-'))
  const open = async () => {
    const host = await createHost({ name: 'Test', userDataPath, uiOrigin: UI_ORIGIN, uiPort: port, log: console })
    const window = await host.openWindow({ address: `${UI_ORIGIN}/middle`, script: '', width: 800, height: 600, hasWebSecurity: true, hasSpellCheck: false, openLink() {} }) as BrowserWindow
    return { host, page: (await window.browser.pages())[0]! }
  }
  const filesWith = (text: string) => spawnSync('grep', ['-rla', text, userDataPath], { encoding: 'utf8' }).stdout

  const first = await open()
  await first.page.evaluate('Object.assign(localStorage, { draft: "Xylophone", begun: "model" }); document.title = "Saxophone"')
  await wait(2000)
  await first.host.stop()
  expect([filesWith('Xylophone') !== '', filesWith('Saxophone')]).toEqual([true, ''])

  const second = await open()
  await second.host.forgetPages({ begun: 'model' })
  await second.host.stop()
  const third = await open()
  expect(await third.page.evaluate('({ ...localStorage })')).toEqual({ begun: 'model' })
  await third.host.stop()
  expect(filesWith('Xylophone')).toBe('')
  await rm(userDataPath, { recursive: true, maxRetries: 5 })
})
