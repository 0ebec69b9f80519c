import type { DesktopFlags } from '#shared/desktopApi.ts'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { readAddressOverrides } from '#shared/addresses.ts'
import packageJson from '../../package.json' with { type: 'json' }

export const applicationName = 'ZideZarezi'
export const applicationVersion = packageJson.version

export const isDev = process.env.NODE_ENV === 'development' || process.env.DEBUG === 'true'
export const isMac = process.platform === 'darwin'
export const isWin = process.platform === 'win32'
const isLinux = process.platform === 'linux'
const isMacSilicon = isMac && process.arch === 'arm64'

/** What the page may know of its machine. A program started without a mode is the finished one. */
export const desktopFlags: Omit<DesktopFlags, 'offersUpdates'> = {
  isMac,
  isWin,
  isLin: isLinux,
  isPackaged: (process.env.NODE_ENV ?? 'production') === 'production',
  isAppleSilicon: isMacSilicon,
  isWinArm64: isWin && process.arch === 'arm64',
  isLinuxArm64: isLinux && process.arch === 'arm64',
  addresses: readAddressOverrides(process.env),
}

/** The page comes from the development server instead of the built files. */
export const isServedByDevServer = process.env.NODE_ENV === 'development'
export const devServerPort = process.env.PORT || '3000'

/** Where the program's own files lie: `main`, `dist`, `binaries`. */
export const applicationFolder = join(import.meta.dirname, '..', '..')

interface Surroundings {
  env: Record<string, string | undefined>
  platform: string
  home: string
}

function resolveApplicationData({ env, platform, home }: Surroundings): string {
  if (platform === 'darwin')
    return join(home, 'Library', 'Application Support')
  if (platform === 'win32')
    return env.APPDATA || join(home, 'AppData', 'Roaming')
  return env.XDG_CONFIG_HOME || join(home, '.config')
}

/** Development instances on different ports keep all their data apart. */
function resolveShellIdentity(surroundings: Surroundings): { name: string, userDataPath: string } {
  const data = resolveApplicationData(surroundings)
  const { env } = surroundings
  if (env.NODE_ENV !== 'development')
    return { name: applicationName, userDataPath: join(data, applicationName) }
  if (!env.PORT || env.PORT === '3000')
    return { name: applicationName, userDataPath: join(data, `${applicationName}Dev`) }
  const name = `${applicationName}-dev-${env.PORT}`
  return { name, userDataPath: join(data, name) }
}

const shellIdentity = resolveShellIdentity({ env: process.env, platform: process.platform, home: homedir() })

/** The name in menus and in the system; differs from `applicationName` for development instances. */
export const shellName = shellIdentity.name
export const userDataPath = shellIdentity.userDataPath
export const logsFolder = isMac ? join(homedir(), 'Library', 'Logs', shellName) : join(userDataPath, 'logs')
