/*
 * Tests the whole way of an update: a release is packed and signed, served over HTTP, fetched by
 * the updater and then started by the real start script in a process of its own. Each test gets a
 * fresh temporary folder that holds the installed program 3.0.1, the server's files and the user's
 * data. Updater and start script meet only in the data folder, where the one puts releases and the
 * other looks for them. What the started programs print tells which version ran.
 */
import type { AddressInfo } from 'node:net'
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { Events } from '#shared/channels/channels.ts'
import { spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { appendFile, cp, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createAppUpdater } from '#main/shell/updates/appUpdater.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { packRelease } from './packRelease.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const asText = (key: typeof publicKey) => key.export({ format: 'der', type: 'spki' }).toString('base64')
const log = { debug() {}, info() {}, warn() {}, error() {} } as never

let folder: string
let server: ReturnType<typeof createServer>
const inFolder = (...path: string[]) => join(folder, ...path)

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'releases-'))
  server = createServer(async (request, response) => {
    const file = await readFile(inFolder('server', request.url!)).catch(() => undefined)
    response.writeHead(file ? 200 : 404).end(file)
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening')
  overrideAddresses({ assets: `http://127.0.0.1:${(server.address() as AddressInfo).port}` })
  // Prints the mode as well: expecting a bare "3.0.1" proves that the "development" set in start()
  // does not reach the program.
  await putProgram('program', '3.0.1', 'console.log("3.0.1", process.env.NODE_ENV ?? "")')
})
afterEach(async () => {
  overrideAddresses({})
  server.close()
  await rm(folder, { recursive: true })
})

async function put(path: string, content: string) {
  await mkdir(dirname(inFolder(path)), { recursive: true })
  await writeFile(inFolder(path), content)
}

/** Small, but with the real scripts; like a release it has nothing to install. */
async function putProgram(name: string, version: string, code: string) {
  await cp(import.meta.dirname, inFolder(name, 'scripts'), { recursive: true })
  await put(`${name}/package.json`, JSON.stringify({ version, type: 'module' }))
  await put(`${name}/main/index.ts`, code)
}

async function publish(version: string, code: string) {
  await putProgram(version, version, code)
  await packRelease({ folder: inFolder(version), output: inFolder('server'), privateKey: privateKey.export({ format: 'pem', type: 'pkcs8' }) as string })
}

function createUpdater(key: typeof publicKey, notifyToWindow: NotifyToWindow = () => {}) {
  return createAppUpdater({ version: '3.0.1', userDataPath: inFolder('data', 'ZideZarezi'), publicKey: asText(key), log, notifyToWindow })
}

/** Checks for an update, downloads it, and returns the events that the page gets. */
async function update(key = publicKey) {
  const heard: string[] = []
  const updater = createUpdater(key, (event, payload) => {
    // Cuts off "appUpdater:", which has 11 characters, and appends a message if there is one:
    // "appUpdater:onError" becomes "onError: The file is damaged …". Progress events are left out,
    // as their number would vary.
    if (event !== 'appUpdater:onDownloadProgress')
      heard.push([event.slice(11), (payload as Events['appUpdater:onError'] | undefined)?.message].filter(Boolean).join(': '))
  })
  await updater.check()
  await updater.download()
  return heard
}

/**
 * Runs the start script to its end and returns the lines it printed. The data folder comes from
 * the environment, so that the releases of the real user play no part.
 */
