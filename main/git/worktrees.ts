import type { WorkspaceGitRemoveWorktreeRequest } from '#shared/channels/workspaceGit.ts'
import type { WorkspaceGitWorktree } from '#shared/git/workspaceGit.ts'
import type { GitFolder } from './gitFolder.ts'
import { existsSync } from 'node:fs'
import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { drawName, OWN_BRANCHES } from '#shared/git/drawName.ts'
import { localBranchExists } from './branches.ts'
import { openGitFolder } from './gitFolder.ts'
import { runGit } from './runGit.ts'
import { keepSubmoduleCommits } from './submodules.ts'

const WORKTREES = ['.vorn', 'worktrees']

async function drawFree(isFree: (name: string) => boolean | Promise<boolean>): Promise<string> {
  let name = drawName()
  while (!await isFree(name))
    name = drawName()
  return name
}

export async function drawBranchName(gitRoot: string): Promise<string> {
  return OWN_BRANCHES + await drawFree(async name => !await localBranchExists(gitRoot, OWN_BRANCHES + name))
}

/**
 * A free place for a new worktree. It lies in the main working tree, also when it is asked for from
 * another one, with which it would be deleted.
 */
export async function chooseWorktreePath({ gitCommonRoot, commonGitFolder }: GitFolder): Promise<string> {
  const folder = join(gitCommonRoot, ...WORKTREES)
  await mkdir(folder, { recursive: true })
  await ignoreWorktrees(join(commonGitFolder, 'info', 'exclude'))
  return join(folder, await drawFree(name => !existsSync(join(folder, name))))
}

/** Else worktrees would show as changes of the main working tree, for the user to commit or revert. */
async function ignoreWorktrees(rulesFile: string): Promise<void> {
  const rule = `/${WORKTREES.join('/')}/`
  const rules = await readFile(rulesFile, 'utf8').catch(() => '')
  if (rules.split(/\r?\n/).includes(rule))
    return
  await mkdir(dirname(rulesFile), { recursive: true })
  await appendFile(rulesFile, `${rules && !rules.endsWith('\n') ? '\n' : ''}${rule}\n`)
}

export async function listWorktrees(gitRoot: string): Promise<WorkspaceGitWorktree[]> {
  const { stdout } = await runGit(gitRoot, ['worktree', 'list', '--porcelain'])
  return stdout.split('\n\n').filter(Boolean).map((block, index) => {
    const lines = block.split('\n')
    const valueOf = (name: string) => lines.find(line => line.startsWith(`${name} `))?.slice(name.length + 1)
    // Git writes slashes on every system.
    const path = resolve(valueOf('worktree')!)
    return {
      path,
      branch: valueOf('branch')?.replace(/^refs\/heads\//, '') ?? null,
      commitSha: valueOf('HEAD')?.slice(0, 8) ?? '',
      isMain: index === 0,
      isBare: lines.includes('bare'),
      isMissing: !existsSync(path),
    }
  })
}

export async function removeWorktree({ workspacePath, worktreePath, deleteBranch, branchName }: WorkspaceGitRemoveWorktreeRequest): Promise<void> {
  // Git also accepts the mere end of a path, which may fit another worktree.
  if (!isAbsolute(worktreePath))
    throw new Error('worktreePath must be absolute')
  // The workspace folder may lie in the worktree that is removed, so git runs elsewhere.
  const { commonGitFolder } = await openGitFolder(workspacePath)
  await keepSubmoduleCommits(worktreePath, commonGitFolder)
  const inRepository = ['--git-dir', '.']
  await runGit(commonGitFolder, [...inRepository, 'worktree', 'remove', '--force', '--', worktreePath])
  // Git keeps a branch that is checked out anywhere.
  if (deleteBranch && branchName)
    await runGit(commonGitFolder, [...inRepository, 'branch', '--delete', '--force', '--', branchName], { accepts: 'any' })
}
