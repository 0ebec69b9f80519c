/*
 * Starts a virtual X server and then a window manager on it, and returns once both can be used.
 * `DISPLAY` changes for the whole process until `stop` puts the old value back.
 */
import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { connectToXServer } from '#main/host/xServer.ts'

/** A screen of its own with a window manager, for tests of windows and keys. Sets DISPLAY. */
export async function startTestDisplay({ width = 1400, height = 1000 } = {}) {
  const before = process.env.DISPLAY
  // Xvfb picks a free display number itself and writes it to descriptor 3, the fourth entry of
  // `stdio`. An answer of "99" and a line break becomes ":99".
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', () => reject(new Error('These tests need the program Xvfb.')))
    server.stdio[3]!.once('data', resolve)
  })
  process.env.DISPLAY = `:${String(number).trim()}`
  const manager = spawn('openbox', ['--sm-disable'], { stdio: 'ignore' })
  await Promise.race([once(manager, 'error').then(() => Promise.reject(new Error('These tests need the program openbox.'))), windowManagerIsReady()])

  return {
    async stop() {
      await end(manager)
      await end(server)
      if (before === undefined)
        delete process.env.DISPLAY
      else
        process.env.DISPLAY = before
    },
  }
}

async function windowManagerIsReady() {
  const connection = (await connectToXServer())!
  // A window manager lists its abilities in this property of the root window, so an empty list
  // means it is not ready.
  while ((await connection.numbers(connection.root, '_NET_SUPPORTED')).length === 0)
    await wait(20)
  connection.client.close()
}

async function end(child: ChildProcess) {
  // A child that has already exited sends no second "exit", and waiting for one would hang.
  if (child.exitCode === null && child.kill())
    await once(child, 'exit')
}
