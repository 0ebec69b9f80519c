import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

const compareVersions = (a, b) => a.localeCompare(b, 'en', { numeric: true })

/** The program's own data lie there, too. */
function dataFolder() {
  if (process.platform === 'darwin')
    return join(homedir(), 'Library', 'Application Support')
  return process.platform === 'win32' ? process.env.APPDATA || join(homedir(), 'AppData', 'Roaming') : process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** The folders of the releases that the program has fetched and that are newer than itself, the newest first. */
export function findNewerReleases(root) {
  // A developer's copy, which its owner keeps up to date.
  if (existsSync(join(root, '.git')))
    return []
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const folder = join(dataFolder(), 'ZideZarezi', 'releases')
  try {
    return readdirSync(folder)
      .filter(name => /^\d+\.\d+\.\d+$/.test(name) && compareVersions(name, version) > 0)
      .sort(compareVersions)
      .reverse()
      .map(name => join(folder, name))
  }
  catch {
    return []
  }
}

/** A release leaves this folder at its first start. From then on, only it or a newer one can read the databases. */
export const hasRun = release => existsSync(join(release, 'dist', 'running'))
