import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

const only = process.argv.slice(2)
const files = readdirSync(import.meta.dirname).filter(name => name.endsWith('.bench.ts') && (only.length === 0 || only.some(word => name.includes(word))))

// Each in a process of its own, so that none measures what another has left behind.
const codes = files.map(file => spawnSync(process.execPath, [join(import.meta.dirname, 'measure.ts'), join(import.meta.dirname, file)], { stdio: 'inherit' }).status)
process.exit(codes.every(code => code === 0) ? 0 : 1)