async function start() {
  const program = spawn(process.execPath, ['scripts/start.mjs'], {
    cwd: inFolder('program'),
    // Developers set a mode for their own programs.
    env: { ...process.env, NODE_ENV: 'development', HOME: folder, XDG_CONFIG_HOME: inFolder('data'), APPDATA: inFolder('data'), ZIDEZAREZI_HEADLESS: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  return (await text(program.stdout)).trim().split('\n').map(line => line.trim())
}

const releases = () => readdir(inFolder('data', 'ZideZarezi', 'releases')).catch(() => [])
/**
 * Making dist/running marks the release as one that has run, so the start script adds no hint on
 * how to delete it. The key is printed for the test of restarts.
 */
const start310 = 'import { mkdirSync } from "node:fs"; mkdirSync("dist/running", { recursive: true }); console.log("3.10.0", process.env.ZIDEZAREZI_KEY ?? "")'

it('tells that there is nothing new where the server has no release for this machine', async () => {
  expect(await update()).toEqual(['onUpdateNotAvailable'])
})

it('fetches a signed release, and the next start takes the newest', async () => {
  expect(await start()).toEqual(['3.0.1'])
  await publish('3.10.0', start310)
  // Compared as text, 3.9.0 would be the newest. As this folder has no scripts to start, choosing
  // it would show in the output.
  await put('data/ZideZarezi/releases/3.9.0/package.json', '{}')
  expect(await update()).toEqual(['onUpdateAvailable', 'onUpdateDownloaded'])
  expect(await releases()).toEqual(['3.10.0', '3.9.0'])
  expect(await start()).toEqual(['3.10.0'])

  // A .git entry makes the program a developer's copy, which ignores fetched releases.
  await put('program/.git/HEAD', '')
  expect(await start()).toEqual(['3.0.1'])
})

it.each([
  { what: 'an older one', version: '3.0.0', outcome: 'onUpdateNotAvailable' },
  { what: 'one that somebody else has signed', key: generateKeyPairSync('ed25519').publicKey, outcome: 'onError: The release is not signed by the makers of this program' },
  { what: 'one whose archive was changed', isChanged: true, outcome: 'onError: The file is damaged or has been changed: its checksum is another one' },
])('never installs $what', async ({ version = '3.10.0', key, isChanged, outcome }) => {
  await publish(version, start310)
  if (isChanged) {
    const archive = (await readdir(inFolder('server'), { recursive: true })).find(path => path.endsWith('.zst'))!
    await appendFile(inFolder('server', archive), 'x')
  }
  // Only the last event counts, since an update may be announced before it is refused. Cases
  // without a key fall back to the right one.
  expect((await update(key)).at(-1)).toBe(outcome)
  expect(await releases()).toEqual([])
})

it('tells the way back when a new one never starts', async () => {
  await publish('3.10.0', '')
  await update()
  // The empty program ends with code 0, which is no failure, so 3.0.1 does not step in. But it
  // left no dist/running and nothing answers a greeting, hence the hint.
  expect(await start()).toEqual([expect.stringContaining('If version 3.10.0 does not start, delete ')])
})

it.each(['process.exit(3)', 'process.kill(process.pid, "SIGSEGV")'])('starts the version before when a new one fails at its first start with %s, but not once it has run', async (code) => {
  await publish('3.10.0', code)
  await update()
  expect(await start()).toEqual(['Version 3.10.0 does not start here. The one before takes its place.', '3.0.1'])
  // The release stays on disk after its failure. Until dist/running exists in it, the updater
  // reports it as not started and offers no successor.
  expect(await update()).toEqual(['onError: Version 3.10.0 is installed, but did not start'])
  expect(await createUpdater(publicKey).findSuccessor()).toBeUndefined()
  // From here on the release counts as one that has run. The same crash then brings only the hint,
  // and 3.0.1 no longer takes its place.
  await put('data/ZideZarezi/releases/3.10.0/dist/running/1', '')
  expect(await start()).toEqual([expect.stringContaining('If version 3.10.0 does not start, delete ')])
  expect(await createUpdater(publicKey).findSuccessor()).toBe(inFolder('data', 'ZideZarezi', 'releases', '3.10.0'))
})

it('takes no end for a failure once the user has quit', async () => {
  // Sending false says that the user has quit. The kill waits for the callback, so the message is
  // out first, and the end by SIGKILL then counts as code 0.
  await publish('3.10.0', `${start310}; process.send(false, () => process.kill(process.pid, 'SIGKILL'))`)
  await update()
  expect(await start()).toEqual(['3.10.0'])
})

it('takes a release that has come meanwhile when the program restarts itself', async () => {
  await publish('3.10.0', start310)
  await update()
  const release = inFolder('data', 'ZideZarezi', 'releases', '3.10.0')
  // Hidden at first, the release is put back by the running 3.0.1, which then asks for a restart.
  // The start script looks for releases anew on each round, finds 3.10.0 and hands it the key.
  await rename(release, inFolder('later'))
  await put('program/main/index.ts', `
    import { renameSync } from 'node:fs'
    renameSync(${JSON.stringify(inFolder('later'))}, ${JSON.stringify(release)})
    process.send({ key: 'the same key', port: 1 }, () => process.exit())`)
  expect(await start()).toEqual(['3.10.0 the same key'])
})
