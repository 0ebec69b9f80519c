/*
 * Tries the system helpers against real files, processes and a local HTTP server instead of mocks.
 * The tests share one temporary folder and one silent log, so each works under names of its own
 * there. The download tests lean on a server whose path selects how it misbehaves: it redirects,
 * breaks off, falls silent or sends too much. That server keeps state between requests, namely the
 * current version of the large file and the requests it has already cut, so the order of requests
 * within a test matters.
 */
import { execFileSync, spawn } from 'node:child_process'
import { hash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { gzipSync, zstdCompressSync } from 'node:zlib'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { createSecureStore } from '../secureStore.ts'
import { untar } from './archives.ts'
import { fullCommandFinder } from './commandPaths.ts'
import { createDownloads, throttleProgress } from './downloads.ts'
import { showInNativeFileManager } from './fileManager.ts'
import { normalizeNativeFilePath, stripPotentialFileLocationSuffix } from './nativePaths.ts'
import { cleanupGhostProcesses } from './processes.ts'
import { listGpus } from './systemInfo.ts'

/**
 * Made while the file loads, because the describe blocks below already write into it before their
 * first test runs.
 */
const folder = mkdtempSync(join(tmpdir(), 'system-'))
const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn(), debug: vi.fn() }

describe('commands by the user\'s paths', () => {
  // This folder bears the same name as the command uv, so a path that ends in the command's name
  // may still be a folder to look in, and the expected result is uv/uv. The file uvx.exe is the
  // opposite case: it exists and is taken as it stands.
  const uvFolder = join(folder, 'uv')
  mkdirSync(uvFolder)
  const program = join(folder, 'uvx.exe')
  writeFileSync(program, '')
  it.each([
    ['uvx', [{ command: 'uvx', path: '/opt/uv/bin' }], '/opt/uv/bin/uvx'],
    ['uvx', [{ command: 'uvx', path: '/opt/uv/bin/uvx' }], '/opt/uv/bin/uvx'],
    ['uvx', [{ command: 'uvx', path: program }], program],
    ['uvx', [], 'uvx'],
    ['uv', [{ command: 'uv', path: uvFolder }], join(uvFolder, 'uv')],
    ['npx', [{ command: 'npx', path: '/usr/local/bin/npx' }], '/usr/local/bin/node /usr/local/bin/npx'],
  ])('%s with %j', (command, paths, expected) => {
    expect(fullCommandFinder(command, paths, true)).toBe(expected)
  })
})

// A colon and number go only when what precedes them leaves a path with an extension. For
// "docs/plan.md:12:5" extname finds ".md:12:5", so the numbers are cut; "Makefile:12" has no dot,
// so 12 may belong to the name and stays.
it.each([
  ['docs/plan.md:12:5', 'docs/plan.md'],
  ['README.md#L10-L20', 'README.md'],
  ['notes.txt#l3c2', 'notes.txt'],
  ['Makefile:12', 'Makefile:12'],
])('takes the line reference from %s', (path, expected) => {
  expect(stripPotentialFileLocationSuffix(path, 'linux')).toBe(expected)
})

// The quotes go first, then the slash before the drive letter, and win32.normalize turns the
// slashes and resolves "a/..".
it('brings a Windows path into its own form', () => {
  expect(normalizeNativeFilePath('"/C:/My Docs/a/../b.md"', 'win32')).toBe('C:\\My Docs\\b.md')
})

