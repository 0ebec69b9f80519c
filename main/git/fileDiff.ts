import type { WorkspaceGitDiffSide, WorkspaceGitFileDiff, WorkspaceGitLineCounts } from '#shared/git/workspaceGit.ts'
import { lstat, readFile, readlink } from 'node:fs/promises'
import { checkRepoPath, findGitFolder, NO_REPOSITORY, pathInWorkspace, placeOnDisk } from './gitFolder.ts'
import { runGit } from './runGit.ts'
import { describeFile } from './statusOutput.ts'
import { listChanges } from './workspaceStatus.ts'

/** Whatever the user has set: patches are cut from such a diff, and line numbers of the shown one are counted in it. */
const SETTINGS = ['-c', 'core.quotePath=false', '-c', 'diff.suppressBlankEmpty=false']
const FORM = ['--no-color', '--no-ext-diff', '--no-textconv', '--no-renames', '--submodule=short', '--unified=3', '--inter-hunk-context=0', '--src-prefix=a/', '--dst-prefix=b/']
const DIFF = [...SETTINGS, 'diff', ...FORM]

/** Of a file with more bytes only its name is shown. */
const LARGEST = 5_000_000

/** What is staged of a file, or what is not. */
export async function readDiff(gitRoot: string, repoPath: string, isStaged: boolean, encoding?: 'latin1'): Promise<string> {
  return (await runGit(gitRoot, [...DIFF, ...isStaged ? ['--cached'] : [], '--', repoPath], { encoding })).stdout
}

/** The lines that a diff adds and takes away. */
function countLines({ diff = '' }: WorkspaceGitDiffSide): WorkspaceGitLineCounts {
  const lines = diff.slice(diff.search(/^@@ /m))
  return { additions: lines.match(/^\+/gm)?.length ?? 0, deletions: lines.match(/^-/gm)?.length ?? 0 }
}

/** Of the file on disk, in the index and in the last commit. */
async function findLargestSize(gitRoot: string, repoPath: string): Promise<number> {
  const [{ stdout }, onDisk] = await Promise.all([
    runGit(gitRoot, ['cat-file', '--batch-check=%(objectsize)'], { input: `:0:${repoPath}\nHEAD:${repoPath}\n` }),
    lstat(placeOnDisk(gitRoot, repoPath)).then(({ size }) => size, () => 0),
  ])
  return Math.max(onDisk, ...stdout.split('\n').map(line => Number(line) || 0))
}

export async function getFileDiff(workspacePath: string, givenPath: string): Promise<WorkspaceGitFileDiff> {
  const folder = await findGitFolder(workspacePath)
  if (!folder)
    return { isGitRepository: false, workspacePath, gitRoot: null, repoPath: givenPath, path: givenPath, staged: {}, unstaged: {}, message: NO_REPOSITORY }

  const { gitRoot } = folder
  const repoPath = checkRepoPath(givenPath, folder)
  const [[entry], largestSize] = await Promise.all([listChanges(gitRoot, repoPath), findLargestSize(gitRoot, repoPath)])
  const answer = { isGitRepository: true, workspacePath, gitRoot, repoPath, path: pathInWorkspace(repoPath, folder) }
  if (!entry)
    return { ...answer, staged: {}, unstaged: {} }

  const describe = (staged: WorkspaceGitDiffSide = {}, unstaged: WorkspaceGitDiffSide = {}) => describeFile(entry, folder, new Map([[entry.repoPath, countLines(staged)]]), new Map([[entry.repoPath, countLines(unstaged)]]))
  const { hasStagedChanges, hasUnstagedChanges, isConflicted, isUntracked } = describe()
  // A version that does not exist is empty.
  const readVersion = async (name: string) => (await runGit(gitRoot, ['cat-file', 'blob', `${name}:${repoPath}`], { accepts: 'any' })).stdout
  async function readSide(isStaged: boolean): Promise<WorkspaceGitDiffSide> {
    if (largestSize > LARGEST)
      return { omitted: 'large' }
    // Git's own diff of a conflict has three sides. Here one sees what the merge has made of the branch's version.
    const oldVersion = isStaged ? 'HEAD' : isConflicted ? ':2' : ':0'
    const [diff, oldText, newText] = await Promise.all([
      isConflicted || isUntracked ? '' : readDiff(gitRoot, repoPath, isStaged),
      isUntracked ? '' : readVersion(oldVersion),
      isStaged ? readVersion(':0') : readAsGit(placeOnDisk(gitRoot, repoPath)),
    ])
    const isBinary = diff ? /^Binary files /m.test(diff) : newText.includes('\0')
    if (isBinary)
      return { omitted: 'binary' }
    // Where git writes files with carriage returns it keeps them without, and its own diffs know that.
    if (isConflicted && !oldText.includes('\r\n'))
      return { oldText, newText: newText.replaceAll('\r\n', '\n') }
    // Of a repository inside this one only the commit changes, which has no text.
    return diff && !oldText && !newText ? { diff } : { ...(diff && { diff }), oldText, newText }
  }
  const [staged, unstaged] = await Promise.all([hasStagedChanges && !isConflicted ? readSide(true) : {}, hasUnstagedChanges ? readSide(false) : {}])
  return { ...answer, status: describe(staged, unstaged), staged, unstaged }
}

/** Of a link git keeps where it leads, and never what lies there. */
async function readAsGit(path: string): Promise<string> {
  try {
    const info = await lstat(path)
    // A pipe would never end.
    return info.isSymbolicLink() ? await readlink(path) : info.isFile() ? await readFile(path, 'utf8') : ''
  }
  catch {
    return ''
  }
}
