import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

// No test may see or touch the data of the person who runs it.
const home = mkdtempSync(join(tmpdir(), 'zidezarezi-test-'))
process.env.HOME = home
process.env.XDG_CONFIG_HOME = join(home, '.config')

afterAll(() => rmSync(home, { recursive: true, force: true }))
