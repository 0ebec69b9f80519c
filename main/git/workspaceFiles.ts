import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import { lstat, readdir, readFile, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import ignore from 'ignore'
import { isTooDeep, withoutSlowRules } from '../shell/system/withoutSlowRules.ts'

const DEFAULT_LIMIT = 40_000
const LARGEST_LIMIT = 100_000

/** What git and the program keep for themselves would fill the list before the user's files come. */
const OWN_RULES = '.git\n/.vorn/'
const LARGEST_RULES = 1_000_000

/** A link may lead to a device that never ends, and git follows none either. */
async function readRules(path: string): Promise<string> {
  const info = await lstat(path).catch(() => undefined)
  return info?.isFile() && info.size <= LARGEST_RULES ? withoutSlowRules(await readFile(path, 'utf8').catch(() => '')) : ''
}

/** The files and folders below a folder, without those that the ignore rules at its top name. Links are not followed. */
export async function listWorkspaceFiles(workspacePath: string, maxFiles = DEFAULT_LIMIT): Promise<WorkspaceFileEntry[]> {
  const limit = Math.max(1, Math.min(maxFiles, LARGEST_LIMIT))
  if (!isAbsolute(workspacePath))
    throw new Error('Workspace path must be absolute')
  if (!(await stat(workspacePath)).isDirectory())
    throw new Error('Workspace path must be a directory')

  const rules = await Promise.all(['.gitignore', '.vornignore'].map(name => readRules(join(workspacePath, name))))
  const matcher = ignore().add([...rules, OWN_RULES].join('\n'))
  const found: WorkspaceFileEntry[] = []
  const waiting = [{ path: workspacePath, base: '' }]
  while (waiting.length > 0 && found.length < limit) {
    const { path, base } = waiting.pop()!
    for (const entry of await readdir(path, { withFileTypes: true }).catch(() => [])) {
      if (found.length >= limit)
        break
      const isDirectory = entry.isDirectory()
      const relativePath = base + entry.name
      if (!(isDirectory || entry.isFile()) || matcher.ignores(isDirectory ? `${relativePath}/` : relativePath))
        continue
      const fullPath = join(path, entry.name)
      found.push({ fileName: entry.name, fullPath, relativePath, ...(isDirectory && { isDirectory }) })
      if (isDirectory && !isTooDeep(relativePath))
        waiting.push({ path: fullPath, base: `${relativePath}/` })
    }
  }
  return found
}
