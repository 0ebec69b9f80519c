import { drawName, OWN_BRANCHES } from '#shared/git/drawName.ts'

/** A free name for the branch of a new worktree. */
export function drawBranchName(taken: readonly string[]): string {
  let name = OWN_BRANCHES + drawName()
  while (taken.includes(name))
    name = OWN_BRANCHES + drawName()
  return name
}

/** Why no branch can be created under a name. */
export function findBranchNameProblem(name: string, branches: readonly string[]): 'invalid' | 'exists' | undefined {
  // eslint-disable-next-line no-control-regex
  if (!name || /^\/|\/$|\/\/|\.\.|@\{|[\\\0-\x1F ~^:?*[\]]/.test(name))
    return 'invalid'
  return branches.includes(name) ? 'exists' : undefined
}

/** The branches to choose from: the current one first, without those that were made for other worktrees. */
export function listBranches(branches: readonly string[], current: string | null): string[] {
  return [...new Set([...current ? [current] : [], ...branches.filter(name => !name.startsWith(OWN_BRANCHES))])]
}