// On macOS a bundle is a folder that would start as a program when opened, so it is revealed, also
// through a link or when the path leads to something missing inside it. Linux knows no bundles, so
// there the same folder is opened.
it.each([
  ['darwin', 'guide', 'reveal guide'],
  ['darwin', 'Report.app', 'reveal Report.app'],
  ['darwin', 'Report.app/gone', 'reveal Report.app'],
  ['darwin', 'docs', 'open docs'],
  ['linux', 'Report.app', 'open Report.app'],
] as const)('starts no program on %s when %s is to be shown', async (platform, name, expected) => {
  const shown = mkdtempSync(join(folder, 'shown-'))
  for (const name of ['Report.app', 'docs'])
    mkdirSync(join(shown, name))
  // A cloned repository may hold such links, too.
  symlinkSync('Report.app', join(shown, 'guide'))
  const told: string[] = []
  // Records what would be shown, relative to the folder of this case. Comparing the whole list at
  // the end also proves that no second call was made.
  const host = {
    revealPath: async (path: string) => void told.push(`reveal ${relative(shown, path)}`),
    async openPath(path: string) {
      told.push(`open ${relative(shown, path)}`)
      return ''
    },
  }
  expect(await showInNativeFileManager(join(shown, name), { host, log, platform })).toEqual({ success: true })
  expect(told).toEqual([expected])
})

it('ends what an earlier run has left in a folder, and nothing else', async () => {
  // Copies the program instead of linking it, because the cleanup goes by the path of the running
  // executable, and a link would lead back to /bin/sleep. The blank in its name checks that the
  // process list is read correctly with such names.
  const place = (name: string) => {
    const program = join(folder, name, 'vorn engine')
    mkdirSync(dirname(program))
    copyFileSync('/bin/sleep', program)
    chmodSync(program, 0o755)
    return program
  }
  /** The shell that starts the program ends at once, so that the program looks left behind by an earlier run. */
  const startAsOrphan = (program: string) => Number(execFileSync('/bin/sh', ['-c', '"$0" 60 >/dev/null 2>&1 & echo $!', program], { encoding: 'utf8' }))
  // Signal 0 delivers nothing and only tells whether the process can be reached.
  const isAlive = (pid: number) => {
    try {
      return process.kill(pid, 0)
    }
    catch {
      return false
    }
  }
  // The second folder's name begins with the first one's. Only the separator that the cleanup adds
  // to the folder keeps "engine of another" from matching "engine".
  const [program, othersProgram] = [place('engine'), place('engine of another')]
  const ghost = startAsOrphan(program)
  const stranger = startAsOrphan(othersProgram)
  // A direct child of this process, so the way up its parents reaches process.pid and the cleanup
  // spares it, although it runs the same program as the ghost.
  const own = spawn(program, ['60'])
  await once(own, 'spawn')
  expect(await cleanupGhostProcesses(dirname(program), log)).toBe(1)
  expect([ghost, stranger, own.pid!].map(isAlive)).toEqual([false, true, true])
  // The cleanup has rightly left these two alone, so the test ends them itself.
  process.kill(stranger)
  own.kill()
})

describe('archives', () => {
  const [packed, source] = [join(folder, 'packed.tar'), join(folder, 'source')]
  mkdirSync(source)
  // Random bytes hardly shrink, so even the packed archives stay well above 50,000 bytes and the
  // cut further down falls inside the content.
  writeFileSync(join(source, 'text'), randomBytes(100_000))
  execFileSync('tar', ['-cf', packed, '-C', source, 'text'])
  const bytes = readFileSync(packed)

  it.each([
    ['gzip', '.tar.gz', gzipSync(bytes)],
    ['zstd', '.tar.zst', zstdCompressSync(bytes)],
    ['nothing', '.tar', bytes],
  ])('packed with %s are unpacked', async (_, extension, content) => {
    const [archive, target] = [join(folder, `archive${extension}`), join(folder, `from${extension}`)]
    writeFileSync(archive, content)
    await untar(archive, target, log)
    expect(readFileSync(join(target, 'text'))).toEqual(readFileSync(join(source, 'text')))
    // Half an archive has to be reported as a failure and not pass for a complete one.
    writeFileSync(archive, content.subarray(0, 50_000))
    await expect(untar(archive, target, log)).rejects.toThrow('Failed to extract')
  })
})

