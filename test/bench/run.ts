import type { BenchRow } from './benchRow.ts'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createServer } from 'vite'

const only = process.argv.slice(2)
const files = readdirSync(import.meta.dirname).filter(name => name.endsWith('.bench.ts') && (only.length === 0 || only.some(word => name.includes(word))))

// Loads the page's modules as the page gets them.
const vite = await createServer({
  configFile: join(import.meta.dirname, '../../vite.config.ts'),
  configLoader: 'native',
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
  appType: 'custom',
  logLevel: 'error',
})
// The server works as in development, but what is measured is what people get.
process.env.NODE_ENV = 'production'

const format = (value: number) => value >= 100 ? value.toFixed(0) : value.toPrecision(3)

try {
  for (const file of files) {
    const { default: measure } = await vite.ssrLoadModule(join(import.meta.dirname, file)) as { default: () => Promise<BenchRow[]> }
    for (const { name, value, unit, limit } of await measure()) {
      const verdict = limit === undefined ? '' : `${value <= limit ? 'within' : 'OVER'} ${format(limit)} ${unit}`
      console.log(`${name.padEnd(64)}${format(value).padStart(8)} ${unit.padEnd(6)}${verdict}`)
    }
  }
}
finally {
  await vite.close()
}
process.exit()
