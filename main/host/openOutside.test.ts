/*
 * Checks which commands open addresses and reveal paths. The cases for macOS and Windows only
 * compare command lines, while the last one lets openAddress run a fake xdg-open, which is found
 * first in PATH.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { macOpenCommand, openAddress, revealCommand } from './openOutside.ts'

afterEach(() => vi.unstubAllEnvs())

const chrome = '/Applications/Google Chrome.app'
/**
 * Browsers are compared by the name of their bundle, so the Chromium in a user's own folder below
 * still matches this one.
 */
const browsers = [`${chrome}/Contents/MacOS/Google Chrome`, '/Applications/Chromium.app/Contents/MacOS/Chromium']

it.each([
  ['an address for a browser that may show our window', 'https://a.example/', '/Users/a/Applications/Chromium.app', ['-n', '-a', '/Users/a/Applications/Chromium.app', '--args', 'https://a.example/']],
  ['an address for another browser', 'https://a.example/', '/Applications/Safari.app', ['https://a.example/']],
  ['an address for an unknown browser', 'https://a.example/', undefined, ['-n', '-a', chrome, '--args', 'https://a.example/']],
  ['a page on the disk', '/tmp/a b.html', chrome, ['-n', '-a', chrome, '--args', '/tmp/a b.html']],
  ['a mail without a mail program', 'mailto:a@b.example', undefined, ['mailto:a@b.example']],
])('macOS opens %s', (_, target, application, args) => {
  expect(macOpenCommand(target, application, browsers)).toEqual(['open', ...args])
})

it('quotes only the path for the file manager of Windows', () => {
  expect(revealCommand('win32', 'C:\\Users\\A B\\c.txt')).toEqual(['explorer', '/select,"C:\\Users\\A B\\c.txt"'])
})

it('opens a link apart from the terminal, where Ctrl+C would end its browser', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'opener-'))
  // The fifth field of the stat file is the process group. The script's name has no spaces, so
  // splitting at spaces finds the right field.
  await writeFile(join(folder, 'xdg-open'), `#!/bin/sh\nread -r _ _ _ _ group _ < /proc/$$/stat\necho "$$ $group" > '${folder}/ids'\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  await openAddress('https://a.example/')
  const [id, group] = (await readFile(join(folder, 'ids'), 'utf8')).trim().split(' ')
  // A process whose group bears its own id leads that group, so Ctrl+C in our terminal does not
  // reach it.
  expect(group).toBe(id)
  await rm(folder, { recursive: true })
})
