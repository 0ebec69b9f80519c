/*
 * Checks which branches are offered for choice and which names a new branch may have.
 */
import { expect, it } from 'vitest'
import { drawBranchName, findBranchNameProblem, listBranches } from './branchNames.ts'

it('offers the current branch first, and none of other worktrees', () => {
  // The repeated 'main' appears once, and the 'vorn/' branch is left out because it is not the
  // current one.
  expect(listBranches(['main', 'vorn/calm-fox-0001', 'dev', 'main'], 'dev')).toEqual(['dev', 'main'])
  expect(listBranches(['main', 'vorn/calm-fox-0001', 'vorn/calm-fox-0002'], 'vorn/calm-fox-0001')).toEqual(['vorn/calm-fox-0001', 'main'])
})

it('tells which names a new branch cannot have', () => {
  const names = ['', '/a', 'a/', 'a//b', 'a..b', 'a@{1', 'a\\b', 'a b', 'a~1', 'a\tb', 'a[b']
  // Collects names that were not refused, so a failure shows which ones.
  expect(names.filter(name => findBranchNameProblem(name, []) !== 'invalid')).toEqual([])
  expect(['main', 'fix/größe'].map(name => findBranchNameProblem(name, ['main']))).toEqual(['exists', undefined])
  expect(findBranchNameProblem(drawBranchName([]), [])).toBeUndefined()
})
