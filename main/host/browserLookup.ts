import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

type Environment = Record<string, string | undefined>

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'microsoft-edge-stable', 'brave-browser', 'vivaldi']
const LINUX_PLACES = ['/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/opt/brave.com/brave/brave', '/opt/vivaldi/vivaldi', '/snap/bin/chromium']
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser', 'Vivaldi']
const WINDOWS_PLACES = ['Google\\Chrome\\Application\\chrome.exe', 'Chromium\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe', 'BraveSoftware\\Brave-Browser\\Application\\brave.exe', 'Vivaldi\\Application\\vivaldi.exe']

export class NoBrowserError extends Error {
  override name = 'NoBrowserError'
}

export function findBrowser(platform: string = process.platform, env: Environment = process.env, isProgram = isExecutableFile): string {
  const chosen = env.ZIDEZAREZI_BROWSER
  if (chosen) {
    if (isProgram(chosen))
      return chosen
    throw new NoBrowserError(`ZIDEZAREZI_BROWSER names "${chosen}", which is not a program that can be run.`)
  }
  const found = browserPlaces(platform, env).find(isProgram)
  if (!found)
    throw new NoBrowserError(`No browser was found to show the window: install Chromium${platform === 'linux' ? ' (on Debian and Ubuntu: "apt install chromium")' : ', Google Chrome or Microsoft Edge'}, or name one in ZIDEZAREZI_BROWSER.`)
  return found
}

/** Every place where a browser may lie, the likeliest first. */
export function browserPlaces(platform: string, env: Environment): string[] {
  if (platform === 'darwin') {
    return ['/Applications', ...env.HOME ? [`${env.HOME}/Applications`] : []]
      .flatMap(folder => MAC_APPLICATIONS.map(name => `${folder}/${name}.app/Contents/MacOS/${name}`))
  }
  if (platform === 'win32') {
    return [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA]
      .filter(folder => folder !== undefined)
      .flatMap(folder => WINDOWS_PLACES.map(place => win32.join(folder, place)))
  }
  const folders = (env.PATH ?? '').split(':').filter(posix.isAbsolute)
  return [...COMMANDS.flatMap(command => folders.map(folder => posix.join(folder, command))), ...LINUX_PLACES]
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
