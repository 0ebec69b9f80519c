import { spawn } from 'node:child_process'

// Runs by itself, after us: it may only use what Node brings.
const WAIT_AND_START = `
const [pid, command, ...args] = process.argv.slice(1)
const isAlive = () => { try { process.kill(Number(pid), 0); return true } catch (error) { return error.code === 'EPERM' } }
const timer = setInterval(() => {
  if (isAlive()) return
  clearInterval(timer)
  require('node:child_process').spawn(command, args, { detached: true, stdio: 'ignore' }).unref()
}, 50)`

/** A link that had started the program has done its work, and the second time it would fail. */
const ownArguments = () => process.argv.slice(1).filter(argument => !argument.startsWith('vorn:'))

/** Starts the same program anew as soon as this process has ended. */
export function relaunchAfterExit(command = [process.execPath, ...process.execArgv, ...ownArguments()]) {
  spawn(process.execPath, ['--input-type=commonjs', '-e', WAIT_AND_START, '--', String(process.pid), ...command], { detached: true, stdio: 'ignore' }).unref()
}
