/*
 * Picks the icon file once, when the module is loaded, from the platform, the mode and the `PORT`
 * variable.
 */
import { join } from 'node:path'
import { applicationFolder, isDev } from './identity.ts'

interface IconSurroundings {
  appPath: string
  resourcesPath: string
  isDevelopment: boolean
  platform: string
  port?: string
}

/** Development windows wear another colour, and yet another on a second port. */
function resolveMainWindowIconPath({ appPath, resourcesPath, isDevelopment, platform, port }: IconSurroundings): string | undefined {
  const extension = platform === 'win32' ? 'ico' : 'png'
  // No port and port 3000 both give cherry-red; `PORT=3001` on Windows gives `icon-green.ico`.
  if (isDevelopment)
    return join(appPath, 'binaries', `icon-${port && port !== '3000' ? 'green' : 'cherry-red'}.${extension}`)
  // Windows on macOS carry no icon of their own.
  return platform === 'darwin' ? undefined : join(resourcesPath, `icon.${extension}`)
}

export const windowIconPath = resolveMainWindowIconPath({
  appPath: applicationFolder,
  resourcesPath: join(applicationFolder, 'binaries'),
  isDevelopment: isDev,
  platform: process.platform,
  port: process.env.PORT,
})
