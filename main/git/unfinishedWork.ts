import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { askGit } from './runGit.ts'

const MARKS = [
  ['MERGE_HEAD', 'merge'],
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const

/** What somebody has begun in a working tree and must end before it can be moved. */
export async function findUnfinishedWork(gitRoot: string): Promise<typeof MARKS[number][1] | undefined> {
  const folder = resolve(gitRoot, await askGit(gitRoot, ['rev-parse', '--git-dir']) ?? '.git')
  return MARKS.find(([name]) => existsSync(join(folder, name)))?.[1]
}

export function adviseToFinish(work: string, gitRoot: string) {
  return `A ${work} is not finished in ${gitRoot}. Finish it with "git ${work} --continue", or abort it: that drops what was committed since.`
}

/** Otherwise git would forget an unfinished merge, and the next commit would leave out its other side. */
export async function refuseUnfinishedWork(gitRoot: string): Promise<void> {
  const work = await findUnfinishedWork(gitRoot)
  if (work)
    throw new Error(adviseToFinish(work, gitRoot))
}
