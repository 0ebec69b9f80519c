import type { BenchRow } from './benchRow.ts'
import { readFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'

/** Runs one measurement and prints its rows. */
const [file = ''] = process.argv.slice(2)

/** Makes the page's modules as the page gets them. */
async function startModuleServer() {
  const { createServer } = await import('vite')
  return createServer({
    configFile: fileURLToPath(new URL('../../vite.config.ts', import.meta.url)),
    configLoader: 'native',
    server: { middlewareMode: true, hmr: false, ws: false, watch: null },
    appType: 'custom',
    logLevel: 'error',
  })
}

// Only measurements that import from `ui` need the module server; in others its garbage would be measured, too.
const modules = /^import \{.*'#ui\//m.test(readFileSync(file, 'utf8')) ? await startModuleServer() : undefined
// Libraries run in production mode, as they do for users, though the module server works as in development.
process.env.NODE_ENV = 'production'
const { default: measure } = await (modules?.ssrLoadModule(file) ?? import(pathToFileURL(file).href)) as { default: () => Promise<BenchRow[]> }

const format = (value: number) => value >= 100 ? value.toFixed(0) : value.toPrecision(3)
for (const { name, value, unit, limit } of await measure()) {
  const verdict = limit === undefined ? '' : `${value <= limit ? 'within' : 'OVER'} ${format(limit)} ${unit}`
  console.log(`${name.padEnd(64)}${format(value).padStart(8)} ${unit.padEnd(6)}${verdict}`)
}
process.exit()
