import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_THE_PROGRAM, FOR_THE_WINDOW } from './systemPackages.mjs'

// The runtime among the packages needs a library of the system, and some packages run it while they are installed.
ensureSystemPackages(process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? FOR_THE_WINDOW : FOR_THE_PROGRAM)
installPackages()
buildPages()

/** Runs the program, and again when it asks for that: so it stays in this terminal, and open pages find it again. */
function start(env = {}) {
  let restart
  const stdio = process.platform === 'win32' ? 'inherit' : ['inherit', 'inherit', 'inherit', 'ipc']
  run('node', ['main/index.ts', ...process.argv.slice(2)], { stdio, env })
    .on('message', message => restart = message)
    .on('exit', code => restart ? start({ ZIDEZAREZI_KEY: restart.key, ZIDEZAREZI_PORT: restart.port }) : process.exit(code ?? 0))
}

start()
