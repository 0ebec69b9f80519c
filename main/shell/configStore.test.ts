/*
 * Exercises the settings store on real files, with a new temporary folder for each test. Opening a
 * second store on the same path stands for the next start of the program, since each store reads
 * the file once and then answers from memory.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { createConfigStore } from './configStore.ts'

let folder: string
let path: string
const log = { warn: vi.fn() }

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zidezarezi-config-'))
  path = join(folder, 'Gifnoc.nosj')
  log.warn.mockClear()
})

function reopen() {
  return createConfigStore({ path, log })
}

it('keeps properties that were written through dotted keys, also for the next process', () => {
  const store = reopen()
  store.set('llamacppService', { host: 'localhost' })
  store.set('llamacppService.modelsPath', '/models')
  // An undefined value leaves the name in memory although JSON omits it; the `delete` that follows
  // must cope with that.
  store.set('llamacppService.host', undefined)
  store.delete('llamacppService.host')
  expect(reopen().get('llamacppService')).toEqual({ modelsPath: '/models' })
  expect(reopen().get('llamacppService.variant.name', 'cpu')).toBe('cpu')
  store.clear()
  expect(reopen().get('llamacppService')).toBeUndefined()
})

it('is not changed by what a reader does with its answer', () => {
  const store = reopen()
  store.set('remoteConnector', { token: 'a' })
  // The reader changes its own copy, so the stored token stays `a`.
  store.get('remoteConnector', { token: '' }).token = 'b'
  expect(store.get('remoteConnector.token')).toBe('a')
})

it.each([['half a file', '{"windowAlwaysOnTop": tr'], ['no record', '[1]']])('starts empty and keeps a damaged file aside: %s', (_, damaged) => {
  writeFileSync(path, damaged)
  const store = reopen()
  expect(store.get('windowAlwaysOnTop', false)).toBe(false)
  store.set('windowAlwaysOnTop', true)
  const copy = readdirSync(folder).find(name => name.includes('damaged'))!
  expect(readFileSync(join(folder, copy), 'utf8')).toBe(damaged)
  // Reading and then writing report the damage once, because the empty settings are kept after the
  // first read.
  expect(log.warn).toHaveBeenCalledOnce()
})

it('takes a value of the wrong kind for a missing one', () => {
  writeFileSync(path, '{"globalToggleShortcut": 42, "mcp": null}')
  const store = reopen()
  // A number is no string and null is no record, so both give the fallback; `mcp.port` ends at the
  // null and gives 1. Without a fallback the 42 comes back as it is.
  expect([store.get('globalToggleShortcut', ''), store.get('mcp', {}), store.get('mcp.port', 1)]).toEqual(['', {}, 1])
  expect(store.get('globalToggleShortcut')).toBe(42)
})
