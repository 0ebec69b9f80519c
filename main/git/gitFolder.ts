import { realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep } from 'node:path'
import { createGitError, runGit } from './runGit.ts'

export const NO_REPOSITORY = 'Selected folder is not a Git repository.'

/** A folder in the working tree of a repository. */
export interface GitFolder {
  workspacePath: string
  /** The top of its working tree. */
  gitRoot: string
  /** What all working trees of the repository share. */
  commonGitFolder: string
  /** The top of the main working tree. */
  gitCommonRoot: string
  /** From the top to the folder, with slashes; empty at the top. */
  workspaceRelativeRoot: string
  /** Keeps commands to the folder. */
  pathspec: string
}

const notInWorkingTree = (path: string) => `${path} is not in the working tree of its repository`

/** Nothing for a folder outside any repository. */
export async function findGitFolder(workspacePath: string): Promise<GitFolder | undefined> {
  if (!isAbsolute(workspacePath))
    throw new Error('workspacePath must be absolute')
  const info = await stat(workspacePath).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new Error(`The folder ${workspacePath} does not exist`) : error
  })
  if (!info.isDirectory())
    throw new Error('workspacePath must be a directory')

  const answer = await runGit(workspacePath, ['rev-parse', '--show-cdup', '--git-common-dir'], { accepts: 'any' })
  if (answer.exitCode !== 0) {
    if (/not a git repository/i.test(answer.stderr))
      return undefined
    if (/cannot use bare repository/i.test(answer.stderr))
      throw new Error(notInWorkingTree(workspacePath))
    throw createGitError('failed to resolve git root', answer)
  }
  // The way up, such as "../../", holds no names: the first line break ends it.
  const [, wayUp, common] = answer.stdout.match(/^([./]*)\r?\n([\s\S]+?)\r?\n$/) ?? []
  if (wayUp === undefined || !common)
    throw new Error(notInWorkingTree(workspacePath))
  // A link may lead to the folder.
  const realFolder = await realpath(workspacePath)
  const gitRoot = resolve(realFolder, wayUp)
  const commonGitFolder = resolve(realFolder, common)
  const workspaceRelativeRoot = relative(gitRoot, realFolder).split(sep).join('/')
  return {
    workspacePath,
    gitRoot,
    commonGitFolder,
    gitCommonRoot: basename(commonGitFolder) === '.git' ? dirname(commonGitFolder) : gitRoot,
    workspaceRelativeRoot,
    pathspec: workspaceRelativeRoot || '.',
  }
}

export async function openGitFolder(workspacePath: string): Promise<GitFolder> {
  const folder = await findGitFolder(workspacePath)
  if (!folder)
    throw new Error(NO_REPOSITORY)
  return folder
}

type Scope = Pick<GitFolder, 'workspaceRelativeRoot'>

export function isInWorkspace(repoPath: string, { workspaceRelativeRoot: root }: Scope): boolean {
  return !root || repoPath === root || repoPath.startsWith(`${root}/`)
}

export function pathInWorkspace(repoPath: string, { workspaceRelativeRoot: root }: Scope): string {
  return root && repoPath.startsWith(`${root}/`) ? repoPath.slice(root.length + 1) : repoPath
}

/** A file that a request names, which must lie in the workspace folder. Blanks at its ends belong to its name. */
export function checkRepoPath(given: string, scope: Scope): string {
  if (!given?.trim())
    throw new Error('repoPath is required')
  const path = posix.normalize(process.platform === 'win32' ? given.replaceAll('\\', '/') : given)
  if (path === '.' || path === '..' || path.startsWith('../') || isAbsolute(path))
    throw new Error('repoPath must be relative to repository root')
  if (!isInWorkspace(path, scope))
    throw new Error('repoPath is outside the selected workspace scope')
  return path
}

export const placeOnDisk = (gitRoot: string, repoPath: string): string => join(gitRoot, ...repoPath.split('/'))
