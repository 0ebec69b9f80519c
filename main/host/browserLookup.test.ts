import { describe, expect, it } from 'vitest'
import { findBrowser } from './browserLookup.ts'

describe('the browser that shows the window', () => {
  it.each([
    ['on the path', 'linux', { PATH: 'relative:/opt/bin:/usr/bin' }, ['/usr/bin/google-chrome', '/opt/bin/google-chrome'], '/opt/bin/google-chrome'],
    ['in a usual place', 'linux', { PATH: '/usr/bin' }, ['/opt/microsoft/msedge/msedge'], '/opt/microsoft/msedge/msedge'],
    ['in the user\'s applications', 'darwin', { HOME: '/Users/a' }, ['/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium'], '/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium'],
    ['in the program folder', 'win32', { ProgramFiles: 'C:\\Program Files' }, ['C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'], 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'],
    ['as the user chose', 'linux', { PATH: '/usr/bin', ZIDEZAREZI_BROWSER: '/my/browser' }, ['/usr/bin/chromium', '/my/browser'], '/my/browser'],
  ])('is found %s', (_, platform, env, installed, expected) => {
    expect(findBrowser(platform, env, path => installed.includes(path))).toBe(expected)
  })

  it.each([
    ['what to install', { PATH: '/usr/bin' }, /apt install chromium/],
    ['that the chosen one is missing', { PATH: '/usr/bin', ZIDEZAREZI_BROWSER: '/gone' }, /ZIDEZAREZI_BROWSER names "\/gone"/],
  ])('is asked for by saying %s', (_, env, message) => {
    expect(() => findBrowser('linux', env, path => path === '/usr/bin/chromium' && 'ZIDEZAREZI_BROWSER' in env)).toThrow(message)
  })
})
