import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { findBrowser, findBrowsers, snapOf } from './browserLookup.ts'

const noSnap = () => undefined

describe('the browser that shows the window', () => {
  it.each([
    ['on the path', 'linux', { PATH: 'relative:/opt/bin:/usr/bin' }, ['/usr/bin/google-chrome', '/opt/bin/google-chrome'], '/opt/bin/google-chrome'],
    ['in a usual place', 'linux', { PATH: '/usr/bin' }, ['/opt/microsoft/msedge/msedge'], '/opt/microsoft/msedge/msedge'],
    ['in the user\'s applications', 'darwin', { HOME: '/Users/a' }, ['/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium'], '/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium'],
    ['in the program folder', 'win32', { ProgramFiles: 'C:\\Program Files' }, ['C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'], 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'],
    ['as the user chose', 'linux', { PATH: '/usr/bin', ZIDEZAREZI_BROWSER: '/my/browser' }, ['/usr/bin/chromium', '/my/browser'], '/my/browser'],
  ])('is found %s', (_, platform, env, installed, expected) => {
    expect(findBrowser(platform, env, path => installed.includes(path), noSnap)).toBe(expected)
  })

  it('is followed by the others, each once and snaps last', () => {
    const installed = ['/bin/chromium-browser', '/snap/bin/chromium', '/bin/google-chrome', '/bin/google-chrome-stable', '/opt/vivaldi/vivaldi']
    const readSnap = (path: string) => path.includes('chromium') ? 'chromium' : undefined
    expect(findBrowsers('linux', { PATH: '/bin' }, path => installed.includes(path), readSnap)).toEqual(['/bin/google-chrome', '/opt/vivaldi/vivaldi', '/bin/chromium-browser'])
  })

  it('is known as a snap by its link and by the script of the older package', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'browsers-'))
    const put = (name: string, text: string) => writeFile(join(folder, name), text, { mode: 0o755 })
    await put('snap', 'program')
    await put('chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
    await put('google-chrome', '#!/bin/sh\nexec /opt/google/chrome/chrome "$@"\n')
    await symlink(join(folder, 'snap'), join(folder, 'chromium'))
    expect(['chromium', 'chromium-browser', 'google-chrome'].map(name => snapOf(join(folder, name)))).toEqual(['chromium', 'chromium', undefined])
    await rm(folder, { recursive: true })
  })

  it.each([
    ['what to install', { PATH: '/usr/bin' }, /apt install chromium/],
    ['that the chosen one is missing', { PATH: '/usr/bin', ZIDEZAREZI_BROWSER: '/gone' }, /ZIDEZAREZI_BROWSER names "\/gone"/],
  ])('is asked for by saying %s', (_, env, message) => {
    expect(() => findBrowser('linux', env, path => path === '/usr/bin/chromium' && 'ZIDEZAREZI_BROWSER' in env)).toThrow(message)
  })
})
