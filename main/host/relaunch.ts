import { spawn } from 'node:child_process'
import { join, sep } from 'node:path'

// This script runs after the program has ended: it may only use what Node brings.
const WAIT_AND_START = `
const [pid, command, ...args] = process.argv.slice(1)
const isAlive = () => { try { process.kill(Number(pid), 0); return true } catch (error) { return error.code === 'EPERM' } }
// A drive that does not answer may hold it for long.
const latest = Date.now() + 30_000
const timer = setInterval(() => {
  if (isAlive() && Date.now() < latest) return
  clearInterval(timer)
  require('node:child_process').spawn(command, args, { detached: true, stdio: 'ignore' }).unref()
}, 50)`

/** The environment before the program put its own proxy and certificates into it, which the next start looks for anew. */
const launchedWith = { ...process.env }

/** A link that had started the program has done its work, and the second time it would fail. */
const ownArguments = () => process.argv.slice(1).filter(argument => !argument.startsWith('vorn:'))

const ownFolder = join(import.meta.dirname, '..', '..')

/** What starts another version of the program, in whose folder the same files lie at the same places. */
export function commandIn(folder = ownFolder, args = ownArguments()): string[] {
  return [process.execPath, ...process.execArgv, ...args].map(part => part.startsWith(ownFolder + sep) ? folder + part.slice(ownFolder.length) : part)
}

/** Starts a command as soon as this process has ended. */
export function relaunchAfterExit(command = commandIn()) {
  spawn(process.execPath, ['--input-type=commonjs', '-e', WAIT_AND_START, '--', String(process.pid), ...command], {
    env: launchedWith,
    detached: true,
    stdio: 'ignore',
  })
    .unref()
}
