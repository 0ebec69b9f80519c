import type { FSWatcher } from 'node:fs'
import type { Server, Socket } from 'node:net'
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readlinkSync, rmSync, statSync, symlinkSync, watch } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** Socket paths are cut off beyond this on the stricter systems. */
const MAX_SOCKET_PATH = 100
const MAX_MESSAGE = 1_000_000
const ANSWER_TIMEOUT = 2000
/** Longer than another starter needs between finding a dead owner's socket and removing it. */
const RECOVERY_PAUSE = 60
/** Longer than an owner needs between making its socket and listening to it. */
const LISTENING_PAUSE = 30

interface InstanceLockOptions {
  userDataPath: string
  onSecondLaunch: (args: string[]) => void
}

/** What a running instance answers to a later start. */
interface Owner { id: string, greeting: string }

/** One running instance owns the data folder; later ones hand it their arguments. */
export function createInstanceLock({ userDataPath, onSecondLaunch }: InstanceLockOptions) {
  let path = lockAddress(userDataPath, process.platform)
  const id = crypto.randomUUID()
  const stopping = new AbortController()
  let server: Server | undefined

  /** Nothing when the folder is ours now, else the greeting of the instance that has it. */
  async function take(args: string[], greeting = ''): Promise<string | undefined> {
    if (server)
      return undefined
    const open = () => listen(path, socket => receive(socket, `${id}\n${greeting}`, onSecondLaunch))
    for (let attempt = 0; attempt < 5; attempt++) {
      const started = await open()
      if (started && (attempt === 0 || await stillOwns())) {
        server = started
        keepFile(open)
        return undefined
      }
      const found = identityOf(path)
      let owner = await handOver(path, args)
      if (!owner && found) {
        await wait(LISTENING_PAUSE)
        owner = await handOver(path, args)
      }
      if (owner)
        return owner.greeting
      // The owner was killed and left its socket behind. Another start may have put its own there meanwhile.
      if (found && identityOf(path) === found)
        rmSync(path, { force: true })
    }
    throw new Error(`The lock of the data folder can neither be taken nor asked: ${path}`)
  }

  /** Two starters may both have removed the dead socket; the later one's is the one that counts. */
  async function stillOwns(): Promise<boolean> {
    await wait(RECOVERY_PAUSE)
    // The loser leaves its server open: closing it would remove the winner's socket.
    return (await handOver(path, undefined))?.id === id
  }

  /** Makes the socket anew when a clean-up has removed it: the next start would use the same data. */
  function keepFile(open: () => Promise<Server | undefined>) {
    if (process.platform === 'win32')
      return
    let isOpening = false
    let watcher: FSWatcher | undefined
    async function reopen(_: string, name: string | null) {
      if (isOpening || ![path, dirname(path)].some(removed => basename(removed) === name))
        return
      isOpening = true
      // Tries again, since the socket's folder may be removed a moment after the socket.
      for (let attempt = 0; attempt < 3 && !stopping.signal.aborted && !existsSync(path); attempt++) {
        server?.close()
        server = await openAnew().catch(() => undefined) ?? server
        follow()
      }
      isOpening = false
    }
    async function openAnew() {
      path = lockAddress(userDataPath, process.platform)
      return open()
    }
    function follow() {
      watcher?.close()
      try {
        watcher = watch(dirname(path), { persistent: false, signal: stopping.signal }, reopen).on('error', () => {})
      }
      catch {
        // Systems watch only so many folders. The lock holds without it.
      }
    }
    follow()
  }

  return {
    take,
    stop() {
      stopping.abort()
      server?.close()
    },
  }
}

export function lockAddress(userDataPath: string, platform: string): string {
  const digest = createHash('sha256').update(userDataPath).digest('hex').slice(0, 24)
  if (platform === 'win32')
    return `\\\\.\\pipe\\zidezarezi-${digest}`
  const path = join(userDataPath, 'instance.sock')
  return Buffer.byteLength(path) <= MAX_SOCKET_PATH ? path : join(findShortFolder(userDataPath), `${digest}.sock`)
}

/** All users share the temporary folder. The name of ours there is random, and only the data folder tells it. */
function findShortFolder(userDataPath: string): string {
  const link = join(userDataPath, 'instance.folder')
  for (let attempt = 0; attempt < 5; attempt++) {
    try {
      symlinkSync(join(tmpdir(), `zidezarezi-${randomBytes(4).toString('hex')}`), link)
    }
    catch {
      // An earlier start has made the link.
    }
    const folder = readlinkSync(link)
    try {
      mkdirSync(folder, { mode: 0o700 })
    }
    catch {
      // The folder is there, or another user has read its name once and taken it.
    }
    const found = lstatSync(folder, { throwIfNoEntry: false })
    if (found?.isDirectory() && found.uid === process.getuid!() && (found.mode & 0o077) === 0)
      return folder
    rmSync(link)
  }
  throw new Error(`There is no place for the lock of the data folder in ${tmpdir()}`)
}

/** Tells a socket from a later one, which may get the same inode. Nothing for the pipes of Windows. */
function identityOf(path: string): string | undefined {
  const file = process.platform === 'win32' ? undefined : statSync(path, { bigint: true, throwIfNoEntry: false })
  return file && `${file.ino} ${file.ctimeNs}`
}

/** Nothing when the address is taken. */
function listen(address: string, onConnection: (socket: Socket) => void): Promise<Server | undefined> {
  const server = createServer(onConnection).unref()
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error))
    server.listen(address, () => resolve(server))
  })
}

function receive(socket: Socket, answer: string, onSecondLaunch: (args: string[]) => void) {
  let text = ''
  socket.setEncoding('utf8')
  socket.on('error', () => socket.destroy())
  socket.on('data', (part: string) => {
    text += part
    if (text.length > MAX_MESSAGE)
      return socket.destroy()
    if (!text.endsWith('\n'))
      return
    socket.end(answer)
    const args = readArguments(text)
    if (args)
      onSecondLaunch(args)
  })
}

function readArguments(text: string): string[] | undefined {
  try {
    const args: unknown = JSON.parse(text)
    return Array.isArray(args) && args.every(arg => typeof arg === 'string') ? args : undefined
  }
  catch {
    return undefined
  }
}

/** Both texts are empty when the owner is too busy to answer; nothing when there is no owner. */
function handOver(path: string, args: string[] | undefined): Promise<Owner | undefined> {
  return new Promise((resolve) => {
    let answer = ''
    const socket = createConnection(path)
    socket.setEncoding('utf8')
    socket.setTimeout(ANSWER_TIMEOUT, () => socket.destroy())
    socket.once('connect', () => {
      socket.write(`${JSON.stringify(args ?? null)}\n`)
      socket.on('data', part => answer += String(part))
      socket.once('close', () => {
        const [id = '', greeting = ''] = answer.split('\n')
        resolve({ id, greeting })
      })
    })
    socket.on('error', () => resolve(undefined))
  })
}
