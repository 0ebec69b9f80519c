import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import { readdir, readFile, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import ignore from 'ignore'

const DEFAULT_LIMIT = 40_000
const LARGEST_LIMIT = 100_000

/** What git and the program keep for themselves would fill the list before the user's files come. */
const OWN_RULES = '.git\n/.vorn/worktrees/'

/** Files and folders below one, as far as the rules at its top leave them over. Links are not followed. */
export async function listWorkspaceFiles(workspacePath: string, maxFiles = DEFAULT_LIMIT): Promise<WorkspaceFileEntry[]> {
  const limit = Math.max(1, Math.min(maxFiles, LARGEST_LIMIT))
  if (!isAbsolute(workspacePath))
    throw new Error('Workspace path must be absolute')
  if (!(await stat(workspacePath)).isDirectory())
    throw new Error('Workspace path must be a directory')

  const rules = await Promise.all(['.gitignore', '.vornignore'].map(name => readFile(join(workspacePath, name), 'utf8').catch(() => '')))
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
      if (isDirectory)
        waiting.push({ path: fullPath, base: `${relativePath}/` })
    }
  }
  return found
}
