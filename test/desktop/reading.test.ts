import type { RequestArgs } from '#shared/channels/channels.ts'
import type { WebContentAnswer } from '#shared/channels/reading.ts'
import type { StandIn } from '../world/standIn.ts'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { normalizeDefuddleFetchOptions } from '#main/reading/extractionOptions.ts'
import { fetchFromWeb } from '#main/reading/fetchFromWeb.ts'
import { createReaderThreads } from '#main/reading/readerThreads.ts'
import { createReadingArea } from '#main/reading/readingArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { isOnOwnNetwork } from '#main/shell/ownNetwork.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { previewPicture, startWebPages } from '../world/webPages.ts'
import { startYouTube } from '../world/youTube.ts'
import { silentPage } from './silentPage.ts'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
const channels = createChannelRegistry()
let site: StandIn
let videos: StandIn
let area: ReturnType<typeof createReadingArea>

beforeAll(async () => {
  site = await startWebPages()
  videos = await startYouTube()
  // The thread reads its addresses from the environment, as the program's own does.
  vi.stubEnv('ZIDEZAREZI_ADDRESS_YOU_TUBE', videos.address)
  // Sets the video address for this thread too, beside the variable for the reader's thread. Names
  // under .invalid never resolve, so the pictures' address can only be passed on, not loaded.
  overrideAddresses({ youTube: videos.address, youTubePictures: 'https://pictures.invalid' })
  area = createReadingArea({ log })
  area.register(channels)
})
afterAll(async () => {
  await area.stop!()
  await site.stop()
  await videos.stop()
})

const read = (request: RequestArgs<'tools:getWebContent'>[0]) => channels.answer(silentPage(), 'tools:getWebContent', [request]) as Promise<WebContentAnswer>
/**
 * The extra fields come last, so a test can add to the request or replace its address.
 */
const readPath = (path: string, more = {}) => read({ url: site.address + path, ...more })

