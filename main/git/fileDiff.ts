import type { WorkspaceGitDiffSide, WorkspaceGitFileDiff, WorkspaceGitLineCounts } from '#shared/git/workspaceGit.ts'
import { lstat, readFile, readlink } from 'node:fs/promises'
import { decoderFor } from '#shared/web/encodingOf.ts'
import { isUtf8 } from '#shared/web/markedEncoding.ts'
import { checkRepoPath, findGitFolder, NO_REPOSITORY, pathInWorkspace, placeOnDisk } from './gitFolder.ts'
import { runGit } from './runGit.ts'
import { describeFile } from './statusOutput.ts'
import { LEAVES_INDEX, listChanges, readMark } from './workspaceStatus.ts'

/** A fixed form, whatever the user has set: patches are cut from such a diff, and line numbers of the shown diff are counted in it. */
const SETTINGS = ['-c', 'core.quotePath=false', '-c', 'diff.suppressBlankEmpty=false', ...LEAVES_INDEX]
const FORM = [
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--find-renames',
  '--submodule=short',
  '--unified=3',
  '--inter-hunk-context=0',
  '--src-prefix=a/',
  '--dst-prefix=b/',
]
const DIFF = [...SETTINGS, 'diff', ...FORM]

/** Of a file with more bytes only its name is shown. */
const LARGEST = 5_000_000

/** The old and the new name of a file whose renaming is staged, else its one name. */
export async function findNames(gitRoot: string, repoPath: string, isStaged: boolean): Promise<string[]> {
  if (!isStaged)
    return [repoPath]
  const { stdout } = await runGit(gitRoot, ['diff', '--cached', '--name-status', '--find-renames', '--diff-filter=R', '-z'])
  const fields = stdout.split('\0')
  // Three fields for each file: a letter, the old name and the new one.
  const place = fields.findIndex((name, index) => index % 3 === 2 && name === repoPath)
  return place > 0 ? fields.slice(place - 1, place + 1) : [repoPath]
}

/** The diff of a file's staged changes, or of the unstaged ones, byte by byte. */
export async function readDiff(gitRoot: string, names: string[], isStaged: boolean): Promise<string> {
  return (await runGit(gitRoot, [...DIFF, ...isStaged ? ['--cached'] : [], '--', ...names], { encoding: 'latin1' })).stdout
}

/** A version byte by byte. One that does not exist is empty. */
async function readVersion(gitRoot: string, name: string, repoPath: string): Promise<string> {
  return (await runGit(gitRoot, ['cat-file', 'blob', `${name}:${repoPath}`], { accepts: 'any', encoding: 'latin1' })).stdout
}

function readNewVersion(gitRoot: string, repoPath: string, isStaged: boolean) {
  return isStaged ? readVersion(gitRoot, ':0', repoPath) : readAsGit(placeOnDisk(gitRoot, repoPath))
}

/** Makes letters of a file's bytes. The newest version tells the encoding of all. */
function readerFor(newText: string, oldText: string) {
  const bytes = Buffer.from(newText || oldText, 'latin1')
  const decoder = isUtf8(bytes) ? undefined : decoderFor(bytes)
  const read = (text: string) => decoder ? decoder.decode(Buffer.from(text, 'latin1')) : Buffer.from(text, 'latin1').toString()
  return {
    read,
    /** The file's name above its lines is always UTF-8. */
    readDiff(diff: string): string {
      const start = Math.max(0, diff.search(/^@@ /m))
      return Buffer.from(diff.slice(0, start), 'latin1').toString() + read(diff.slice(start))
    },
  }
}

/** A diff as it is shown. */
export async function readShownDiff(gitRoot: string, repoPath: string, isStaged: boolean, diff: string): Promise<string> {
  const [oldText, newText] = await Promise.all([readVersion(gitRoot, isStaged ? 'HEAD' : ':0', repoPath), readNewVersion(gitRoot, repoPath, isStaged)])
  return readerFor(newText, oldText).readDiff(diff)
}

/** The lines that a diff adds and takes away. */
function countLines({ diff = '' }: WorkspaceGitDiffSide): WorkspaceGitLineCounts {
  const lines = diff.slice(diff.search(/^@@ /m))
  return { additions: lines.match(/^\+/gm)?.length ?? 0, deletions: lines.match(/^-/gm)?.length ?? 0 }
}

