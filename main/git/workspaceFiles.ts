import type { Ignore } from 'ignore'
import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import { lstat, readdir, readFile, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, sep } from 'node:path'
import ignore from 'ignore'
import { isTooDeep, withoutSlowRules } from '#main/shell/system/withoutSlowRules.ts'

const DEFAULT_LIMIT = 40_000
const LARGEST_LIMIT = 100_000

/** What the program keeps for itself would fill the list before the user's files come. */
const OWN_RULES = '/.vorn/'
const LARGEST_RULES = 1_000_000

/** The ignore rules of one folder. They know paths as seen from there: in a path from the top of the repository, that part begins at `start`. */
interface FolderRules { matcher: Ignore, start: number }

/** A link may lead to a device that never ends, and git follows none either. */
async function readRules(path: string): Promise<string> {
  const info = await lstat(path).catch(() => undefined)
  return info?.isFile() && info.size <= LARGEST_RULES ? withoutSlowRules(await readFile(path, 'utf8').catch(() => '')) : ''
}

const testPath = ({ matcher, start }: FolderRules, path: string) => matcher.test(path.slice(start))

/** The first rules that say anything of a path decide: the nearest come first. */
function isIgnored(path: string, rules: FolderRules[]): boolean {
  for (const folder of rules) {
    const { ignored, unignored } = testPath(folder, path)
    if (ignored || unignored)
      return ignored
  }
  return false
}

/** Rules that ignore a folder end there: they would ignore all that lies in it, also when nearer rules have let the folder in. */
const rulesWithin = (folder: string, rules: FolderRules[]) => rules.filter(above => !testPath(above, folder).ignored)

/** The way from the top of its repository to a folder, and the rules on it. Outside a repository, nothing above a folder counts. */
async function readWayDown(folder: string): Promise<{ base: string, rules: FolderRules[] }> {
  // Some disks on Windows cannot tell a real path.
  const folders = [await realpath(folder).catch(() => folder)]
  while (!await lstat(join(folders.at(-1)!, '.git')).catch(() => undefined)) {
    const above = dirname(folders.at(-1)!)
    if (above === folders.at(-1))
      return { base: '', rules: [] }
    folders.push(above)
  }
  const wayTo = (path: string) => relative(folders.at(-1)!, path).split(sep).filter(Boolean).map(name => `${name}/`).join('')
  const base = wayTo(folders[0]!)
  const rules = await Promise.all(
    folders.slice(1).map(async path => ({ matcher: ignore().add(await readRules(join(path, '.gitignore'))), start: wayTo(path).length })),
  )
  return { base, rules: rulesWithin(base, rules) }
}

/** The files and folders below a folder, without those that the ignore rules in it and above it name. Links are not followed. */
export async function listWorkspaceFiles(workspacePath: string, maxFiles = DEFAULT_LIMIT): Promise<WorkspaceFileEntry[]> {
  const limit = Math.max(1, Math.min(maxFiles, LARGEST_LIMIT))
  if (!isAbsolute(workspacePath))
    throw new Error('Workspace path must be absolute')
  if (!(await stat(workspacePath)).isDirectory())
    throw new Error('Workspace path must be a directory')

  const way = await readWayDown(workspacePath)
  const start = way.base.length
  const ownRules = await Promise.all(['.gitignore', '.vornignore'].map(name => readRules(join(workspacePath, name))))
  const found: WorkspaceFileEntry[] = []
  // Folder by folder from the top: the user's own files come before the depths of a package.
  const waiting = [{ path: workspacePath, base: way.base, rules: [{ matcher: ignore().add([...ownRules, OWN_RULES].join('\n')), start }, ...way.rules] }]
  for (const { path, base, rules } of waiting) {
    if (found.length >= limit)
      break
    const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
    if (path !== workspacePath && entries.some(({ name }) => name === '.gitignore'))
      rules.unshift({ matcher: ignore().add(await readRules(join(path, '.gitignore'))), start: base.length })
    for (const entry of entries) {
      if (found.length >= limit)
        break
      const isDirectory = entry.isDirectory()
      const place = base + entry.name
      const testedPath = isDirectory ? `${place}/` : place
      if (!(isDirectory || entry.isFile()) || entry.name === '.git' || isIgnored(testedPath, rules))
        continue
      const fullPath = join(path, entry.name)
      const relativePath = place.slice(start)
      found.push({ fileName: entry.name, fullPath, relativePath, ...(isDirectory && { isDirectory }) })
      if (isDirectory && !isTooDeep(place))
        waiting.push({ path: fullPath, base: testedPath, rules: rulesWithin(testedPath, rules) })
    }
  }
  return found
}