describe('reading a page', () => {
  it('finds the article, its links, its author\'s picture and card, also behind a redirect', async () => {
    // The answer keeps the address that was asked for, but links and pictures resolve against the
    // one the redirect led to, hence '/diet/a' and not '/a'. A second link named Home gets a
    // number, as it would otherwise overwrite the first in the object.
    const { status, data } = await readPath('/moved')
    expect(status).toBe(200)
    expect(data).toMatchObject({
      title: 'Quokka diet',
      description: 'What they eat',
      url: `${site.address}/moved`,
      contentFormat: 'markdown',
      links: { 'Home': `${site.address}/diet/a`, 'Home (2)': `${site.address}/b`, 'Link 3': `${site.address}/diet/article#c` },
      thumbnailUrl: `${site.address}/diet/pictures/quokka.png`,
      thumbnailDataUrl: `data:image/png;base64,${previewPicture}`,
      twitter: { image: `${site.address}/diet/pictures/quokka.png` },
    })
    expect(data.openGraph).toBeUndefined()
    expect(data.content).toContain(`eats leaves`)
    expect(data.content).not.toMatch(/Menu|<p>/)
    expect((await readPath('/diet/article', { contentFormat: 'html' })).data.content).toContain('<p>')
  })

  // Each row holds the end of the test's name, a path and the whole expected text. An empty text
  // stands for a page whose words are no article, such as a login, a note about scripts or a check
  // that keeps programs out.
  it.each([
    ['in the encoding that it names', '/latin', 'Crème brûlée'],
    ['but not what stands on the login before it', '/report', ''],
    ['but not what stands on a login without a form', '/shut-app', ''],
    ['but not what it says where its scripts do not run', '/app', ''],
    ['but not the login below a short question and its answer', '/forum', '我家附近的公园里有一只短尾矮袋鼠，请问可以喂它吃面包吗？\n\n不可以，面包对它的牙齿和肠胃都有害，请给它留下干净的水。'],
    ['beside a login in its head', '/news', 'The quokka has arrived.'],
    ['without how its words are read', '/lesson', '日本語の漢字は難しい。'],
    ['as it stands when it is plain text', '/notes.md', '# Notes\n\n  a <b> c'],
    ['where a mark leads browsers on, but not to a note about scripts', '/short-link', '日本語の漢字は難しい。'],
    ['but not what keeps programs out', '/captcha', ''],
  ])('keeps its text %s', async (_, path, content) => {
    // Compares the whole string, so a single leftover word of a menu or login fails the row.
    expect((await readPath(path)).data.content).toBe(content)
  })

  it('keeps what is short, dated or closed', async () => {
    const { content } = (await readPath('/market')).data
    // The pattern ties the date to the very start and the last line to the very end, so nothing at
    // either edge may be cut off or added.
    expect(content).toMatch(/^12 June 2027\n[\s\S]*Bring water\s+Pay in cash at the gate$/)
    expect(content).not.toContain('Menu')
  })

  it('keeps rows and columns of its tables, and leaves out pictures that lie in it', async () => {
    const { content } = (await readPath('/prices')).data
    // The empty middle cell has to stay, or 20 would slip from Setup to Monthly.
    expect(content).toContain('| Plan | Monthly | Setup |\n| --- | --- | --- |\n| Middle |  | 20 |')
    // The two spaces are those on either side of the picture that was left out.
    expect(content).toMatch(/Before {2}after\.$/)
  })

  // Status 400 is for a request that is wrong in itself, 500 for a page that could not be loaded
  // or used. The limit is 12 * 1024 * 1024 = 12582912 bytes; a body without end can only be caught
  // by counting while it arrives.
  it.each([
    ['a missing address', undefined, 400, 'URL is required'],
    ['another scheme', 'ftp://x', 400, 'Unsupported URL protocol: ftp:'],
    ['a page that refuses', '/refused', 500, '403 Forbidden'],
    ['a page that is no text', '/paper.pdf', 500, 'application/pdf'],
    ['redirects in a circle', '/circle', 500, 'redirects without end'],
    ['a body over the limit', '/too-large', 500, 'Web content exceeds 12582912 byte limit'],
    ['a body without end', '/endless', 500, 'Web content exceeds 12582912 byte limit'],
  ])('answers %s with the reason', async (_, address, status, reason) => {
    // Only paths get the site's address in front; the missing address and the foreign scheme go
    // through unchanged. A missing one comes back as an empty url.
    const url = address?.startsWith('/') ? site.address + address : address
    const answer = await read({ url, contentFormat: 'html' })
    expect(answer).toMatchObject({ status, code: status, data: { url: url ?? '', title: '', content: '', links: {}, contentFormat: 'html' } })
    expect(answer.error).toContain(reason)
  })

  it('brings a picture or document to those who also take files', async () => {
    const { status, file, data } = await readPath('/diet/pictures/quokka.png', { takesFiles: true })
    // The bytes are turned into base64 so that they compare with previewPicture as text; name and
    // type are compared as they are.
    expect({ status, content: data.content, file: { ...file, bytes: Buffer.from(file!.bytes).toString('base64') } }).toEqual({ status: 200, content: '', file: { name: 'quokka.png', type: 'image/png', bytes: previewPicture } })
    expect((await readPath('/notes.md', { takesFiles: true })).file).toBeUndefined()
  })

  it('names plain text after its file', async () => {
    // The address travels percent-encoded because of the umlaut and the space, while the title
    // must be the readable name.
    expect((await readPath('/März 2.txt')).data).toMatchObject({ title: 'März 2.txt', content: 'Cold' })
  })

  it('reads a body of exactly the limit', async () => {
    // Together with '/too-large' above this fixes the edge: the limit itself is still allowed.
    expect(await readPath('/largest')).toMatchObject({ status: 200, data: { content: expect.stringContaining('The plot') } })
  })

  it('ends at once when the page calls it off, while it loads as while it is read', async () => {
    // The first path gets no answer from the site, the second loads but takes long to read, so the
    // stop is tried in both phases.
    for (const path of ['/silent', '/tangled']) {
      const asked = site.requests.length
      const answer = readPath(path, { requestId: path })
      await vi.waitFor(() => expect(site.requests.length).toBeGreaterThan(asked))
      // Waits 300 ms after the site was asked, to let the work get under way. The path serves as
      // the request's id, by which the stop finds it.
      setTimeout(() => channels.deliver(silentPage(), 'tools:stopReading', [path]), 300)
      const begin = performance.now()
      expect((await answer).status).toBe(500)
      // The measured time includes those 300 ms, which leaves the stop about 1.2 seconds.
      expect(performance.now() - begin).toBeLessThan(1500)
    }
    // Calling off a page must leave the area able to read the next one.
    expect((await readPath('/diet/article')).status).toBe(200)
  })

  it('gives up a page that would take too long, while others are read', async () => {
    const readers = createReaderThreads({ log, timeLimitMs: 8000 })
    const options = normalizeDefuddleFetchOptions()
    // Nobody aborts this signal, so only the time limit can end a reading.
    const readText = (text: string) => readers.read(new AbortController().signal, reader =>
      reader.ask('extractPage', { bytes: new TextEncoder().encode(text), contentType: 'text/html', address: 'http://a.invalid/' }, { contentFormat: 'markdown', options }))
    // Starts a reader first, which may take longer than the time limit on a busy machine. The next page goes to the same one.
    await vi.waitFor(() => readText('<p>short</p>'), 60_000)
    // The second page is about 3.5 MB of repeated small blocks, which costs far more time than its
    // size suggests. allSettled is needed because one of the two must fail while the other
    // succeeds.
    const [short, tangled] = await Promise.allSettled([readText('<p>short</p>'), readText('<div class="c"><span>word</span><ul><li>one</li></ul></div>'.repeat(60_000))])
    expect(tangled).toMatchObject({ status: 'rejected', reason: { name: 'TimeoutError' } })
    expect(short).toMatchObject({ value: { content: 'short' } })
    await readers.stop()
  })

  it('lets no page outside lead into the own network', async () => {
    const asked = site.requests.length
    // The page that names the address lies outside, while the site runs on this machine.
    const request = { signal: new AbortController().signal, namedBy: 'http://93.184.216.34/' }
    await expect(fetchFromWeb(`${site.address}/diet/article`, request)).rejects.toThrow('an address of your own network')
    // The refusal has to come before any connection: the site must not have seen a request.
    expect(site.requests).toHaveLength(asked)
  })

  it('understands options as texts and takes the usual for the rest', () => {
    // '1' counts as true and ' None ' as false despite its spaces and capital. 'maybe' and a blank
    // selector say nothing usable, so the defaults spread below must remain.
    expect(normalizeDefuddleFetchOptions({ removeImages: '1', includeReplies: ' None ', standardize: 'maybe', contentSelector: ' ' })).toEqual({
      ...normalizeDefuddleFetchOptions(),
      removeImages: true,
      includeReplies: false,
    })
  })

  it.each([
    ['http://127.1/', true],
    ['http://[::1]:80/', true],
    ['http://[::ffff:10.0.0.1]/', true],
    ['http://localhost/', true],
    ['http://169.254.169.254/latest', true],
    ['http://172.32.0.1/', false],
    ['http://93.184.216.34/', false],
    ['http://unknown.invalid/', false],
  ])('knows whether %s lies in the own network', async (address, expected) => {
    expect(await isOnOwnNetwork(address)).toBe(expected)
  })
})

