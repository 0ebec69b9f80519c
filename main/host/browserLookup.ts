import { accessSync, closeSync, constants, openSync, readSync, realpathSync, statSync } from 'node:fs'
import { basename, posix, win32 } from 'node:path'

type Environment = Record<string, string | undefined>

/** Each browser with the commands that start it and the place where its package puts it. */
const LINUX_BROWSERS = [
  { commands: ['chromium', 'chromium-browser'], place: '/snap/bin/chromium' },
  { commands: ['google-chrome', 'google-chrome-stable'], place: '/opt/google/chrome/chrome' },
  { commands: ['microsoft-edge', 'microsoft-edge-stable'], place: '/opt/microsoft/msedge/msedge' },
  { commands: ['brave-browser'], place: '/opt/brave.com/brave/brave' },
  { commands: ['vivaldi'], place: '/opt/vivaldi/vivaldi' },
]
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser', 'Vivaldi']
const WINDOWS_PLACES = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Vivaldi\\Application\\vivaldi.exe',
]

/** The installed browsers that can show the window, the best first; only the user's choice if there is one. */
export function findBrowsers(platform: string = process.platform, env: Environment = process.env, isProgram = isExecutableFile, readSnap = snapOf): string[] {
  const chosen = env.ZIDEZAREZI_BROWSER
  if (chosen) {
    if (isProgram(chosen))
      return [chosen]
    throw new Error(`ZIDEZAREZI_BROWSER names "${chosen}", which is not a program that can be run.`)
  }
  const found = browserPlaces(platform, env).map(places => places.find(isProgram)).filter(path => path !== undefined)
  if (found.length === 0) {
    const choice = platform === 'linux' ? 'Chromium (on Debian and Ubuntu: "apt install chromium")' : 'Chromium, Google Chrome or Microsoft Edge'
    throw new Error(`No browser was found to show the window: install ${choice}, or name one in ZIDEZAREZI_BROWSER.`)
  }
  // Snaps start slowly and see only a part of the user's files.
  return [...found.filter(path => !readSnap(path)), ...found.filter(readSnap)]
}

export const findBrowser = (...surroundings: Parameters<typeof findBrowsers>): string => findBrowsers(...surroundings)[0]!

/** The places where each browser may lie, the likeliest first. */
function browserPlaces(platform: string, env: Environment): string[][] {
  if (platform === 'darwin') {
    const folders = ['/Applications', ...env.HOME ? [`${env.HOME}/Applications`] : []]
    return MAC_APPLICATIONS.map(name => folders.map(folder => `${folder}/${name}.app/Contents/MacOS/${name}`))
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(folder => folder !== undefined)
    return WINDOWS_PLACES.map(place => folders.map(folder => win32.join(folder, place)))
  }
  const folders = (env.PATH ?? '').split(':').filter(posix.isAbsolute)
  return LINUX_BROWSERS.map(({ commands, place }) => [...commands.flatMap(command => folders.map(folder => posix.join(folder, command))), place])
}

/** The name of the snap that this command starts: by a link, or by a script that stands in for an older package. */
export function snapOf(path: string): string | undefined {
  if (process.platform !== 'linux')
    return undefined
  if (basename(realpathSync(path)) === 'snap')
    return basename(path)
  return /^#!.*\/snap\/bin\/([\w-]+)/s.exec(readStart(path))?.[1]
}

function readStart(path: string): string {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(4096)
    return start.toString('latin1', 0, readSync(file, start))
  }
  finally {
    closeSync(file)
  }
}

function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  }
  catch {
    return false
  }
}
