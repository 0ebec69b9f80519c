/*
 * Starts the tunnel program for a local port and waits until its output names a public address.
 * Output, start error, exit, abort and timer all settle the same promise; the first one counts and
 * later ones have no effect. On success the caller owns the running process and must end it with
 * `stop`. On failure the process is ended here before the error goes on.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import { spawn } from 'node:child_process'
import { endServerProcess } from '#main/shell/system/processGuard.ts'
import { serverEnvironment } from '#main/shell/system/serverEnvironment.ts'
import { findTunnelProgram } from './tunnelProgram.ts'

/**
 * Counts from the start of the program; finding or fetching it beforehand is not included.
 */
const ADDRESS_LIMIT_MS = 15_000

interface TunnelOptions {
  port: number
  /** Keeps the tunnel program. */
  folder: string
  guard: ProcessGuard
  log: DesktopLogger
  /**
   * Cancels only the opening. Once the address is known, an abort rejects a promise that is
   * already settled, and the tunnel runs on until `stop`.
   */
  signal: AbortSignal
  timeout?: number
}

export interface Tunnel {
  url: string
  /** Resolves when the tunnel's program ends, for whatever reason. */
  ended: Promise<void>
  stop: () => Promise<void>
}

/** Gives a port of this machine a public address. */
export async function openTunnel({ port, folder, guard, log, signal, timeout = ADDRESS_LIMIT_MS }: TunnelOptions): Promise<Tunnel> {
  log.info(`Starting tunneling service on port ${port}...`)
  const env = await serverEnvironment()
  const program = await findTunnelProgram({ folder, env, signal, log })
  // An installed or kept program is returned without a look at the signal. A signal that has
  // already aborted fires no further event either, so the listener below would miss it.
  signal.throwIfAborted()

  const child = spawn(program, ['tunnel', '--no-autoupdate', '--url', `http://127.0.0.1:${port}`], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  guard.watch(child)
  const stop = () => endServerProcess(child)
  const ended = new Promise<void>(resolve => child.once('exit', () => resolve()))

  log.info('Waiting for tunnel URL...')
  const address = Promise.withResolvers<string>()
  let output = ''
  // The address is accepted from either stream. The listeners stay after it is found, which keeps
  // the pipes drained so that the program does not block on a full one.
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (chunk: Buffer) => {
      output = (output + chunk).slice(-4000)
      const found = /https:\/\/[\w-]+\.trycloudflare\.com/.exec(output)
      if (found)
        address.resolve(found[0])
    })
  }
  child.once('error', address.reject)
  // Matters only while the address is awaited. A later exit shows in `ended`.
  child.once('exit', () => address.reject(new Error('Tunnel not started.')))
  signal.addEventListener('abort', () => address.reject(signal.reason), { once: true })
  const timer = setTimeout(
    () => address.reject(new Error('Timed out while waiting for the tunnel URL. Check your internet connection and try again.')),
    timeout,
  )
  try {
    const url = await address.promise
    log.info(`Tunnel is ready at \`${url}\``)
    return { url, ended, stop }
  }
  catch (error) {
    await stop()
    throw error
  }
  finally {
    clearTimeout(timer)
  }
}
