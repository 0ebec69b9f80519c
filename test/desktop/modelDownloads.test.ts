import type { HFDownloadRequest } from '#main/engines/hfcache/hfCacheDownloader.ts'
import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import { randomBytes } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, statfsSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createProgressCount } from '#main/engines/hfcache/downloadProgress.ts'
import { createHFCacheDownloader } from '#main/engines/hfcache/hfCacheDownloader.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { startModelHub } from '#test/world/modelHub.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'

const disk = vi.hoisted(() => ({ hasLinks: true, isFull: false }))
vi.mock('node:fs/promises', async (importOriginal) => {
  const files = await importOriginal<typeof import('node:fs/promises')>()
  const ifPossible = (link: (target: string, path: string) => Promise<void>) => (target: string, path: string) => disk.hasLinks ? link(target, path) : Promise.reject(new Error('EPERM: operation not permitted'))
  const rename = (from: string, to: string) => disk.isFull ? Promise.reject(new Error('ENOSPC: no space left on device')) : files.rename(from, to)
  return { ...files, link: ifPossible(files.link), symlink: ifPossible(files.symlink), rename }
})

const model = randomBytes(3_000_000)
let cacheFolder: string

beforeEach(() => {
  cacheFolder = mkdtempSync(join(homedir(), 'hub-'))
})

async function openHub() {
  const hub = await startModelHub({ repositories: {
    'acme/tiny': { 'README.md': '# Tiny', 'config.json': '{}', 'm-Q4.gguf': model, 'm-Q8.gguf': 'eight', 'm.safetensors': 'other form', 'mmproj-q8.gguf': 'p8', 'mmproj-F16.gguf': 'p16', '../out.json': 'outside' },
  } })
  overrideAddresses({ modelHub: hub.address })
  onTestFinished(hub.stop)
  const downloader = createHFCacheDownloader({ userDataPath: homedir(), log: { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} } })
  const progress: HFDownloadProgress[] = []
  const download = (reference: string, rest: Partial<HFDownloadRequest> = {}) => downloader.downloadModel({ reference, cacheFolder, format: 'gguf', onProgress: record => progress.push(record), ...rest })
  return { hub, downloader, download, progress, until: (phase: string) => vi.waitFor(() => expect(progress.at(-1)?.phase).toBe(phase)) }
}
const rangesOf = ({ requests }: Awaited<ReturnType<typeof openHub>>['hub']) => requests.filter(({ path }) => path.endsWith('m-Q4.gguf')).map(({ headers }) => headers.range)

it.each([
  ['org/repo', { repoId: 'org/repo' }],
  ['org/repo:', { repoId: 'org/repo' }],
  ['org/repo:file.gguf', { repoId: 'org/repo', specificFile: 'file.gguf' }],
  ['hf.co/org/repo/sub/file.gguf?download=true', { repoId: 'org/repo', specificFile: 'sub/file.gguf' }],
  ['https://hub.example/org/repo/resolve/v1/a%20b.gguf', { repoId: 'org/repo', specificFile: 'a b.gguf', revision: 'v1' }],
])('reads the reference %s', (reference, expected) => expect(parseModelRef(reference)).toEqual(expected))

