/*
 * Installs what is needed, then runs Vite and the program side by side; when either ends, the
 * other is stopped too.
 */
import { installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_THE_WINDOW } from './systemPackages.mjs'

ensureSystemPackages(FOR_THE_WINDOW)
await installPackages()
const port = process.env.PORT ?? '3000'
/**
 * Without --strictPort Vite could move to another port than the PORT that the program is told.
 */
const pages = run('vite', ['--port', port, '--strictPort'])
const program = run('node', ['--watch-path=main', '--watch-path=shared', '--watch-path=bridge', '--import=./scripts/buildBridge.ts', 'main/index.ts'], { env: { NODE_ENV: 'development', PORT: port } })
for (const child of [pages, program]) {
  child.on('exit', (code) => {
    pages.kill()
    program.kill()
    process.exitCode = code ?? 0
  })
}
