import type { WorkspaceGitDiffSide, WorkspaceGitFileDiff } from '#shared/git/workspaceGit.ts'
import { lstat, readFile, readlink } from 'node:fs/promises'
import { checkRepoPath, findGitFolder, NO_REPOSITORY, pathInWorkspace, placeOnDisk } from './gitFolder.ts'
import { runGit } from './runGit.ts'
import { readChanges } from './workspaceStatus.ts'

/** Whatever the user has set: patches are cut from such a diff, and line numbers of the shown one are counted in it. */
const DIFF = ['-c', 'core.quotePath=false', '-c', 'diff.suppressBlankEmpty=false', 'diff', '--no-color', '--no-ext-diff', '--no-textconv', '--no-renames', '--submodule=short', '--unified=3', '--inter-hunk-context=0', '--src-prefix=a/', '--dst-prefix=b/']

/** What is staged of a file, or what is not. */
export async function readDiff(gitRoot: string, repoPath: string, isStaged: boolean, encoding?: 'latin1'): Promise<string> {
  return (await runGit(gitRoot, [...DIFF, ...isStaged ? ['--cached'] : [], '--', repoPath], { encoding })).stdout
}

export async function getFileDiff(workspacePath: string, givenPath: string): Promise<WorkspaceGitFileDiff> {
  const folder = await findGitFolder(workspacePath)
  if (!folder)
    return { isGitRepository: false, workspacePath, gitRoot: null, repoPath: givenPath, path: givenPath, staged: {}, unstaged: {}, message: NO_REPOSITORY }

  const { gitRoot } = folder
  const repoPath = checkRepoPath(givenPath, folder)
  const [{ files: [status] }, stagedDiff, unstagedDiff] = await Promise.all([readChanges(folder, repoPath), readDiff(gitRoot, repoPath, true), readDiff(gitRoot, repoPath, false)])

  // A version that does not exist is empty.
  const readVersion = async (name: string) => (await runGit(gitRoot, ['cat-file', 'blob', `${name}:${repoPath}`], { accepts: 'any' })).stdout
  async function describe(diff: string, oldText: Promise<string>, newText: Promise<string>): Promise<WorkspaceGitDiffSide> {
    return { ...(diff && { diff }), oldText: await oldText, newText: await newText }
  }
  const path = placeOnDisk(gitRoot, repoPath)
  return {
    isGitRepository: true,
    workspacePath,
    gitRoot,
    repoPath,
    path: status?.path ?? pathInWorkspace(repoPath, folder),
    ...(status && { status }),
    staged: stagedDiff ? await describe(stagedDiff, readVersion('HEAD'), readVersion(':0')) : {},
    unstaged: unstagedDiff || status?.isUntracked ? await describe(unstagedDiff, unstagedDiff ? readVersion(':0') : Promise.resolve(''), readAsGit(path)) : {},
  }
}

/** Of a link git keeps where it leads, and never what lies there. */
async function readAsGit(path: string): Promise<string> {
  try {
    return (await lstat(path)).isSymbolicLink() ? await readlink(path) : await readFile(path, 'utf8')
  }
  catch {
    return ''
  }
}
