import type { SeenFiles, WorkspaceGitOperation } from '#shared/git/workspaceGit.ts'
import type { GitFolder } from './gitFolder.ts'
import type { LineChoice } from './partialPatch.ts'
import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { resolveHeadSha } from './branches.ts'
import { findNames, readDiff, readShownDiff } from './fileDiff.ts'
import { checkRepoPath, openGitFolder, placeOnDisk } from './gitFolder.ts'
import { buildPatch, chooseLines } from './partialPatch.ts'
import { createGitError, FILES_FROM_INPUT, runGit } from './runGit.ts'
import { refuseUnfinishedWork } from './unfinishedWork.ts'
import { changedSince, listChanges, refuseUnseen } from './workspaceStatus.ts'

type WholeFile = (folder: GitFolder, repoPaths: string[]) => Promise<void>

/** Git stores of a repository inside this one only which commit it is at: whoever clones would find an empty folder. It lists such a folder with "/" at its end. */
export function refuseRepositories(repoPaths: string[]): void {
  const repository = repoPaths.find(path => path.endsWith('/'))
  if (repository)
    throw new Error(`${repository} is a repository of its own. A commit here would have none of its files: tick the others alone, or add it to .gitignore.`)
}

const stageFiles: WholeFile = async ({ gitRoot }, repoPaths) => {
  refuseRepositories(repoPaths)
  const staged = await runGit(gitRoot, ['add', ...FILES_FROM_INPUT], { input: repoPaths.join('\0'), accepts: [1] })
  // Files that git knows in an ignored folder are staged, and git complains all the same.
  if (staged.exitCode === 1 && !staged.stderr.includes('ignored by one of your .gitignore files'))
    throw createGitError('failed to stage files', staged)
}

const unstageFiles: WholeFile = async ({ gitRoot }, repoPaths) => {
  // Else the old name of a renamed file would stay behind as deleted.
  const wanted = new Set(repoPaths)
  const formerPaths = (await listChanges(gitRoot)).filter(entry => entry.stagedStatus === 'R' && wanted.has(entry.repoPath)).map(entry => entry.previousPath!)
  // Unlike `restore`, `reset` also works before the first commit.
  await runGit(gitRoot, ['reset', '--quiet', ...FILES_FROM_INPUT], { input: [...repoPaths, ...formerPaths].join('\0') })
}

/** Brings a file back to the last commit; one that is not in it is deleted. */
async function revertFile(folder: GitFolder, repoPath: string): Promise<void> {
  const { gitRoot } = folder
  const changes = await listChanges(gitRoot)
  const entry = changes.find(entry => entry.repoPath === repoPath)
  if (!entry) {
    // Git lists a repository inside this one like a folder, and knows nothing of its files.
    if (changes.some(entry => entry.repoPath === `${repoPath}/`))
      throw new Error(`${repoPath} is a repository of its own and is not deleted here`)
    return
  }
  const findOnDisk = (path: string) => lstatSync(placeOnDisk(gitRoot, path), { bigint: true, throwIfNoEntry: false })
  // To restore the file, git would delete a folder that has taken its place, with all its contents.
  if (findOnDisk(repoPath)?.isDirectory()) {
    throw new Error(
      entry.unstagedStatus === 'D' || entry.stagedStatus === 'D'
        ? `${repoPath} is a folder now. Move it away first.`
        : `${repoPath} is a repository of its own. Revert its changes there.`,
    )
  }
  const isCommitted = async (path: string) => (await runGit(gitRoot, ['cat-file', '-e', `HEAD:${path}`], { accepts: 'any' })).exitCode === 0
  if (await isCommitted(repoPath)) {
    await runGit(gitRoot, ['restore', '--source=HEAD', '--staged', '--worktree', '--', repoPath])
    return
  }
  // Restores the old name first: until then the new file is the only copy. A file that has come to the old name since stays.
  const isRenamed = entry.stagedStatus === 'R' || entry.unstagedStatus === 'R'
  const [oldFile, newFile] = [isRenamed ? findOnDisk(entry.previousPath!) : undefined, findOnDisk(repoPath)]
  // Most disks of Macs and of Windows take names that differ only in their case for the same one.
  const isSameFile = oldFile !== undefined && oldFile.ino === newFile?.ino && oldFile.dev === newFile.dev
  if (isRenamed)
    await runGit(gitRoot, ['restore', '--source=HEAD', '--staged', ...oldFile && !isSameFile ? [] : ['--worktree'], '--', entry.previousPath!])
  if (entry.stagedStatus !== '?')
    await runGit(gitRoot, ['reset', '--quiet', '--', repoPath])
  if (!isSameFile)
    await rm(placeOnDisk(gitRoot, repoPath), { force: true })
}

