/*
 * Starts a real bridge on a local port and talks to it with a WebSocket client and plain HTTP. The
 * first group checks who is let in, the second what values and order survive the way through the
 * registry and back, the third how the UI's files are served. Handlers are registered on the
 * channels that the started bridge returns, and a page opened on its port then calls them. The
 * variable running holds the bridge that was started last, so a test must not start two: the first
 * would stay open.
 */
import type { AddressInfo } from 'node:net'
import type { RequestChannel } from '#shared/channels/channels.ts'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { connect, key, openPage, startBridge } from './bridgeClient.ts'

let running: Awaited<ReturnType<typeof startBridge>> | undefined

/**
 * Without options the server picks a free port and points to a UI folder that is not there, so
 * tests that ask for files pass one from makeUi.
 */
async function start(options?: Parameters<typeof startBridge>[0]) {
  running = await startBridge(options)
  return running
}

// Nothing clears running, so after a test that starts no bridge this stops the previous one a
// second time; stop has to bear that.
afterEach(() => running?.stop())

/** Channels of no area, for what any channel must be able to do. */
const echo = 'test:echo' as RequestChannel

describe('who gets the bridge', () => {
  // Each case changes one thing and leaves the rest as connect sends it. The wrong key has the
  // length of the real one and differs in its last letter, and the cases with a header still send
  // the right key, so there the header alone causes the refusal.
  it.each([
    ['no key', { query: '' }],
    ['a wrong key', { query: '?key=the-key-of-this-stars' }],
    ['a key of another length', { query: '?key=the' }],
    ['another host name', { headers: { Host: 'evil.example' } }],
    ['a page of another site', { headers: { Origin: 'https://evil.example' } }],
    ['a page of another local server', { headers: { Origin: 'http://localhost:1' } }],
  ])('refuses %s and tells nothing', async (_, options) => {
    const { port } = await start()
    // The WebSocket client emits this event when the handshake is answered by anything but an
    // upgrade. Its arguments are the request and the response, and only the second is needed.
    const [, response] = await once(connect({ port, ...options }), 'unexpected-response')
    expect(response.statusCode).toBe(403)
    expect(await response.toArray()).toEqual([])
  })

  it('gives the page to anyone and the key to nobody, not even as a cookie', async () => {
    const { port } = await start({ uiFolder: await makeUi() })
    const page = await get(port, `/settings?key=${key}`)
    // The script must be the first thing in the head, because scripts run in document order and
    // the page's own ones expect the bridge to be there.
    expect(page.body).toMatch(/<head><script src="\/desktop-bridge.js">/)
    expect(page.headers['set-cookie']).toBeUndefined()
    expect((await get(port, '/desktop-bridge.js')).headers['cross-origin-resource-policy']).toBe('same-origin')
    // A plain GET on this path tells by its status alone whether a key is right: 204 for the
    // current one, 403 for another.
    expect((await get(port, `/desktop-bridge?key=${key}`)).status).toBe(204)
    expect((await get(port, '/desktop-bridge?key=old')).status).toBe(403)
  })

  it.each(['127.0.0.1', '::1'])('takes the next port when its own is taken at %s, so that no other program gets the key', async (address) => {
    // Port 0 lets the system choose a free port. The listener takes it at one loopback address
    // only, and the bridge must still give up that port at both.
    const other = createServer().listen(0, address)
    await once(other, 'listening')
    const taken = (other.address() as AddressInfo).port
    const { port } = await start({ preferredPort: taken })
    other.close()
    // The next port may be taken as well, so the test asks for a higher one and not for exactly
    // taken + 1.
    expect(port).toBeGreaterThan(taken)
    for (const host of ['127.0.0.1', '[::1]'])
      expect((await fetch(`http://${host}:${port}/desktop-bridge?key=${key}`)).status).toBe(204)
  })
})

