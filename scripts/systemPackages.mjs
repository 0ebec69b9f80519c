import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Libraries and commands that the program or its tests need, with the Debian package that brings each. */
export const FOR_THE_PROGRAM = { 'libatomic.so.1': 'libatomic1' }
export const FOR_THE_WINDOW = { ...FOR_THE_PROGRAM, chromium: 'chromium' }
export const FOR_TESTS = { ...FOR_THE_WINDOW, 'chromium-headless-shell': 'chromium-headless-shell', 'Xvfb': 'xvfb', 'openbox': 'openbox', 'unzip': 'unzip', 'zip': 'zip', 'ps': 'procps' }

/** Any of these serves in place of Chromium. */
const OTHER_BROWSERS = ['google-chrome', 'google-chrome-stable', 'chromium-browser', 'microsoft-edge', 'brave-browser']

function isOnPath(command) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, command), constants.X_OK)
      return true
    }
    catch {
      return false
    }
  })
}

/** Without the system's list of libraries, every library counts as there. */
function hasLibrary(name) {
  const { stdout } = spawnSync('ldconfig', ['-p'], { encoding: 'utf8', env: { ...process.env, PATH: `${process.env.PATH}:/sbin:/usr/sbin` } })
  return !stdout || stdout.includes(name)
}

function isMissing(command) {
  if (command.includes('.so'))
    return !hasLibrary(command)
  if (command === 'chromium' && (process.env.ZIDEZAREZI_BROWSER || OTHER_BROWSERS.some(isOnPath)))
    return false
  return !isOnPath(command)
}

/** Installs what is missing where that is ours to do: as root on Debian and its relatives. Elsewhere it says what to install. */
export function ensureSystemPackages(commands) {
  if (process.platform !== 'linux')
    return
  const packages = Object.entries(commands).filter(([command]) => isMissing(command)).map(([, name]) => name)
  if (packages.length === 0)
    return
  if (!existsSync('/usr/bin/apt-get') || process.getuid?.() !== 0) {
    console.log(`Please install: ${packages.join(' ')} (on Debian and Ubuntu: sudo apt install ${packages.join(' ')})`)
    // Without this library, not even the packages can be installed.
    if (packages.includes('libatomic1'))
      process.exit(1)
    return
  }
  console.log(`Installing ${packages.join(', ')} …`)
  const apt = args => spawnSync('apt-get', args, { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }).status === 0
  if (!apt(['update', '-qq']) || !apt(['install', '-y', '-qq', '--no-install-recommends', ...packages]))
    console.log(`${packages.join(', ')} could not be installed`)
}