const revertFiles: WholeFile = async (folder, repoPaths) => {
  for (const repoPath of repoPaths)
    await revertFile(folder, repoPath)
}

const WHOLE_FILES: Record<string, WholeFile> = { stageFile: stageFiles, unstageFile: unstageFiles, revertFile: revertFiles }

/** Which changes the parts are taken from, and where they go. */
const PARTS = {
  stage: { isStaged: false, takesBack: false, target: ['--cached'] },
  unstage: { isStaged: true, takesBack: true, target: ['--cached'] },
  revert: { isStaged: false, takesBack: true, target: [] },
}

export async function applyOperation(
  { workspacePath, repoPath: givenPath, kind, hunkIndex, selection, shownDiff, seen }: WorkspaceGitOperation,
): Promise<void> {
  const folder = await openGitFolder(workspacePath)
  const repoPath = checkRepoPath(givenPath, folder)
  const wholeFile = WHOLE_FILES[kind]
  if (wholeFile) {
    await refuseUnseen(folder.gitRoot, repoPath, seen)
    return wholeFile(folder, [repoPath])
  }

  const [, action, extent] = /^(stage|unstage|revert)(Hunk|Selection)$/.exec(kind) ?? []
  if (!action)
    throw new Error(`Unsupported workspace git operation: ${kind}`)
  let choice: LineChoice
  if (extent === 'Hunk') {
    if (typeof hunkIndex !== 'number' || !(hunkIndex >= 0))
      throw new Error('hunkIndex is required for hunk operations')
    choice = ({ run }) => run.index === hunkIndex
  }
  else {
    if (!selection)
      throw new Error('selection is required for line operations')
    choice = chooseLines(selection)
  }

  const { gitRoot } = folder
  const { isStaged, takesBack, target } = PARTS[action as keyof typeof PARTS]
  const [entry] = await listChanges(gitRoot, repoPath)
  const isUntracked = entry?.repoPath === repoPath && entry.unstagedStatus === '?'
  if (isUntracked && kind === 'revertHunk' && hunkIndex === 0)
    return revertFile(folder, repoPath)
  // Parts of an untracked file can be staged only once git knows the file.
  const becomesKnown = isUntracked && action === 'stage'
  if (becomesKnown)
    await runGit(gitRoot, ['add', '--intent-to-add', '--', repoPath])
  try {
    const diff = await readDiff(gitRoot, await findNames(gitRoot, repoPath, isStaged), isStaged)
    if (shownDiff !== undefined && shownDiff !== await readShownDiff(gitRoot, repoPath, isStaged, diff))
      throw changedSince(repoPath)
    const patch = buildPatch(diff, choice, takesBack)
    if (!patch)
      throw new Error(extent === 'Hunk' ? `Hunk ${hunkIndex! + 1} is no longer available` : 'No changes matched the selected range')
    await runGit(gitRoot, ['apply', ...target, '--whitespace=nowarn', '--no-ignore-whitespace', '-'], { input: patch, encoding: 'latin1' })
  }
  catch (error) {
    if (becomesKnown)
      await runGit(gitRoot, ['rm', '--cached', '--force', '--quiet', '--', repoPath], { accepts: 'any' })
    throw error
  }
}

/** Stages or unstages many files at once. */
export async function moveFiles(workspacePath: string, givenPaths: string[], isStaging: boolean): Promise<void> {
  const folder = await openGitFolder(workspacePath)
  const repoPaths = givenPaths.map(path => checkRepoPath(path, folder))
  if (repoPaths.length > 0)
    await (isStaging ? stageFiles : unstageFiles)(folder, repoPaths)
}

/** Brings the whole folder back to the last commit; untracked files are deleted, ignored ones stay. */
export async function revertAll(workspacePath: string, seen?: SeenFiles): Promise<void> {
  const { gitRoot, pathspec } = await openGitFolder(workspacePath)
  if (!await resolveHeadSha(gitRoot))
    throw new Error('There is no commit yet that the files could go back to')
  await refuseUnfinishedWork(gitRoot)
  await refuseUnseen(gitRoot, pathspec, seen)
  if ((await listChanges(gitRoot, pathspec)).some(entry => entry.stagedStatus !== '?'))
    await runGit(gitRoot, ['restore', '--source=HEAD', '--staged', '--worktree', '--', pathspec])
  await runGit(gitRoot, ['clean', '--force', '-d', '--quiet', '--', pathspec])
}
