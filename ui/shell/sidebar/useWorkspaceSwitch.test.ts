/*
 * Checks that the flag for a running switch is raised at once, stays up when the page is about to
 * load anew, and is lowered when the switch comes to nothing.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { isSwitchingWorkspace } from '#ui/data/workspaces/isSwitchingWorkspace.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useWorkspaceSwitch } from './useWorkspaceSwitch.ts'

/**
 * `vi.mock` is moved above the imports, so a mock its factory uses has to be hoisted as well.
 */
const mayLeavePage = vi.hoisted(() => vi.fn())
// The rest of the module stays real; only the question about leaving is replaced.
vi.mock('#ui/core/background/jobs.ts', async original => ({ ...await original<object>(), mayLeavePage }))
const refresh = vi.hoisted(() => vi.fn())
vi.mock('#ui/core/page/useAppRefresh.ts', () => ({ useAppRefresh: () => ({ refresh }) }))
vi.mock('#ui/core/notices/deferredToast.ts', () => ({ deferToast() {} }))

beforeEach(() => setActivePinia(createPinia()))

const next = { id: 'next', name: 'Next' } as never

// Columns: name of the case, whether the user agrees to leave, how the store answers, and whether
// the workspace is left.
it.each([
  ['opened', true, () => Promise.resolve(next), true],
  ['which is gone', true, () => Promise.resolve(undefined), false],
  ['which cannot be opened', true, () => Promise.reject(new Error('The disk is away')), false],
  ['which the user gives up for the sake of a running reply', false, () => Promise.resolve(next), false],
])('takes no prompt in the open workspace for one %s, until the page loads anew or the switch has ended', async (_, mayLeave, open, isLeft) => {
  mayLeavePage.mockResolvedValue(mayLeave)
  // The store is shared through the active Pinia, so the composable meets this spy too.
  vi.spyOn(useWorkspacesStore(), 'switchWorkspace').mockImplementation(open)
  // The flag belongs to a module, and the successful case leaves it true; a new Pinia does not
  // reset it.
  isSwitchingWorkspace.value = false
  refresh.mockClear()

  const switched = useWorkspaceSwitch().switchToWorkspace(next)
  // Checked before awaiting: the flag has to be set synchronously, leaving no gap in which a
  // prompt could still be taken.
  expect(isSwitchingWorkspace.value).toBe(true)
  expect(await switched).toBe(isLeft)
  expect(isSwitchingWorkspace.value).toBe(isLeft)
  expect(refresh).toHaveBeenCalledTimes(isLeft ? 1 : 0)
})
