/*
 * Checks the rules for workspace names against three existing workspaces, for new and for edited
 * ones.
 */
import { expect, it } from 'vitest'
import { workspaceNameProblem } from './workspaceNameProblem.ts'

const home = { id: 'h', name: 'Home' }
const work = { id: 'w', name: 'Work' }
/**
 * It also pins the order of the checks: given to a new workspace, these 300 characters are
 * reported as too long, not as a duplicate.
 */
const long = { id: 'l', name: 'x'.repeat(300) }

it.each([
  ['Lab', undefined, undefined],
  ['  ', undefined, 'nameRequired'],
  ['default', undefined, 'reservedWorkspaceName'],
  ['HOME ', undefined, 'duplicateWorkspaceName'],
  ['x'.repeat(300), undefined, 'nameTooLong'],
  ['WORK', work, undefined],
  ['home', work, 'duplicateWorkspaceName'],
  // A name from before the limit can stay while the icon is changed.
  [long.name, long, undefined],
])('checks the name of case %#', (name, edited, problem) => {
  expect(workspaceNameProblem(name, [home, work, long], edited)?.key).toBe(problem && `workspaces.workspaceForm.${problem}`)
})
