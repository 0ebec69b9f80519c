import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, vi } from 'vitest'

// No test may see or touch the data of the person who runs it.
const home = mkdtempSync(join(tmpdir(), 'zidezarezi-test-'))
// Each system has names of its own for these folders.
Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: join(home, '.config'), USERPROFILE: home, APPDATA: join(home, 'AppData') })
// Stand-ins for programs start hundreds of times, and would be compiled anew each time.
process.env.NODE_COMPILE_CACHE = join(import.meta.dirname, '..', 'node_modules', '.cache', 'node')

afterAll(() => rmSync(home, { recursive: true, force: true }))

/** Waiting ends with what one waits for; a busy machine may take long. */
const { waitFor, waitUntil } = vi
const patient = <T extends { timeout?: number }>(options?: number | T) => typeof options === 'number' ? options : { timeout: 20_000, ...options }
Object.assign(vi, {
  waitFor: ((callback, options) => waitFor(callback, patient(options))) as typeof waitFor,
  waitUntil: ((callback, options) => waitUntil(callback, patient(options))) as typeof waitUntil,
})