describe('what crosses the bridge', () => {
  it('carries bytes, dates, maps, typed arrays and undefined both ways', async () => {
    const { port, channels } = await start()
    let received: unknown[] = []
    // Handing back the arguments tests both directions with one call: received shows what came in,
    // the answer what went out.
    channels.handle(echo, (...args: unknown[]) => {
      received = args
      return args as never
    })
    const page = await openPage({ port })
    // The numbers cover a fraction, a negative and 2 ** 40, which does not fit in 32 bits.
    const values = [
      { missing: undefined, none: null, text: 'ü', list: [1.5, -3, 2 ** 40] },
      new Date(1234567890123),
      new Map<unknown, unknown>([['a', 1], [2, { b: true }]]),
      new Float32Array([1, 2.5]),
      new Set([1]),
    ]
    // The bytes may come back as a subclass such as Buffer, so only their type is matched here;
    // their content is checked on the receiving side below.
    expect(await page.request(echo, ...values, new Uint8Array([0, 255]))).toEqual([...values, expect.any(Uint8Array)])
    expect(received.slice(0, -1)).toEqual(values)
    expect([...received.at(-1) as Uint8Array]).toEqual([0, 255])
  })

  it('carries 100 MB in and out without the desktop process holding more than three copies', async () => {
    // A process of its own keeps the test's buffers out of the measured peak. The empty execArgv
    // stops the test runner's own flags from being passed on.
    const child = fork(join(import.meta.dirname, 'echoServer.ts'), { execPath: process.execPath, execArgv: [] })
    try {
      const [port] = await once(child, 'message') as [number]
      const page = await openPage({ port })
      const peakBefore = await page.request('test:peakMemory') as number
      const body = Buffer.alloc(100 << 20, 7)
      expect(body.equals(await page.request(echo, body) as Uint8Array)).toBe(true)
      const peak = await page.request('test:peakMemory') as number
      // The limit is the growth of the peak: with a body of 104,857,600 bytes it must stay below
      // 314,572,800.
      expect((peak - peakBefore) / body.length).toBeLessThan(3)
    }
    finally {
      child.kill()
    }
  })

  it('carries long texts also after a large answer', async () => {
    const { port, channels } = await start()
    channels.handle(echo, (...args: unknown[]) => args[0] as never)
    const page = await openPage({ port })
    const words = 'word '.repeat(100)
    // The answer has 2,097,152 bytes, the text after it 500 characters. The large one has to be
    // over before the text is sent, hence the await.
    await page.request(echo, new Uint8Array(2 << 20))
    expect(await page.request(echo, words)).toBe(words)
  })

  it('serves requests and messages in the order in which the page made them', async () => {
    const { port, channels } = await start()
    const seen: number[] = []
    channels.handle(echo, (...args: unknown[]) => void seen.push(args[0] as number) as never)
    channels.listen('test:message' as never, (number: never) => void seen.push(number))
    const page = await openPage({ port })
    // Even numbers go as messages and odd ones as requests, none awaited, so 0 to 49 are under way
    // together. The awaited request 50 comes last; once it is answered, seen must hold all 51
    // numbers in rising order.
    for (let number = 0; number < 50; number += 2) {
      page.send('test:message', number)
      void page.request(echo, number + 1)
    }
    await page.request(echo, 50)
    expect(seen).toEqual(Array.from({ length: 51 }, (_, number) => number))
  })

  it('answers with the message of what a handler throws, and rejects a channel without handler', async () => {
    const { port, channels } = await start()
    channels.handle(echo, () => {
      throw new Error('workspacePath is required')
    })
    const page = await openPage({ port })
    await expect(page.request(echo)).rejects.toThrow('workspacePath is required')
    // Closing the registry drops the handler while the page stays connected, so the next request
    // must fail with an error that names the channel.
    channels.close()
    await expect(page.request(echo)).rejects.toThrow(echo)
    page.close()
  })
})

describe('the files of the UI', () => {
  // Paths of the UI's routes get the page, and an asset asked for below a route is found at the
  // root. The encoded slashes turn into a climb out of the folder; ui-secrets begins with the
  // root's own name, so comparing bare prefixes would let it through. The last path is no valid
  // percent encoding.
  it.each([
    ['/', 200, 'the page'],
    ['/settings/general', 200, 'the page'],
    ['/settings/assets/main.js', 200, 'the script'],
    ['/missing.png', 404, 'Not Found'],
    ['/..%2f..%2fetc%2fpasswd', 404, 'Not Found'],
    ['/..%2fui-secrets%2fsecret.txt', 404, 'Not Found'],
    ['/%zz', 400, 'Bad Request'],
  ])('%s is answered %i', async (path, status, body) => {
    const { port } = await start({ uiFolder: await makeUi() })
    const answer = await get(port, path)
    expect(answer.status).toBe(status)
    expect(answer.body).toContain(body)
    const isolation = [answer.headers['cross-origin-embedder-policy'], answer.headers['cross-origin-opener-policy']]
    expect(isolation).toEqual(status === 200 ? ['credentialless', 'same-origin'] : [undefined, undefined])
  })

  it('refuses a foreign host name', async () => {
    const { port } = await start({ uiFolder: await makeUi() })
    expect(await get(port, '/', { Host: 'evil.example' })).toMatchObject({ status: 403, body: '' })
  })
})

/**
 * Builds a root folder and, beside it, a folder with a file that must not be served. Returns the
 * root alone.
 */
async function makeUi(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'zidezarezi-ui-'))
  const root = join(folder, 'ui')
  await mkdir(join(root, 'assets'), { recursive: true })
  await mkdir(join(folder, 'ui-secrets'))
  await writeFile(join(root, 'index.html'), '<html><head></head>the page</html>')
  await writeFile(join(root, 'assets', 'main.js'), 'the script')
  await writeFile(join(folder, 'ui-secrets', 'secret.txt'), 'secret')
  return root
}

async function get(port: number, path: string, headers: Record<string, string> = {}) {
  // The given headers come last, so a test can replace the Host that the server would accept.
  const sent = request({ host: '127.0.0.1', port, path, headers: { Host: `localhost:${port}`, ...headers } }).end()
  const [response] = await once(sent, 'response')
  return { status: response.statusCode, headers: response.headers as Record<string, string | undefined>, body: (await response.toArray()).join('') }
}
