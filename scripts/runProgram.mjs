import { buildPages, codeCache, ENDED_BY_USER, FINISHED, hasPackages, hasPages, installPackages, root, run } from './prepare.mjs'
import { greetRunningProgram } from './runningProgram.mjs'
import { ensureSystemPackages, FOR_THE_PROGRAM, FOR_THE_WINDOW } from './systemPackages.mjs'

const hasDisplay = process.env.ZIDEZAREZI_HEADLESS !== '1' && (process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY))

async function prepare() {
  // A program that is open would lose the packages and pages that it has yet to load.
  const isCurrent = hasPackages() && hasPages()
  const greeting = isCurrent ? undefined : await greetRunningProgram(root)
  if (greeting !== undefined) {
    console.log(`ZideZarezi is already running${hasDisplay || !greeting ? '' : ` at ${greeting}`}`)
    console.log('There is an update. To install it, close the program and start it again.')
    process.exit()
  }

  // The runtime among the packages needs a library of the system, and some packages run it while they are installed.
  ensureSystemPackages(hasDisplay ? FOR_THE_WINDOW : FOR_THE_PROGRAM)
  await installPackages()
  if (!isCurrent)
    buildPages()
}

/**
 * Runs the program of this folder until it ends. Older versions call this, too: what they pass and get has to stay.
 * `restart` says how the program wants to be started again.
 */
export async function runProgram(restarted) {
  await prepare()
  const env = { ...FINISHED, NODE_COMPILE_CACHE: codeCache, ...restarted && { ZIDEZAREZI_KEY: restarted.key, ZIDEZAREZI_PORT: restarted.port } }
  // A link that was opened by the first start is not opened again.
  const given = process.argv.slice(2).filter(argument => !restarted || !argument.startsWith('vorn:'))
  return new Promise((resolve) => {
    // The program's last message: how to start it again, or `false` once the user has quit. Nothing counts as a failure then, and a silent drive may hold the process for long.
    let restart
    const hasQuit = () => restart !== undefined
    run('node', ['main/index.ts', ...given], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'], env })
      .on('message', message => restart = message)
      .on('disconnect', () => hasQuit() && resolve({ code: 0, restart }))
      .on('exit', (code, signal) => resolve({ code: hasQuit() || ENDED_BY_USER.includes(signal) ? 0 : code ?? 1, restart }))
  })
}
