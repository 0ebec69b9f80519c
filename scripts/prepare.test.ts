import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createInstanceLock, lockAddress } from '#main/host/instanceLock.ts'
import { createRunningNote } from '#main/host/runningNote.ts'

let root: string
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'project-'))
  await cp(import.meta.dirname, join(root, 'scripts'), { recursive: true })
  await put('package.json', '{ "version": "1.0.0" }')
  await put('package-lock.json', 'new')
  await put('node_modules/.bin/vite', 'old')
  await put('node_modules/.bin/node', 'old')
  await put('node_modules/.installed', 'the digest of an older list')
})
afterEach(() => rm(root, { recursive: true }))

async function put(path: string, content: string) {
  await mkdir(dirname(join(root, path)), { recursive: true })
  await writeFile(join(root, path), content, { mode: 0o755 })
}
const read = (path: string) => readFile(join(root, path), 'utf8')

async function run(...args: string[]) {
  const env = { ...process.env, PATH: `${join(root, 'tools')}${delimiter}${process.env.PATH}`, ZIDEZAREZI_HEADLESS: '1' }
  const child = spawn(process.execPath, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'inherit'] })
  const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'exit')])
  return { output, code }
}
const call = (name: string) => run('--input-type=module', '-e', `import { ${name} } from "./scripts/prepare.mjs"; console.log(await ${name}())`)
const install = () => call('installPackages')

it('keeps the packages until the new ones are there', async () => {
  // A power cut may leave zeros in a file that was just written.
  await put('dist/installation', '\0'.repeat(5))
  await put('tools/npm', '#!/bin/sh\nmkdir node_modules\nexit 7\n')
  expect((await install()).code).toBe(7)
  expect(await read('node_modules/.bin/vite')).toBe('old')

  await put('tools/npm', '#!/bin/sh\nmkdir -p node_modules/.bin\necho new | tee node_modules/.bin/node > node_modules/.bin/vite\n')
  expect((await install()).code).toBe(0)
  expect(await read('node_modules/.bin/vite')).toBe('new\n')
  expect(await readdir(join(root, 'dist'))).toEqual([])
})

it('brings the packages back after an installation that was cut short', async () => {
  await put('tools/npm', '#!/bin/sh\nmkdir node_modules\nkill -9 $PPID\n')
  await install()
  expect(await readdir(join(root, 'node_modules'))).toEqual([])
  await put('tools/npm', '#!/bin/sh\nexit 1\n')
  await install()
  expect(await read('node_modules/.bin/vite')).toBe('old')

  // Ctrl+C ends npm at once, which would otherwise go on for a while.
  await put('tools/npm', '#!/bin/sh\ntrap "" INT\nmkdir node_modules\nkill -INT $PPID\nsleep 2\ntouch late\n')
  expect((await install()).code).toBe(1)
  expect(await read('node_modules/.bin/vite')).toBe('old')
  expect(await readdir(root)).not.toContain('late')
})

it('installs for one of two starts', async () => {
  await put('tools/npm', '#!/bin/sh\nmkdir -p node_modules/.bin\nsleep 2\necho new | tee node_modules/.bin/node > node_modules/.bin/vite\n')
  const [first, second] = (await Promise.all([install(), install()])).toSorted((a, b) => a.code - b.code)
  expect([first!.code, second]).toEqual([0, { output: 'Another start is installing the packages. Try again when it is done.\n', code: 1 }])
  expect(await read('node_modules/.bin/vite')).toBe('new\n')
})

it('builds the pages anew after a build that was cut short', async () => {
  const build = '#!/bin/sh\nmkdir -p dist/ui\ntouch dist/ui/index.html\n'
  await put('node_modules/.bin/vite', `${build}kill -9 $PPID\n`)
  await call('buildPages')
  expect((await call('hasPages')).output).toBe('false\n')
  await put('node_modules/.bin/vite', build)
  await call('buildPages')
  expect((await call('hasPages')).output).toBe('true\n')
})

it('takes the running program out of a folder that Windows could not move with it', async () => {
  const { createPackageFolder } = await import(join(import.meta.dirname, 'packageFolder.mjs'))
  const folder = createPackageFolder({ root, isWindows: true, runtime: join(root, 'node_modules', '.bin', 'node') })
  expect(folder.setAside()).toBe(true)
  expect(await read('dist/former-runtime/.bin/node')).toBe('old')
  expect(await readdir(join(root, 'dist', 'former-packages', '.bin'))).toEqual(['vite'])
  folder.settle()
  expect(await readdir(join(root, 'node_modules', '.bin'))).toEqual(['node', 'vite'])
})

it('updates nothing below a running program, but shows it', async () => {
  await put('tools/npm', '#!/bin/sh\nexit 1\n')
  const userDataPath = join(root, 'data')
  await mkdir(userDataPath)
  const onSecondLaunch = vi.fn()
  const lock = createInstanceLock({ userDataPath, onSecondLaunch })
  await lock.take([], 'http://localhost:1/?key=a')
  await createRunningNote(join(root, 'dist', 'running')).leave(lockAddress(userDataPath, process.platform))

  const { output, code } = await run('scripts/start.mjs')
  expect(output).toMatch(/^ZideZarezi is already running at http:\/\/localhost:1\/\?key=a\nThere is an update\./)
  expect(code).toBe(0)
  expect(onSecondLaunch).toHaveBeenCalledOnce()
  // Commands that do not start the program replace no packages under a running one, either.
  expect(await install()).toEqual({ output: expect.stringContaining('Close it and try again.'), code: 1 })

  // A killed program leaves its note behind, which must not stop anything.
  lock.stop()
  expect((await run('scripts/start.mjs')).output).toMatch(/^Installing packages/)
})