it('lists the graphics processors that can run models', () => {
  // Of the two Intel entries the one with 128 of memory drops out and the one with 2048 stays. The
  // last entry has enough memory but no model to name it by. RTX comes before Arc in the result,
  // although it is listed after it.
  const gpus = listGpus([
    { vendor: 'Intel Corporation', model: 'UHD', vram: 128 },
    { vendor: 'Intel Corporation', model: 'Arc', vram: 2048 },
    { vendor: 'NVIDIA', model: 'RTX', vram: 8192 },
    { vendor: 'NVIDIA', vram: 8192 },
  ])
  expect(gpus.map(({ name }) => name)).toEqual(['RTX', 'Arc'])
})

describe('downloads', () => {
  let version = '"1"'
  const cuts = new Set<string>()
  const server = createServer((request, response) => {
    // Eight bytes in two halves. A first request gets "half" and is then left open, so that the
    // test can stop it. A continued one gets "REST" in capitals, and one whose version no longer
    // fits gets the whole file with a small "rest", so the saved text shows which answer was used.
    if (request.url === '/large') {
      const isContinued = request.headers.range === 'bytes=4-' && request.headers['if-range'] === version
      if (isContinued)
        return void response.writeHead(206, { 'Content-Length': 4 }).end('REST')
      return void response.writeHead(200, { 'Content-Length': 8, 'ETag': version }).write('half', () => request.headers.range ? response.end('rest') : response.flushHeaders())
    }
    if (request.url === '/silent')
      return
    // Sends three bytes for each request and then breaks off or just falls silent, by the word in
    // the path. For "complete" the ranges start at 0, 3 and 6 and bring "com", "ple" and "te"; the
    // last piece is no longer than three bytes, so that response ends properly.
    const often = /^\/(cut|silent)-often\//.exec(request.url!)
    if (often) {
      const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0)
      const rest = request.url!.slice(often[0].length + start)
      return void response.writeHead(start > 0 ? 206 : 200, { 'Content-Length': rest.length, 'ETag': '"1"' }).write(rest.slice(0, 3), () => rest.length > 3 ? often[1] === 'cut' && setTimeout(() => response.destroy(), 50) : response.end())
    }
    // The path after "/cut/" is what the first plain request delivers before the connection
    // breaks. Requests are remembered by range and path together, so a plain request and a resumed
    // one each have a first time of their own.
    if (request.url!.startsWith('/cut/')) {
      const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0)
      const isFirst = !cuts.has(`${request.headers.range} ${request.url}`)
      cuts.add(`${request.headers.range} ${request.url}`)
      // Breaks off the first attempt to resume a download.
      if (request.headers.range && isFirst)
        return void response.destroy()
      // The file has eight bytes, so a range from 8 on has nothing left to send and gets 416. That
      // happens when the part on disk is already whole.
      if (request.headers.range)
        return void (start < 8 ? response.writeHead(206, { 'Content-Length': 8 - start }).end('complete'.slice(start)) : response.writeHead(416).end())
      // A repeated plain request gets the right file, which is the way out when the part on disk
      // was damaged.
      if (!isFirst)
        return void response.writeHead(200, { 'Content-Length': 8 }).end('complete')
      // The length of 99 is more than what follows, so the client can tell that the transfer is
      // incomplete. The delay gives it time to store the bytes first.
      return void response.writeHead(200, { 'Content-Length': 99 }).write(request.url!.slice(5), () => setTimeout(() => response.destroy(), 300))
    }
    // Without the close listener the timer would go on after the client has left.
    if (request.url === '/endless') {
      const timer = setInterval(() => response.write('more'), 5)
      return void response.on('close', () => clearInterval(timer))
    }
    if (request.url === '/packed.tgz')
      return void response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync('text'))
    // The number in the path counts the redirects still to come: "/5" leads over "/4" down to
    // "/0", which answers "done". A negative number promises nine bytes and breaks off after four.
    const hops = Number(request.url!.slice(1))
    if (hops > 0)
      response.writeHead(302, { Location: `/${hops - 1}` }).end()
    else if (hops === 0)
      response.writeHead(200, { 'Content-Length': 4 }).end('done')
    else
      response.writeHead(200, { 'Content-Length': 9 }).write('half', () => response.destroy())
  }).listen(0, '127.0.0.1')
  afterAll(() => {
    // Closing the server alone would wait for connections that are still open, such as those it
    // never answers.
    server.closeAllConnections()
    server.close()
  })
  // The system picks the port, so the address is put together only when a test asks for it.
  const address = (path: string) => `http://127.0.0.1:${(server.address() as { port: number }).port}/${path}`
  const downloadFile = createDownloads({ log })

  it('follows five redirects and not a sixth', async () => {
    const target = join(folder, 'saved.txt')
    await downloadFile(address('5'), target)
    expect(readFileSync(target, 'utf8')).toBe('done')
    await expect(downloadFile(address('6'), target)).rejects.toThrow('Too many redirects')
  })

  it('leaves nothing of a transfer that breaks off', async () => {
    const target = join(folder, 'broken', 'file')
    await expect(downloadFile(address('-1'), target)).rejects.toThrow()
    expect(readdirSync(join(folder, 'broken'))).toEqual([])
  })

  it('listens to no server that sends more than the file has', async () => {
    // The second "more" makes eight bytes where six are expected, so the download must give up by
    // size; the digest would never be reached, as this response has no end.
    await expect(downloadFile(address('endless'), join(folder, 'endless', 'file'), { sha512: '0', size: 6, isResumable: true })).rejects.toThrow('damaged')
    expect(readdirSync(join(folder, 'endless'))).toEqual([])
  })

  it('saves an archive as it is, whatever the server calls it', async () => {
    const target = join(folder, 'packed.tgz')
    await downloadFile(address('packed.tgz'), target)
    // The header invites an HTTP client to unpack the body, yet the file on disk has to remain the
    // gzip bytes.
    expect(readFileSync(target)).toEqual(gzipSync('text'))
  })

  it.each([
    ['goes on where it was stopped', '"1"', 'halfREST'],
    ['begins anew when the file has changed meanwhile', '"2"', 'halfrest'],
  ])('%s', async (_, nextVersion, expected) => {
    const target = join(folder, 'resumed', nextVersion, 'file')
    const controller = new AbortController()
    version = '"1"'
    // The rejection is caught at once and turned into its name, so it is not unhandled while the
    // test waits for the part.
    const stopped = downloadFile(address('large'), target, { isResumable: true, signal: controller.signal }).catch((error: Error) => error.name)
    // Stopping earlier could leave no bytes to go on from, and both cases would then look alike.
    await vi.waitFor(() => expect(statSync(`${target}.part`).size).toBe(4))
    controller.abort()
    expect(await stopped).toBe('AbortError')
    version = nextVersion
    await downloadFile(address('large'), target, { isResumable: true })
    expect(readFileSync(target, 'utf8')).toBe(expected)
    expect(readdirSync(dirname(target))).toEqual(['file'])
  })

  it.each([
    ['after its first byte', 'c'],
    ['before its last byte', 'complet'],
    ['after its last byte', 'complete'],
    ['after damaged bytes', 'cxm'],
  ])('is whole by its digest when it was cut %s', async (_, begun) => {
    const target = join(folder, 'digest', begun, 'file')
    const options = { isResumable: true, sha256: hash('sha256', 'complete') }
    // The first call fails but keeps the part; the second has to complete it. For "cxm" the
    // resumed bytes would give "cxmplete", which fails the digest, so only a fresh start leads to
    // "complete".
    await expect(downloadFile(address(`cut/${begun}`), target, options)).rejects.toThrow()
    expect(readFileSync(`${target}.part`, 'utf8')).toBe(begun)
    await downloadFile(address(`cut/${begun}`), target, options)
    expect(readFileSync(target, 'utf8')).toBe('complete')
    expect(readdirSync(dirname(target))).toEqual(['file'])
  })

  it.each([undefined, hash('sha256', 'complete')])('goes on by itself while each try brings more (digest %s)', async (sha256) => {
    const target = join(folder, 'often', `${sha256}`)
    await downloadFile(address('cut-often/complete'), target, { sha256 })
    expect(readFileSync(target, 'utf8')).toBe('complete')
  })

  it('asks a server that falls silent for the rest, and says so when nothing comes', async () => {
    // Short limits keep the test quick: the silent server holds its connections open, so only
    // these timeouts end the wait.
    const downloadFile = createDownloads({ log, limits: { headersTimeout: 300, bodyTimeout: 300 } })
    const target = join(folder, 'silent')
    await downloadFile(address('silent-often/complete'), target)
    expect(readFileSync(target, 'utf8')).toBe('complete')
    await expect(downloadFile(address('silent'), target)).rejects.toThrow('sent nothing')
  })

  it('leaves nothing of a file with another digest', async () => {
    const target = join(folder, 'changed', 'file')
    // The server sends "done" whole, but its digest is not that of "other". Even a resumable
    // download keeps no part then, since no further bytes could mend it.
    await expect(downloadFile(address('0'), target, { isResumable: true, sha256: hash('sha256', 'other') })).rejects.toThrow('checksum')
    expect(readdirSync(dirname(target))).toEqual([])
  })

  it.skipIf(!existsSync('/dev/full'))('says when the disk is full', async () => {
    const target = join(folder, 'full', 'file')
    mkdirSync(dirname(target))
    // Writing to /dev/full fails as on a full disk, and the link sends the download's partial file
    // there.
    symlinkSync('/dev/full', `${target}.part`)
    await expect(downloadFile(address('0'), target, { isResumable: true })).rejects.toThrow('The disk is full')
  })

  it('reports each whole percent, and fractions only now and then', () => {
    // The clock is passed in, so the test decides when time passes. 10.7 is dropped as the same
    // whole percent as 10.2 at the same moment, NaN counts as 0, and 0.4 gets through only because
    // 300 ms have gone by.
    let time = 1000
    const reported: number[] = []
    const report = throttleProgress(percent => reported.push(percent), () => time)
    for (const percent of [10.2, 10.7, 11, Number.NaN])
      report(percent)
    time += 300
    report(0.4)
    expect(reported).toEqual([10.2, 11, 0, 0.4])
  })
})

