import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_THE_WINDOW } from './systemPackages.mjs'

installPackages()
if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  ensureSystemPackages(FOR_THE_WINDOW)
buildPages()
run('node', ['main/index.ts', ...process.argv.slice(2)]).on('exit', code => process.exit(code ?? 0))
