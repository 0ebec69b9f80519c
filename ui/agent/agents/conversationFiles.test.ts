/*
 * Checks which files go with a deleted workspace, and which folders open from the notice about
 * kept files. The desktop process, the list of workspaces and the database are mocked. All
 * workspaces share the single chat `c`, so the cases differ only in copy numbers, in the
 * workspaces left and in the chat's folder.
 */
import { expect, it, vi } from 'vitest'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { noteAgentWork, tellKeptFiles } from './conversationFiles.ts'
import { requestAgents } from './requestAgents.ts'

/**
 * Vitest lifts `vi.mock` above the imports, so the object its factories refer to has to be lifted
 * as well.
 */
const world = vi.hoisted(() => ({ workspaces: [] as { slug: string, extras: object }[], workspacePath: null as string | null }))
vi.mock('./requestAgents.ts', () => ({ requestAgents: vi.fn() }))
vi.mock('#ui/data/workspaces/workspaceRows.ts', () => ({ fetchAllWorkspaces: async () => world.workspaces }))
vi.mock('#ui/data/exchange/withWorkspaceDatabase.ts', () => ({ withWorkspaceDatabase: async () => [{ conversationId: 'c', sessionId: null, workspacePath: world.workspacePath }] }))

/**
 * `copyOfCopy` knows the folders `c`, `c-1` and `c-2`, and its agents work in the last one.
 */
const workspaces = { first: [], copy: ['1'], copyOfCopy: ['1', '2'], otherCopy: ['3'] }
const rowOf = (slug: string) => ({ slug, extras: { agentFolders: workspaces[slug as keyof typeof workspaces] } }) as never

// In the third case `first` and `otherCopy` keep `c` and `c-3`, so `c-1` of the deleted copy goes.
// In the second, `copyOfCopy` still knows `c-1`, so nothing does.
it.each([
  ['first', ['copy'], []],
  ['copy', ['first', 'copyOfCopy'], []],
  ['copy', ['first', 'otherCopy'], ['c-1']],
  // The files of earlier workspaces stay: the user may have deleted the conversation there and kept them.
  ['copyOfCopy', [], ['c-2']],
  // The chat works in a folder that came along with the copy, so that folder goes, too.
  ['copyOfCopy', [], ['c-1', 'c-2'], '/agents/sessions/claude/c-1'],
  ['copyOfCopy', [], ['c-2'], '/home/me/project'],
])('deletes with the workspace "%s" what its agents have written, unless a copy tells of it: %j', async (deleted, left, folders, workspacePath: string | null = null) => {
  Object.assign(world, { workspaces: left.map(rowOf), workspacePath })
  // The first call reads the chats; the function it returns compares them with the workspaces left
  // and deletes.
  await (await noteAgentWork(rowOf(deleted)))()
  expect(requestAgents).toHaveBeenLastCalledWith('agents:deleteFiles', { conversationIds: folders })
})

it('opens one window for what agents have left in many chats', async () => {
  const toasts = { value: [] as { actions: { onClick: () => void }[] }[] }
  provideToasts({ toasts } as never)
  const send = vi.fn()
  vi.stubGlobal('desktopApi', { send })
  const show = async (...folders: string[]) => {
    vi.mocked(requestAgents).mockResolvedValueOnce(folders as never)
    send.mockClear()
    await tellKeptFiles([])
    toasts.value[0]!.actions[0]!.onClick()
    return send.mock.calls.map(([, path]) => path)
  }
  expect(await show('/sessions/claude/a')).toEqual(['/sessions/claude/a'])
  // Two folders with the same parent open one window, and the path with backslashes is cut at its
  // own separator.
  expect(await show('/sessions/claude/a', '/sessions/claude/b', String.raw`C:\sessions\codex\a`)).toEqual(['/sessions/claude', String.raw`C:\sessions\codex`])
})