/** The largest size of the file: on disk, in the index and in the last commit. */
async function findLargestSize(gitRoot: string, repoPath: string): Promise<number> {
  const [{ stdout }, onDisk] = await Promise.all([
    runGit(gitRoot, ['cat-file', '--batch-check=%(objectsize)'], { input: `:0:${repoPath}\nHEAD:${repoPath}\n` }),
    lstat(placeOnDisk(gitRoot, repoPath)).then(({ size }) => size, () => 0),
  ])
  return Math.max(onDisk, ...stdout.split('\n').map(line => Number(line) || 0))
}

/** Reads the changes once more when somebody writes the file meanwhile, so that the mark belongs to the lines that are shown. */
export async function getFileDiff(workspacePath: string, givenPath: string, isRepeated = false): Promise<WorkspaceGitFileDiff> {
  const folder = await findGitFolder(workspacePath)
  if (!folder)
    return { isGitRepository: false, workspacePath, gitRoot: null, repoPath: givenPath, path: givenPath, staged: {}, unstaged: {}, message: NO_REPOSITORY }

  const { gitRoot } = folder
  const repoPath = checkRepoPath(givenPath, folder)
  const mark = readMark(gitRoot, repoPath)
  const [[entry], largestSize] = await Promise.all([listChanges(gitRoot, repoPath), findLargestSize(gitRoot, repoPath)])
  const answer = { isGitRepository: true, workspacePath, gitRoot, repoPath, path: pathInWorkspace(repoPath, folder) }
  if (!entry)
    return { ...answer, staged: {}, unstaged: {} }

  const describe = (staged: WorkspaceGitDiffSide = {}, unstaged: WorkspaceGitDiffSide = {}) =>
    describeFile(entry, folder, new Map([[entry.repoPath, countLines(staged)]]), new Map([[entry.repoPath, countLines(unstaged)]]))
  const { hasStagedChanges, hasUnstagedChanges, isConflicted, isUntracked } = describe()
  async function readSide(isStaged: boolean): Promise<WorkspaceGitDiffSide> {
    if (largestSize > LARGEST)
      return { omitted: 'large' }
    // Git's own diff of a conflict has three sides. This one shows what the merge has made of the branch's version.
    const oldVersion = isStaged ? 'HEAD' : isConflicted ? ':2' : ':0'
    const names = await findNames(gitRoot, repoPath, isStaged)
    const [diff, oldBytes, newBytes] = await Promise.all([
      isConflicted || isUntracked ? '' : readDiff(gitRoot, names, isStaged),
      isUntracked ? '' : readVersion(gitRoot, oldVersion, names[0]!),
      readNewVersion(gitRoot, repoPath, isStaged),
    ])
    const isBinary = diff ? /^Binary files /m.test(diff) : newBytes.includes('\0')
    if (isBinary)
      return { omitted: 'binary' }
    const letters = readerFor(newBytes, oldBytes)
    const [oldText, newText] = [letters.read(oldBytes), letters.read(newBytes)]
    // Git may store a file without its carriage returns. Its own diffs allow for that, but are not used for a conflict.
    if (isConflicted && !oldText.includes('\r\n'))
      return { oldText, newText: newText.replaceAll('\r\n', '\n') }
    // A file that was only moved has no changed lines, and a repository inside this one only another commit.
    return diff && oldText === newText ? { diff: letters.readDiff(diff) } : { ...(diff && { diff: letters.readDiff(diff) }), oldText, newText }
  }
  const [staged, unstaged] = await Promise.all([hasStagedChanges && !isConflicted ? readSide(true) : {}, hasUnstagedChanges ? readSide(false) : {}])
  if (!isRepeated && mark !== readMark(gitRoot, repoPath))
    return getFileDiff(workspacePath, givenPath, true)
  return { ...answer, status: describe(staged, unstaged), staged, unstaged, mark }
}

/** For a link git stores the path that it leads to, not the file there. */
async function readAsGit(path: string): Promise<string> {
  try {
    const info = await lstat(path)
    // Only files are read: a pipe would never end.
    return info.isSymbolicLink() ? await readlink(path, 'latin1') : info.isFile() ? await readFile(path, 'latin1') : ''
  }
  catch {
    return ''
  }
}