describe('secrets file', () => {
  // The leading byte 0xFF is not valid UTF-8, so a store that treated the encrypted bytes as text
  // would damage them.
  const encryption = { encrypt: async (text: string) => Buffer.from(`\u00FF${text}`, 'latin1'), decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1').slice(1) }
  const open = (secretsFile: string) => createSecureStore({ secretsFile, encryption, log })

  it('keeps changes that are made at once, for its owner alone', async () => {
    const path = join(folder, 'new', 'secrets.json')
    const store = open(path)
    expect(await store.get('a')).toBeUndefined()
    // The changes start without waiting for one another, so a store that wrote each from its own
    // earlier reading would lose one. Fresh stores then read the file, not what the first holds in
    // memory.
    await Promise.all([store.set('a', 'one'), store.set('b', 'two'), store.del('none')])
    expect([await open(path).get('a'), await open(path).get('b')]).toEqual(['one', 'two'])
    expect(statSync(path).mode & 0o777).toBe(0o600)
    expect(readFileSync(path, 'utf8')).not.toContain('"one"')
  })

  it('never overwrites a damaged file', async () => {
    const path = join(folder, 'damaged.json')
    // Valid JSON but not an object, so the store must refuse it and leave the content as it was.
    writeFileSync(path, '["a"]')
    await expect(open(path).set('a', 'one')).rejects.toThrow('did not contain a string key-value object')
    expect(readFileSync(path, 'utf8')).toBe('["a"]')
    expect(existsSync(`${path}.tmp`)).toBe(false)
  })
})
