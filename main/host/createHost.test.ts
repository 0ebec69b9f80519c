/*
 * Runs the host against a temporary folder that serves as its data folder and, through PATH, as a
 * place for fake system commands. Hidden pages use a real browser, and links pass between two
 * hosts that share the folder as two launches would. Environment changes are undone and the folder
 * is deleted after each test.
 */
import type { WindowOptions } from './host.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { findBrowser } from './browserLookup.ts'
import { createHost } from './createHost.ts'

const log = { debug() {}, info() {}, warn() {}, error() {} }
let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'host-'))
  // Makes the host see no display, whatever the machine offers. A test that needs one lifts this
  // again.
  vi.stubEnv('ZIDEZAREZI_HEADLESS', '1')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  // A browser that is just ending may still write into the folder, which makes the deletion fail
  // at first.
  await rm(folder, { recursive: true, maxRetries: 5 })
})

const create = () => createHost({ name: 'Test', userDataPath: folder, uiOrigin: 'http://localhost:47100', uiPort: 1, log })

/** A command of the system that only notes its arguments. */
async function putCommand(name: string, exitCode = 0) {
  const notes = join(folder, `${name}.txt`)
  // Writes one argument per line, so an argument with spaces stays recognizable. Each call
  // overwrites the notes of the one before.
  await writeFile(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" > '${notes}'\nexit ${exitCode}\n`)
  await chmod(join(folder, name), 0o755)
  // The folder comes first in PATH, so that the fake wins over a real command of the same name.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  return () => readFile(notes, 'utf8')
}

describe('the host', () => {
  it('closes the data folder to other users, also one that is there already', async () => {
    // Opens the folder on purpose: the mode given to `mkdir` has no effect on a folder that
    // exists.
    await chmod(folder, 0o755)
    await create()
    expect((await stat(folder)).mode & 0o777).toBe(0o700)
  })

  it('names a display that does not answer', async () => {
    vi.stubEnv('ZIDEZAREZI_HEADLESS', '')
    vi.stubEnv('DISPLAY', ':4711')
    // The X server is asked only when Wayland is not in use, so a desktop's own value must not
    // show through.
    vi.stubEnv('WAYLAND_DISPLAY', '')
    await expect((await create()).openWindow({} as WindowOptions)).rejects.toThrow('The display ":4711" does not answer')
  })

  it('takes the next browser when one cannot be steered, and gives a snap the only folder where it may write', async () => {
    // Has to be looked up before PATH is replaced, or the real browser would not be found.
    const browser = findBrowser()
    const { PATH: path } = process.env
    const put = (name: string, command: string) => writeFile(join(folder, name), `#!/bin/sh\n${command}\n`, { mode: 0o755 })
    await put('google-chrome', 'exit 1')
    // With this folder alone in PATH, the failing script is the browser to be found there. It
    // still starts, because its first line names the shell by its full path.
    vi.stubEnv('PATH', folder)
    const host = await create()
    await expect(host.openHiddenPage({})).rejects.toThrow(`No browser could be steered (${join(folder, 'google-chrome')})`)

    await put('snap', `exec '${browser}' "$@"`)
    // Snaps are started through links to the one `snap` program. Here that program passes its
    // arguments on to the real browser.
    await symlink(join(folder, 'snap'), join(folder, 'chromium'))
    vi.stubEnv('HOME', join(folder, 'home'))
    vi.stubEnv('PATH', `${folder}${delimiter}${path}`)
    // The same host tries again: the failed start before must not have been remembered.
    const page = await host.openHiddenPage({})
    expect(await page.run('1 + 1')).toBe('2')
    await page.close()
    await host.stop()
    // The profile has to lie below the snap's own folder in HOME, in a folder named like the data
    // folder.
    expect(await readdir(join(folder, 'home', 'snap', 'chromium', 'common', basename(folder)))).toEqual(['browser-hidden'])
  })

  it('loads outside pages without a display, but opens no windows and dialogs', async () => {
    const host = await create()
    // The computer had another name when a power cut ended the browser.
    await mkdir(join(folder, 'browser-hidden'))
    // Chromium's lock is a link whose target joins computer name and process id, here
    // "another-name" and 1. A lock of another computer would normally keep the browser from
    // starting.
    await symlink('another-name-1', join(folder, 'browser-hidden', 'SingletonLock'))
    const server = createServer((_, response) => response.end('read me')).listen(0, '127.0.0.1')
    // The port is chosen by the system and known only once the server listens.
    await once(server, 'listening')
    const { port } = server.address() as { port: number }
    expect(host.hasDisplay).toBe(false)
    expect(await host.displays()).toEqual([])
    await expect(host.showOpenDialog({})).rejects.toThrow('no display')

    const page = await host.openHiddenPage({ userAgent: 'Reader/1' })
    await page.load(`http://127.0.0.1:${port}`)
    expect(await page.run('document.body.innerText + navigator.userAgent')).toBe('read meReader/1')
    await expect(page.load('file:///etc/passwd')).rejects.toThrow('Only web pages')
    await expect(page.show()).rejects.toThrow('no display')
    await page.close()
    await host.stop()
    server.close()
  })

  it('hands opened addresses of its scheme to the running instance, apart from other arguments', async () => {
    // The desktop entry is written below this folder, so the user's own registrations stay
    // untouched.
    vi.stubEnv('XDG_DATA_HOME', folder)
    const arguments_ = await putCommand('xdg-mime')
    const [first, second] = [await create(), await create()]
    const [onDeepLink, onSecondLaunch] = [vi.fn(), vi.fn()]
    first.onDeepLink(onDeepLink)
    first.onSecondLaunch(onSecondLaunch)
    expect(await first.registerDeepLinks('vorn')).toBe(true)
    expect(await arguments_()).toBe('default\nzidezarezi-vorn.desktop\nx-scheme-handler/vorn\n')
    expect(await readFile(join(folder, 'applications', 'zidezarezi-vorn.desktop'), 'utf8')).toContain(`Exec="${process.execPath}" `)

    // The first taker finds nobody running and gets nothing. Its greeting is what the second one
    // receives.
    expect(await first.takeInstanceLock('come in')).toBeUndefined()
    // The lock passes on what follows the first two arguments, here the link and the flag.
    vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'index.ts', 'vorn://callback?code=1', '--flag'])
    expect(await second.takeInstanceLock('')).toBe('come in')
    vi.restoreAllMocks()
    // The launch arrives over a connection, so this has to wait. The other listeners are called
    // before the link's, which is why the next line need not.
    await vi.waitFor(() => expect(onDeepLink.mock.calls).toEqual([['vorn://callback?code=1']]))
    expect(onSecondLaunch.mock.calls).toEqual([[['--flag']]])
    await first.stop()
  })

  it('opens addresses and paths with the system\'s programs, and says when there is none', async () => {
    const host = await create()
    const opened = await putCommand('xdg-open')
    // The `$(id)` must arrive as it is: no shell may evaluate a part of the address.
    await host.openAddress('https://example.invalid/a?b=1&c=$(id)')
    expect(await opened()).toBe('https://example.invalid/a?b=1&c=$(id)\n')
    await expect(host.openAddress('file:///etc/passwd')).rejects.toThrow('not an address')
    expect(await host.openPath(folder)).toBe('')
    expect(await host.openPath(join(folder, 'missing'))).toContain('no such file')
    // Replaces the fake with one that fails, and this exit code has to be reported as a missing
    // program.
    await putCommand('xdg-open', 3)
    expect(await host.openPath(folder)).toContain('no program')
  })

  it('starts the program again only after it has ended, without the link that it had opened and the proxy that it had found', async () => {
    const notes = join(folder, 'starts.txt')
    const program = join(folder, 'program.mjs')
    // The program notes its start, and the missing notes tell it that it is the first run. That
    // run asks for a restart but lives on for 400 ms, so a restart that came too early would stand
    // before "end". An inherited FOUND_PROXY would show in the second start line.
    await writeFile(program, `
      import { appendFileSync, existsSync } from 'node:fs'
      import { relaunchAfterExit } from ${JSON.stringify(join(import.meta.dirname, 'relaunch.ts'))}
      const isFirst = !existsSync(${JSON.stringify(notes)})
      appendFileSync(${JSON.stringify(notes)}, 'start ' + process.argv.slice(2) + (process.env.FOUND_PROXY ?? '') + '\\n')
      process.env.FOUND_PROXY = ' with the old proxy'
      if (isFirst) {
        relaunchAfterExit()
        setTimeout(() => appendFileSync(${JSON.stringify(notes)}, 'end\\n'), 400)
      }`)
    spawn(process.execPath, [program, 'a b', 'vorn://sso/callback'], { stdio: 'inherit' })
    await vi.waitFor(async () => expect(await readFile(notes, 'utf8')).toBe('start a b,vorn://sso/callback\nend\nstart a b\n'))
  })
})
