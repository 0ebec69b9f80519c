import { posix, win32 } from 'node:path'

const pathRules = (platform: NodeJS.Platform) => platform === 'win32' ? win32 : posix
const withoutOuterQuotes = (text: string) => text.trim().replace(/^['"]/, '').replace(/['"]$/, '')

/** For comparing: Windows and macOS take names that differ only in their case for one. */
export function comparablePath(path: string, platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32' || platform === 'darwin' ? path.toLowerCase() : path
}

/** A path as people and programs hand it over, in the system's own form. */
export function normalizeNativeFilePath(text: string, platform: NodeJS.Platform = process.platform): string {
  const path = withoutOuterQuotes(text)
  if (!path)
    return path
  return platform === 'win32' ? win32.normalize(path.replace(/^[\\/]+(?=[a-z]:[\\/])/i, '')) : posix.normalize(path)
}

/** Without a reference to a line, such as ":12:5" or "#L10-L20". */
export function stripPotentialFileLocationSuffix(text: string, platform: NodeJS.Platform = process.platform): string {
  const path = withoutOuterQuotes(text).replace(/#L\d+(?:C\d+)?(?:-L\d+(?:C\d+)?)?$/i, '')
  return pathRules(platform).extname(path) ? path.replace(/:\d+(?::\d+)?$/, '') : path
}