describe('a download', () => {
  it('brings one file with the file for pictures, once', async () => {
    const { hub, download, progress } = await openHub()
    const folder = await download('acme/tiny/m-Q4.gguf')
    expect(readdirSync(folder).sort()).toEqual(['m-Q4.gguf', 'mmproj-F16.gguf'])
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    expect(lstatSync(join(folder, 'm-Q4.gguf')).isSymbolicLink()).toBe(true)
    expect(readFileSync(join(cacheFolder, 'models--acme--tiny/refs/main'), 'utf8')).toBe(folder.split('/').at(-1))
    expect(progress.at(-1)).toMatchObject({ phase: 'finalizing', overallPercentage: 100, filesCompleted: 2 })
    await download('acme/tiny:m-Q4.gguf')
    expect(rangesOf(hub)).toHaveLength(1)
  })

  it('of a whole repository leaves out what the engine cannot read, and writes nothing outside', async () => {
    const { download } = await openHub()
    expect(readdirSync(await download('acme/tiny', { format: 'safetensors' })).sort()).toEqual(['config.json', 'm.safetensors'])
    expect(existsSync(join(cacheFolder, 'models--acme--tiny/snapshots/out.json'))).toBe(false)
  })

  it.each([[1_000_000, undefined], [1, undefined], [1_000_000, 'ignoresRanges']] as const)('goes on after a cut at byte %i (%s)', async (cutAt, quirk) => {
    const { hub, download } = await openHub()
    Object.assign(hub.line, { cutAt, ...quirk && { [quirk]: true } })
    await expect(download('acme/tiny/m-Q4.gguf')).rejects.toThrow()
    const folder = await download('acme/tiny/m-Q4.gguf')
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    const from = Number(/\d+/.exec(String(rangesOf(hub)[1]))?.[0])
    expect(from > cutAt / 2 && from <= cutAt).toBe(true)
  })

  it('goes on by itself when the network is back a moment after the computer has woken up', async () => {
    const { hub, download, progress } = await openHub()
    hub.line.bytesPerSecond = 10_000_000
    const folder = download('acme/tiny/m-Q4.gguf')
    await vi.waitUntil(() => progress.at(-1)?.overallDownloadedBytes)
    await hub.stop()
    await new Promise(resolve => setTimeout(resolve, 300))
    const back = await startModelHub({ port: Number(new URL(hub.address).port), repositories: hub.repositories })
    onTestFinished(back.stop)
    expect(readFileSync(join(await folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    // While nothing arrives, the progress names no remaining time.
    expect(progress).toContainEqual(expect.objectContaining({ phase: 'downloading', overallSpeed: null, etaSeconds: null }))
  })

  it('tells what time is left, whether or not the computer has slept meanwhile', () => {
    let time = 0
    const count = createProgressCount([{ path: 'a', size: 400 }], [], () => time)
    count.beginFile('a')
    const left = [1000, 8 * 3_600_000, 1000].map((ms) => {
      time += ms
      return count.arrive(100).etaSeconds
    })
    expect(left).toEqual([3, 1, expect.closeTo(2 / 3)])
  })

  it('goes on by itself while each try brings more of the file', async () => {
    const { hub, download, progress } = await openHub()
    hub.line.cutEach = 1_200_000
    const folder = await download('acme/tiny/m-Q4.gguf')
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    expect(rangesOf(hub)).toEqual([undefined, 'bytes=1200000-', 'bytes=2400000-'])
    expect(progress.at(-1)).toMatchObject({ phase: 'finalizing', overallPercentage: 100 })
  })

  it('takes no damaged file for a whole one, and begins anew when what had arrived was damaged', async () => {
    const { hub, download } = await openHub()
    hub.line.cutAt = 1_000_000
    await expect(download('acme/tiny/m-Q4.gguf')).rejects.toThrow()
    const blobs = join(cacheFolder, 'models--acme--tiny/blobs')
    const half = join(blobs, readdirSync(blobs).find(name => name.includes('incomplete'))!)
    writeFileSync(half, new Uint8Array(readFileSync(half).length))
    const folder = await download('acme/tiny/m-Q4.gguf')
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)

    hub.line.isDamaged = true
    await expect(download('acme/tiny/m-Q8.gguf')).rejects.toThrow('has arrived damaged: m-Q8.gguf')
    expect(readdirSync(folder)).not.toContain('m-Q8.gguf')
  })

  it('pauses, goes on from there, and takes all back when it is cancelled', async () => {
    const { hub, downloader, download, progress, until } = await openHub()
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/tiny/m-Q4.gguf')
    await until('downloading')
    expect(downloader.pauseDownload({ modelId: 'acme/tiny' })).toBe(true)
    await until('paused')
    const bytes = progress.at(-1)!.downloadedBytes
    expect(downloader.resumeDownload({ modelId: 'acme/tiny' })).toBe(true)
    const folder = await done
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    expect(Number(/\d+/.exec(String(rangesOf(hub)[1]))![0])).toBeGreaterThanOrEqual(bytes)

    hub.repositories['acme/other'] = { 'm-Q4.gguf': model }
    const user = new AbortController()
    const other = download('acme/other/m-Q4.gguf', { signal: user.signal })
    other.catch(() => {})
    await until('downloading')
    downloader.pauseDownload({ modelId: 'acme/other' })
    await until('paused')
    user.abort()
    await expect(other).rejects.toThrow('Download was cancelled')
    expect(readdirSync(cacheFolder)).toEqual(['models--acme--tiny'])
  })

  it('makes no folder in place of one that has gone during a pause, and goes on once that is back', async () => {
    const { hub, downloader, download, until } = await openHub()
    const [disk, away] = [join(cacheFolder, 'disk'), join(cacheFolder, 'away')]
    const request = { cacheFolder: join(disk, 'hub') }
    hub.line.bytesPerSecond = 2_000_000
    const running = download('acme/tiny/m-Q4.gguf', request)
    running.catch(() => {})
    await until('downloading')
    downloader.pauseDownload({ modelId: 'acme/tiny' })
    await until('paused')
    renameSync(disk, away)
    delete hub.line.bytesPerSecond
    downloader.resumeDownload({ modelId: 'acme/tiny' })
    await expect(running).rejects.toThrow(`The models folder is not there: ${disk}`)
    expect(existsSync(disk)).toBe(false)
    renameSync(away, disk)
    expect(readFileSync(join(await download('acme/tiny/m-Q4.gguf', request), 'm-Q4.gguf')).equals(model)).toBe(true)
  })

  it('does not begin when the disk has too little room for it and for those that run', async () => {
    const { download, downloader } = await openHub()
    const { bavail, bsize } = statfsSync(cacheFolder)
    const sizes: Record<string, number> = { huge: 1e18, most: bavail * bsize * 0.6 }
    const { address, stop, requests } = await startStandIn(({ path }, response) => {
      if (!path.includes('/resolve/'))
        sendJson(response, path.includes('/tree/') ? [{ type: 'file', path: 'm.gguf', size: sizes[path.split('/')[4]!.slice(0, 4)], oid: 'a' }] : { sha: 'c' })
    })
    onTestFinished(stop)
    overrideAddresses({ modelHub: address })
    await expect(download('acme/huge')).rejects.toThrow('1000000000.0 GB are missing')
    const first = download('acme/most')
    await vi.waitUntil(() => requests.some(({ path }) => path.includes('/resolve/')))
    await expect(download('acme/most-too')).rejects.toThrow('The disk has too little room')
    await Promise.all([expect(first).rejects.toThrow('The program ends'), downloader.stop()])
  })

  it('leaves what has arrived for the next try after a failure, until nobody wants it', async () => {
    const { hub, download } = await openHub()
    const user = new AbortController()
    await download('acme/tiny/m-Q8.gguf')
    const blobs = () => readdirSync(join(cacheFolder, 'models--acme--tiny/blobs'))
    const others = blobs()
    for (const cutAt of [1_000_000, 1]) {
      hub.line.cutAt = cutAt
      await expect(download('acme/tiny/m-Q4.gguf', { signal: user.signal })).rejects.toThrow('cannot be reached')
      expect(blobs()).toHaveLength(others.length + 1)
    }
    user.abort()
    await vi.waitFor(() => expect(blobs()).toEqual(others))
  })

  it('keeps nothing on a full disk', async () => {
    const { download } = await openHub()
    disk.isFull = true
    onTestFinished(() => void (disk.isFull = false))
    await expect(download('acme/tiny/m-Q8.gguf')).rejects.toThrow('The disk is full')
    expect(readdirSync(cacheFolder)).toEqual([])
  })

  it('goes on as long as one of those who share it wants it', async () => {
    const { hub, download, until } = await openHub()
    hub.line.bytesPerSecond = 5_000_000
    const users = [new AbortController(), new AbortController()]
    const [first, second] = users.map(({ signal }) => download('acme/tiny/m-Q4.gguf', { signal }))
    await until('downloading')
    users[0]!.abort()
    await expect(first).rejects.toThrow('Download was cancelled')
    expect(existsSync(join((await second)!, 'm-Q4.gguf'))).toBe(true)
  })

  it('puts the only copy in its place on a disk without links', async () => {
    const { hub, download } = await openHub()
    hub.repositories['acme/twins'] = { 'a.gguf': 'same', 'b.gguf': 'same' }
    disk.hasLinks = false
    onTestFinished(() => void (disk.hasLinks = true))
    const folder = await download('acme/twins')
    expect(['a.gguf', 'b.gguf'].map(name => readFileSync(join(folder, name), 'utf8'))).toEqual(['same', 'same'])
    expect(readdirSync(join(cacheFolder, 'models--acme--twins/blobs'))).toEqual([])
  })

  it('breaks off a file that is longer than the hub has said, and keeps nothing of it', async () => {
    const { hub, download } = await openHub()
    const content = vi.fn<() => Uint8Array | string>(() => new Uint8Array(30_000_000)).mockReturnValueOnce('eight')
    Object.defineProperty(hub.repositories['acme/tiny'], 'm-Q8.gguf', { enumerable: true, get: content })
    hub.line.bytesPerSecond = 1_000_000
    await expect(download('acme/tiny/m-Q8.gguf')).rejects.toThrow('more of m-Q8.gguf than the 5 bytes')
    expect(readdirSync(join(cacheFolder, 'models--acme--tiny/blobs'))).toEqual([])
  })

  it('loses nothing when the program ends, nor to a busy server', async () => {
    const { hub, downloader, download, until } = await openHub()
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/tiny/m-Q4.gguf')
    done.catch(() => {})
    await until('downloading')
    await downloader.stop()
    await expect(done).rejects.toThrow('The program ends')
    Object.assign(hub.line, { bytesPerSecond: undefined, isBusy: true })
    await expect(download('acme/tiny/m-Q4.gguf')).rejects.toThrow('Try again in a while')
    const folder = await download('acme/tiny/m-Q4.gguf')
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
    expect(rangesOf(hub)[2]).toMatch(/^bytes=[1-9]/)
  })

  it('stays whole when its repository was spelled otherwise before, where the disk takes both for one', async () => {
    const { hub, downloader, download, until } = await openHub()
    hub.repositories['Acme/Tiny'] = hub.repositories['acme/tiny']!
    const { platform } = process
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
    mkdirSync(join(cacheFolder, 'models--acme--tiny'))
    symlinkSync('models--acme--tiny', join(cacheFolder, 'models--Acme--Tiny'))
    hub.line.bytesPerSecond = 5_000_000
    download('acme/tiny/m-Q4.gguf').catch(() => {})
    await until('downloading')
    await downloader.stop()
    delete hub.line.bytesPerSecond
    const folder = await download('Acme/Tiny/m-Q4.gguf')
    expect(readFileSync(join(folder, 'm-Q4.gguf')).equals(model)).toBe(true)
  })

  it('takes back what an earlier run of the program has brought, too', async () => {
    const { hub, downloader, download, progress } = await openHub()
    hub.repositories['acme/parts'] = { 'a.gguf': 'whole', 'b.gguf': model }
    hub.line.bytesPerSecond = 5_000_000
    const untilSecond = () => vi.waitFor(() => expect(progress.at(-1)).toMatchObject({ fileName: 'b.gguf', phase: 'downloading' }))
    const interrupted = download('acme/parts')
    interrupted.catch(() => {})
    await untilSecond()
    await downloader.stop()

    progress.length = 0
    const user = new AbortController()
    const cancelled = download('acme/parts', { signal: user.signal })
    cancelled.catch(() => {})
    await untilSecond()
    user.abort()
    await expect(cancelled).rejects.toThrow('Download was cancelled')
    expect(readdirSync(cacheFolder)).toEqual([])
  })

  it('that the end of the program has cut leaves nothing behind, though the hub is away or has other files by now', async () => {
    const reference = 'acme/tiny/m-Q4.gguf'
    async function beginAndEnd() {
      const { hub, downloader, download, until } = await openHub()
      hub.line.bytesPerSecond = 5_000_000
      download(reference, { projector: 'mmproj-q8.gguf' }).catch(() => {})
      await until('downloading')
      await downloader.stop()
      expect(readdirSync(join(cacheFolder, 'models--acme--tiny/blobs'))).toEqual([expect.stringContaining('.incomplete')])
    }
    await beginAndEnd()
    const { hub, downloader, download } = await openHub()
    overrideAddresses({ modelHub: 'http://127.0.0.1:9' })
    await downloader.discardInterrupted({ reference, cacheFolder, format: 'gguf' })
    expect(readdirSync(cacheFolder)).toEqual([])

    await beginAndEnd()
    hub.repositories['acme/tiny']!['m-Q4.gguf'] = 'four'
    overrideAddresses({ modelHub: hub.address })
    const folder = await download(reference)
    expect(readFileSync(join(folder, 'm-Q4.gguf'), 'utf8')).toBe('four')
    expect(readdirSync(join(cacheFolder, 'models--acme--tiny/blobs'))).toHaveLength(2)
  })

  it('takes it back also when it is cancelled before the hub has told the files', async () => {
    const { downloader, hub, download, until } = await openHub()
    hub.line.bytesPerSecond = 5_000_000
    download('acme/tiny/m-Q4.gguf').catch(() => {})
    await until('downloading')
    await downloader.stop()
    expect(readdirSync(cacheFolder)).toHaveLength(1)

    const user = new AbortController()
    const cancelled = download('acme/tiny/m-Q4.gguf', { signal: user.signal })
    user.abort()
    await expect(cancelled).rejects.toThrow('Download was cancelled')
    await vi.waitFor(() => expect(readdirSync(cacheFolder)).toEqual([]))
  })

  it('waits for a change of its repository, and lets none begin', async () => {
    const { downloader, download } = await openHub()
    const steps: string[] = []
    const change = downloader.changeRepository('acme/tiny', async () => {
      await vi.waitFor(() => expect(steps).toEqual(['asked']))
      steps.push('changed')
    })
    const done = download('acme/tiny/m-Q8.gguf').then(() => steps.push('downloaded'))
    await expect(downloader.changeRepository('Acme/tiny', async () => {})).rejects.toThrow('Download already in progress')
    steps.push('asked')
    await Promise.all([change, done])
    expect(steps).toEqual(['asked', 'changed', 'downloaded'])
  })

  it('is shared by who wants the same, and refuses other files of its repository meanwhile', async () => {
    const { hub, download } = await openHub()
    const [first, second] = [download('acme/tiny/m-Q4.gguf'), download('https://hub.example/acme/tiny/resolve/main/m-Q4.gguf')]
    await expect(download('acme/tiny/m-Q8.gguf')).rejects.toThrow('Download already in progress for acme/tiny')
    expect(await first).toBe(await second)
    expect(rangesOf(hub)).toHaveLength(1)
  })

  it.each([
    ['acme/gone', {}, 'was not found'],
    ['acme/tiny/none.gguf', {}, 'Model file none.gguf was not found in acme/tiny'],
    ['acme/tiny/mmproj-q8.gguf', {}, 'Model file mmproj-q8.gguf was not found in acme/tiny'],
    ['acme/tiny/m-Q4.gguf', { projector: 'mmproj-none.gguf' }, 'Projector mmproj-none.gguf was not found in acme/tiny'],
    ['acme/tiny/m-Q4.gguf', { projector: '../mmproj.gguf' }, 'Projector must be a repository-relative GGUF or GGML path'],
    ['../..', {}, 'is no name of a model'],
  ])('of %s fails and says why', async (reference, rest, message) => {
    await expect((await openHub()).download(reference, rest)).rejects.toThrow(message)
  })
})