describe('reading a video', () => {
  const ask = (vid?: string) => channels.answer(silentPage(), 'tools:getYouTubeInfo', [{ vid }])

  it('takes all from the service when that knows it', async () => {
    expect(await ask('quokka-0001')).toEqual({
      status: 200,
      id: 'quokka-0001',
      title: 'Quokkas at night',
      duration_in_seconds: 95,
      channel: { id: 'UC1', name: 'Island Films', url: 'https://videos.invalid/@island' },
      author: 'Island Films',
      thumbnail_url: 'https://pictures.invalid/quokka.jpg',
      transcript: [
        { text: 'Quokkas live on an island', offset: 0, duration: 1.2, lang: 'en' },
        { text: 'and eat leaves, grass and bark.', offset: 1.5, duration: 1.2, lang: 'en' },
      ],
    })
  })

  it('falls back to its card, and takes no description for what is said', async () => {
    // The empty transcript matches only an empty list, so a description taken for speech would
    // fail here.
    expect(await ask('plain-00001')).toMatchObject({
      status: 200,
      title: 'A plain video',
      channel: { name: 'Someone' },
      thumbnail_url: 'https://pictures.invalid/plain.jpg',
      transcript: [],
    })
  })

  it('says when nobody knows it', async () => {
    // An unknown video is a failure of the services asked, 502; an empty id is a fault of the
    // request, 400.
    expect(await ask('nothing-001')).toEqual({ status: 502, message: 'Failed to fetch YouTube video information.' })
    expect(await ask('')).toEqual({ status: 400, message: 'Video ID is required.' })
  })
})
